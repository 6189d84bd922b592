import { readModel } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { showsChat } from '../../model/session-view/input-focus'
import { activeShortcuts } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction, ShortcutTable } from '../../shortcuts/bindings'
import { pressedShortcuts } from '../../shortcuts/platform-keys'
import { isRecordingShortcut } from '../../shortcuts/recording'
import { isCovered, isInKit } from '../../ui/layers/keyboard'
import { chooseByShortcut, isMenuOpen } from '../../ui/layers/menu'
import { KEY_ACTIONS, type KeyAction } from './actions'
import { typingElsewhere, typingInField } from './focus-place'
import { actionsOfHolder } from './held-session'
import { pressInNewTab } from './new-tab'
import { typedAhead } from './type-ahead'

/** Answers the window's shortcuts before the focused element gets the key. */
export function answerShortcuts(): void {
  window.addEventListener('keydown', event => isTaken(event) && take(event), true)
}

function take(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

const ACTIONS = Object.keys(KEY_ACTIONS) as ShortcutAction[]

function isTaken(event: KeyboardEvent): boolean {
  if (isRecordingShortcut() || isInKit(event.target)) return false
  const table = activeShortcuts()
  const hasModifier = event.metaKey || event.ctrlKey || event.shiftKey || event.altKey
  const pressed = hasModifier ? pressedShortcuts(event, bindingsFor(event, table)) : []
  if (isMenuOpen()) {
    // Its entries say what the keys do: they may be about another session than the one behind it.
    if (!event.repeat) chooseByShortcut(pressed)
    return pressed.length > 0
  }
  if (pressInNewTab(event, pressed)) return true

  const own = actionsOfHolder()
  const ownAction = pressed.find(action => own[action])
  if (ownAction) {
    if (!event.repeat && !isCovered()) own[ownAction]!()
    return true
  }

  const action = pressed.find(action => counts(KEY_ACTIONS[action], event))
  if (!action) return typedAhead(event)
  const { run, repeats, actsOver } = KEY_ACTIONS[action]
  if ((repeats || !event.repeat) && (!isCovered() || actsOver?.())) run()
  return true
}

function bindingsFor(event: KeyboardEvent, table: ShortcutTable) {
  const bindings = ACTIONS.map(action => [action, table[action]] as const)
  // With AltGr, the same keys are characters.
  if (!event.getModifierState('AltGraph')) return bindings
  return bindings.filter(([, { modifiers }]) => !modifiers.includes('alt'))
}

/** Whether the keys are the action's here. They are left to a field, a page or a program that may use them. */
function counts({ needs, fields }: KeyAction, event: KeyboardEvent): boolean {
  if (!fields && typingInField(event)) return false
  if (fields === 'session' && typingElsewhere()) return false
  if (!needs) return true
  const model = readModel()
  const sessionId = viewedSessionId(model)
  if (sessionId === null || model.activePageId !== null) return false
  return needs === 'session' || (needs === 'chat') === showsChat(sessionId)
}

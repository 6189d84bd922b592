import type { TerminalSession } from '../../../../shared/records/workspaces'
import { openTerminal } from '../../model/edits/sessions'
import { readModel } from '../../model/model'
import { viewedWorkspaceId } from '../../model/on-screen'
import { activeShortcuts } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { keyFromCode } from '../../shortcuts/platform-keys'
import { NewTabChord } from './new-tab-chord'
import { typeAheadInto } from './type-ahead'

// What is typed while the templates are read is for the new terminal, too.
const chord = new NewTabChord((workspaceId, digit) => void typeAheadInto(open(workspaceId, digit)))

/** 1 is the first saved template; 0, or one that isn't there, is a plain terminal. */
async function open(workspaceId: string, digit: number): Promise<TerminalSession | null> {
  const template = digit === 0 ? undefined : (await window.api.getTemplates())[digit - 1]
  return openTerminal(workspaceId, template)
}

export function startNewTab(): void {
  const workspaceId = viewedWorkspaceId(readModel())
  if (workspaceId !== null) chord.start(workspaceId)
}

/** Answers whether the key says what the new tab is for. */
export function pressInNewTab(event: KeyboardEvent, pressed: readonly ShortcutAction[]): boolean {
  // Held down, the shortcut opens one tab.
  if (event.repeat && pressed.includes('newSession')) return chord.isWaiting
  const { key, code, shiftKey } = event
  // With Shift still held from the shortcut, a digit is one all the same.
  const isHeld = shiftKey && activeShortcuts().newSession.modifiers.includes('shift')
  return chord.press((isHeld && keyFromCode(code)) || key)
}

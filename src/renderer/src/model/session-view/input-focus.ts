import { findSession } from '../../../../shared/records/lists'
import { sendChatCommand } from '../../chat/chat-commands'
import { wentByPress } from '../../ui/aim'
import { dialogInFront, returnKeyboard, setKeyboardHome } from '../../ui/layers/keyboard'
import { readModel } from '../model'
import { viewedSessionId } from '../on-screen'
import { isAgentSession } from './agent-sessions'
import { getSessionViewMode } from './view-modes'

/**
 * Where the keyboard goes when a menu, a field or a dialog lets go of it: back into the session that the person
 * typed into last.
 */

const TERMINAL_INPUT = '.xterm-helper-textarea'
const CHAT_INPUT = '.chat-view textarea[data-app-shortcuts="true"]'
const SESSION_INPUT = `${TERMINAL_INPUT}, ${CHAT_INPUT}`

/** Pages that show sessions of their own in front of the session area. */
const PAGE_AREAS = [
  'board-page',
  'map-page',
  'loop-page',
  'plugins-page',
  'plugin-tab-page',
  'system-monitor-page',
  'session-peek',
]
  .map(name => `[data-${name}]`)
  .join(', ')

const PAGE_TAB_IN_FRONT = '[data-page-tab][data-active="true"]'
const PAGE_IN_FRONT = `:is(${PAGE_AREAS})[data-active="true"]`

export const RETRY_MS = 50
const TRIES = 20
const WORK_TRIES = 100
const TERMINAL_FOCUS_RETRY_MS = 50
const TERMINAL_FOCUS_TRIES = 20

let lastInput: HTMLElement | null = null
let activeSplitSession: string | null = null
/**
 * Came into view by itself, or would get the keyboard of something that others took away: the person has not turned to it yet, and
 * nothing that they type is meant for it.
 */
let broughtSession: string | null = null
let broughtAt = Number.NEGATIVE_INFINITY
/** Nobody reads in less what has come, and means it with a shortcut. */
const UNREAD_MS = 1000

/**
 * Watches where the person types, and brings the keyboard back there when menus and dialogs let go of it. Answers the function that
 * stops it.
 */
export function trackSessionInputFocus(): () => void {
  setKeyboardHome(giveBack)
  const noteInput = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement && target.matches(SESSION_INPUT) && isInSession(target)) {
      lastInput = target
      if (broughtSession !== null && target.closest(boxOf(broughtSession))) broughtSession = null
    }
  }
  const notePress = ({ target }: PointerEvent) => {
    broughtSession = null
    // Nobody hears of a press on a disabled button, but it takes the keyboard away.
    const holder = document.activeElement
    if (target instanceof Element && target.closest(':disabled')) setTimeout(returnKeyboard, 0, holder)
  }
  const noteLoss = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement)) return
    // What is typed into a field that somebody else takes away must not go on in a shell.
    const isTypedInto = target.matches('textarea, input:not([type="checkbox"])')
    const handOn = () => !target.isConnected && keyboardIsLost() && giveBack(null, target)
    if (!isTypedInto) setTimeout(handOn)
    // A button that is disabled while it works has the keyboard again afterwards, or its session if that takes it away.
    if (!target.matches(':disabled')) return
    tryEvery(RETRY_MS, WORK_TRIES, () => {
      if (!target.isConnected) giveBack(null, target)
      else if (keyboardIsLost()) target.focus({ preventScroll: true })
      return !keyboardIsLost() || !target.isConnected
    })
  }
  document.addEventListener('focusin', noteInput)
  document.addEventListener('focusout', noteLoss)
  document.addEventListener('pointerdown', notePress, true)
  return () => {
    document.removeEventListener('focusin', noteInput)
    document.removeEventListener('focusout', noteLoss)
    document.removeEventListener('pointerdown', notePress, true)
  }
}

/** The session of the active split pane; null without a split and while that pane shows a document. */
export function setActiveSplitSession(sessionId: string | null): void {
  activeSplitSession = sessionId
}

/** Says that a session comes into view without the person's doing. */
export function noteBroughtSession(sessionId: string): void {
  if (document.activeElement?.closest(boxOf(sessionId))) return
  broughtSession = sessionId
  broughtAt = performance.now()
}

/**
 * For what follows by itself when something has gone, such as a session that an agent closed. Whoever was writing there writes
 * on, and what comes into view instead would take the rest, with its Enter.
 */
export function duringLoss(change: () => void): void {
  const inView = () => {
    const model = readModel()
    return [model.activePageId, viewedSessionId(model)]
  }
  const [page, before] = inView()
  change()
  const [pageAfter, after] = inView()
  if (after && (after !== before || pageAfter !== page)) noteBroughtSession(after)
}

/** Puts the keyboard back after something has gone. What others took away hands it on to nobody. */
function giveBack(holder: Element | null, gone?: Element | null): void {
  const isTaken = gone ? !wentByPress(gone) : false
  const isInput = holder?.matches(SESSION_INPUT)
  if (isTaken) {
    const next = (isInput ? holder : inputToReturnTo())?.closest<HTMLElement>('[data-session-id]')
    if (next) noteBroughtSession(next.dataset['sessionId']!)
  }
  if (holder instanceof HTMLElement && !(isTaken && isInput)) holder.focus({ preventScroll: true })
  returnFocusToSession()
}

/** Gives the keyboard back to a session, once it is free and the session can take it, or to the page in front. */
export function returnFocusToSession(): void {
  tryEvery(RETRY_MS, TRIES, () => {
    if (!keyboardIsLost() || dialogInFront()) return true
    if (document.querySelector(PAGE_TAB_IN_FRONT)) {
      document.querySelector<HTMLElement>(PAGE_IN_FRONT)?.focus({ preventScroll: true })
      return true
    }
    const input = inputToReturnTo()
    input?.focus()
    return input ? document.activeElement === input : !lastInput?.isConnected
  })
}

/**
 * Puts the keyboard into a session, which may only just be coming on screen. A field that the person has turned to
 * meanwhile keeps it.
 */
export function focusSessionInput(sessionId: string): void {
  const holder = document.activeElement
  const attempt = () => {
    const { activeElement } = document
    return (
      (activeElement !== holder && activeElement instanceof HTMLInputElement) || focusSessionNow(sessionId)
    )
  }
  // Whoever turns a session to its other view in the middle of a word goes on writing at once.
  setTimeout(() => attempt() || tryEvery(TERMINAL_FOCUS_RETRY_MS, TERMINAL_FOCUS_TRIES, attempt))
}

/**
 * Gives a session that came into view the keyboard, unless the person has put it somewhere else than into another session:
 * what is typed must go where the window says that it goes.
 */
export function takeKeyboard(sessionId: string): void {
  // The person has gone on to another one.
  if (sessionId !== broughtSession) broughtSession = null
  tryEvery(
    RETRY_MS,
    TRIES,
    () =>
      sessionId === broughtSession ||
      viewedSessionId(readModel()) !== sessionId ||
      !(keyboardIsLost() || isInOtherSession(document.activeElement!, sessionId)) ||
      dialogInFront() ||
      focusSessionNow(sessionId),
  )
}

const isInOtherSession = (holder: Element, sessionId: string) =>
  holder.matches(SESSION_INPUT) && isInSession(holder) && !holder.closest(boxOf(sessionId))

/** Answers whether the session has the keyboard: in its chat's message box, or in its terminal. */
export function focusSessionNow(sessionId: string): boolean {
  const isChat = showsChat(sessionId)
  if (isChat) sendChatCommand(sessionId, 'focus')
  const input = document.querySelector<HTMLElement>(
    `${boxOf(sessionId)} ${isChat ? CHAT_INPUT : TERMINAL_INPUT}`,
  )
  if (!isChat) input?.focus()
  return input !== null && document.activeElement === input
}

/** Whether the session's chat lies over its terminal. The grid window shows terminals only, and no other shows theirs meanwhile. */
export function showsChat(sessionId: string): boolean {
  const { workspaces, gridViewSessionIds } = readModel()
  return (
    getSessionViewMode(sessionId) === 'chat' &&
    isAgentSession(findSession(workspaces, sessionId)?.session) &&
    !gridViewSessionIds.includes(sessionId)
  )
}

/** Whether the session came into view without the person's doing. */
export const isBrought = (sessionId: string) => broughtSession === sessionId

/** Whether it did so just now: a shortcut that ends or clears was meant for what it has replaced. */
export const hasJustCome = (sessionId: string) =>
  isBrought(sessionId) && performance.now() - broughtAt < UNREAD_MS

/** The keyboard is lost when no element that can be seen has it. */
export function keyboardIsLost(): boolean {
  const holder = document.activeElement
  return !holder || holder === document.body || holder === document.documentElement || !onScreen(holder)
}

export function onScreen(element: unknown): element is Element {
  return (
    element instanceof Element && element.isConnected && element.checkVisibility({ visibilityProperty: true })
  )
}

function inputToReturnTo(): HTMLElement | null {
  if (broughtSession !== null && lastInput?.closest(boxOf(broughtSession))) return null
  if (!onScreen(lastInput)) {
    // Whatever let go of the keyboard was opened together with another session, as a tab's name is by a double click.
    const viewed = viewedSessionId(readModel())
    return viewed !== null && viewed !== broughtSession ? ownInput(viewed) : null
  }
  const turnedElsewhere =
    activeSplitSession !== null &&
    activeSplitSession !== broughtSession &&
    !lastInput.closest(boxOf(activeSplitSession))
  return (turnedElsewhere && ownInput(activeSplitSession!)) || lastInput
}

function ownInput(sessionId: string): HTMLElement | null {
  const inputs = [...document.querySelectorAll<HTMLElement>(SESSION_INPUT)].filter(
    input => onScreen(input) && isInSession(input) && input.closest(boxOf(sessionId)),
  )
  return inputs.find(input => input.matches(CHAT_INPUT)) ?? inputs[0] ?? null
}

const isInSession = (input: Element) => input.closest('[data-session-id]') && !input.closest(PAGE_AREAS)

const boxOf = (sessionId: string) => `[data-session-id="${CSS.escape(sessionId)}"]`

/** Tries until `attempt` answers true or all tries are used up; the first comes after one delay. */
function tryEvery(delayMs: number, tries: number, attempt: () => boolean): void {
  setTimeout(() => {
    if (!attempt() && tries > 1) tryEvery(delayMs, tries - 1, attempt)
  }, delayMs)
}

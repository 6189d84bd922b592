import { readModel } from '../model/model'
import { onScreenSessionIds, viewedSessionId } from '../model/on-screen'
import { noteBroughtSession } from '../model/session-view/input-focus'
import { activatePane } from '../model/split/split'
import { isMainAppWindow, keyboardAtFirst } from './window-mode'

/** What the grid window tells the main one: whether somebody writes there, and in which session. */
type GridNews = { isWriting: boolean } | { sessionId: string }

/** A person who writes may pause for so long within a sentence. */
const WRITING_PAUSE_MS = 5000
let lastWroteAt = Number.NEGATIVE_INFINITY
/** Has the keyboard in the grid window, or had it there last. */
let gridSessionId: string | null = null

/** Knows of all who write, whichever window they are in. */
export function followWriting(): void {
  const channel = new BroadcastChannel('grid-window')
  const tell = (news: GridNews) => channel.postMessage(news)
  const note = (isWriting: boolean) => {
    lastWroteAt = isWriting ? performance.now() : Number.NEGATIVE_INFINITY
    if (!isMainAppWindow) tell({ isWriting })
  }
  const noteKey = ({ key, ctrlKey, metaKey }: KeyboardEvent) => {
    if ((key.length === 1 || key === 'Process') && !ctrlKey && !metaKey) note(true)
  }
  /** Whoever presses a button, also by keyboard, has stopped writing and wants what it does. */
  const notePress = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest('button, a, [role="button"]')) note(false)
  }
  window.addEventListener('keydown', noteKey, true)
  window.addEventListener('click', notePress, true)
  if (isMainAppWindow) {
    channel.onmessage = ({ data }: MessageEvent<GridNews>) => {
      if ('isWriting' in data) note(data.isWriting)
      else gridSessionId = data.sessionId
    }
    return
  }
  if (keyboardAtFirst) tell({ sessionId: keyboardAtFirst })
  document.addEventListener('focusin', ({ target }) => {
    const cell = target instanceof Element && target.closest<HTMLElement>('[data-session-id]')
    if (cell) tell({ sessionId: cell.dataset['sessionId']! })
  })
}

export const isWriting = () => performance.now() - lastWroteAt < WRITING_PAUSE_MS

/** The grid window has closed. Who wrote there goes on in the same session, and where that isn't shown, in none. */
export function goOnFromGrid(): void {
  const id = gridSessionId
  gridSessionId = null
  if (id === null) return
  const model = readModel()
  if (onScreenSessionIds(model).includes(id)) {
    activatePane(id)
    return
  }
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  const viewed = viewedSessionId(model)
  if (viewed !== null) noteBroughtSession(viewed)
}

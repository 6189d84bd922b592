const OPEN_PATH_EVENT = 'orvane:open-terminal-path'
const PAGE_EVENT = 'orvane:page-terminal'
const KILLED_EVENT = 'orvane:terminal-killed'
const INPUT_EVENT = 'orvane:type-into-terminal'

type PathTarget = 'finder' | 'editor'

/** Opens what is selected in the session's terminal, or else the session's folder. */
export function requestOpenTerminalPath(sessionId: string, target: PathTarget): void {
  window.dispatchEvent(new CustomEvent(OPEN_PATH_EVENT, { detail: { sessionId, target } }))
}

/** Scrolls the session's terminal by a page: up with -1, down with 1. */
export function requestTerminalPage(sessionId: string, direction: -1 | 1): void {
  window.dispatchEvent(new CustomEvent(PAGE_EVENT, { detail: { sessionId, direction } }))
}

/** Tells that a session's terminal was killed although the session stays. */
export function noteTerminalKilled(sessionId: string): void {
  window.dispatchEvent(new CustomEvent(KILLED_EVENT, { detail: { sessionId } }))
}

/** Answers the function that ends it. */
export function onTerminalKilled(sessionId: string, listener: () => void): () => void {
  const hear = ({ detail }: CustomEventInit) => {
    if (detail.sessionId === sessionId) listener()
  }
  window.addEventListener(KILLED_EVENT, hear)
  return () => window.removeEventListener(KILLED_EVENT, hear)
}

/** Types what the person typed before the session's terminal had the keyboard. */
export function requestTerminalInput(sessionId: string, text: string, isPaste: boolean): void {
  window.dispatchEvent(new CustomEvent(INPUT_EVENT, { detail: { sessionId, text, isPaste } }))
}

/** Hears it from the moment on in which the terminal can have the keyboard. Answers the function that ends it. */
export function onTerminalInput(
  sessionId: string,
  type: (text: string, isPaste: boolean) => void,
): () => void {
  const hear = ({ detail }: CustomEventInit) => {
    if (detail?.sessionId === sessionId) type(detail.text, detail.isPaste)
  }
  window.addEventListener(INPUT_EVENT, hear)
  return () => window.removeEventListener(INPUT_EVENT, hear)
}

/** Hears the other requests for one session's terminal. Answers the function that ends it. */
export function onTerminalRequests(
  sessionId: string,
  openPath: (target: PathTarget) => void,
  page: (direction: -1 | 1) => void,
): () => void {
  const hearOpenPath = ({ detail }: CustomEventInit) => {
    if (detail?.sessionId === sessionId) openPath(detail.target)
  }
  const hearPage = ({ detail }: CustomEventInit) => {
    if (detail?.sessionId === sessionId) page(detail.direction)
  }
  window.addEventListener(OPEN_PATH_EVENT, hearOpenPath)
  window.addEventListener(PAGE_EVENT, hearPage)
  return () => {
    window.removeEventListener(OPEN_PATH_EVENT, hearOpenPath)
    window.removeEventListener(PAGE_EVENT, hearPage)
  }
}

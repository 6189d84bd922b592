import type { WindowModel } from './model'

/** The session that the header and the tab row act on. */
export function viewedSessionId(model: WindowModel): string | null {
  return model.activeSessionId
}

/** The sessions that the person sees, from the first pane to the last. */
export function onScreenSessionIds(model: WindowModel): readonly string[] {
  const viewed = viewedSessionId(model)
  return viewed === null ? NONE : [viewed]
}

/** Whether the session is on screen beside others. */
export function isInSplit(model: WindowModel, sessionId: string): boolean {
  const ids = onScreenSessionIds(model)
  return ids.length > 1 && ids.includes(sessionId)
}

const NONE: readonly string[] = []

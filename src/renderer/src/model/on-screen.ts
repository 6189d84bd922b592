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

const NONE: readonly string[] = []

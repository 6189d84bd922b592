import { create } from 'zustand'
import { changeModel, follow, readModel } from '../model'
import { DOC_PANE_PREFIX, docSideBlockedReason, isDocPaneId, splitWithDoc } from './split-rules'

/** A pane beside the sessions that shows a document or a plugin's panel. */
export interface DocPane {
  /** Empty for a plugin's panel. */
  path: string
  line?: number
  /** Shows the text of the document instead of the page that it describes. */
  source: boolean
  /** The session whose chat it was opened from. */
  sessionId?: string
  plugin?: { id: string; title: string }
}

/**
 * A frame with something unsaved in it decides when the action runs: at once, after the person agreed, or never.
 */
export type LeaveGuard = (action: () => void, verb?: 'close' | 'switch') => void

export const useDocPanes = create<Readonly<Record<string, DocPane | undefined>>>(() => ({}))

/** Each frame puts its guard here while it is shown. */
const guards = new Map<string, { current: LeaveGuard | null }>()
let lastNumber = 0

/** Forgets the panes that left the split, for as long as the page lives. */
export function followDocPanes(): void {
  follow(
    ({ splitLayout }) => splitLayout?.sessionIds,
    ids => {
      for (const id of guards.keys()) if (!ids?.includes(id)) guards.delete(id)
      const panes = Object.entries(useDocPanes.getState())
      const left = panes.filter(([id]) => ids?.includes(id))
      if (left.length < panes.length) useDocPanes.setState(Object.fromEntries(left), true)
    },
  )
}

/** Puts a pane beside what is on screen, unless it is there. Answers false when there is no room for one. */
export function placeBeside(pane: Omit<DocPane, 'source'> & { source?: boolean }): boolean {
  const { splitLayout, activeSplitIndex, activeSessionId } = readModel()
  const [held] = Object.entries(useDocPanes.getState()).find(
    ([, other]) => pane.path !== '' && other?.path === pane.path,
  ) ?? [null]
  if (held !== null) {
    changeModel({ activeSplitIndex: splitLayout!.sessionIds.indexOf(held) })
    if (pane.source)
      guardLeave([held], () => changePane(held, other => ({ ...other, ...pane, source: true })))
    return true
  }
  const id = `${DOC_PANE_PREFIX}${++lastNumber}`
  const change = splitWithDoc(splitLayout?.sessionIds ?? [], activeSplitIndex, activeSessionId, id)
  if (change.kind === 'full') return false
  useDocPanes.setState({ [id]: { ...pane, source: pane.source ?? false } })
  changeModel({
    splitLayout: { ...(splitLayout ?? { returnTo: activeSessionId }), sessionIds: change.sessionIds },
    activeSplitIndex: change.activeIndex,
    activeSessionId: splitLayout ? activeSessionId : null,
  })
  return true
}

/** Why nothing can be placed beside now; null when something can. */
export const blockedReason = () => docSideBlockedReason(readModel().splitLayout?.sessionIds ?? [])

export function setSource(id: string, source: boolean): void {
  changePane(id, pane => (pane.source === source ? pane : { ...pane, source }))
}

/** Follows a link to another document. */
export function setPath(id: string, path: string): void {
  changePane(id, pane => {
    if (pane.path === path) return pane
    const { line: _, ...others } = pane
    return { ...others, path, source: false }
  })
}

function changePane(id: string, change: (pane: DocPane) => DocPane): void {
  const pane = useDocPanes.getState()[id]
  if (pane) useDocPanes.setState({ [id]: change(pane) })
}

export function guardFor(id: string): { current: LeaveGuard | null } {
  const holder = guards.get(id) ?? { current: null }
  guards.set(id, holder)
  return holder
}

/** Asks one pane after the other whether it may go, and runs the action when all agree. Sessions always do. */
export function guardLeave(ids: readonly string[], action: () => void): void {
  const [next, ...others] = ids.filter(isDocPaneId)
  const goOn = next === undefined ? action : () => guardLeave(others, action)
  const guard = next !== undefined && guards.get(next)?.current
  if (guard) guard(goOn, 'close')
  else goOn()
}

import { useEffect, useEffectEvent, useState } from 'react'
import type { Checklist } from '../../../shared/organisation/checklists'
import { useChecklists } from '../model/pushed/checklists'
import { readStorage, writeStorage } from '../ui/local-storage'

const LAST_VIEWED_KEY = 'checklists-last-viewed'

export interface CurrentChecklist {
  checklists: readonly Checklist[]
  checklist: Checklist | null
  /** -1 when there are none. */
  index: number
  page(step: -1 | 1): void
  select(id: string): void
}

/** The checklist that the person looked at last, or the first one of the workspace that they turn to. */
export function useCurrentChecklist(activeWorkspaceId: string | null): CurrentChecklist {
  const checklists = useChecklists()
  const [lastViewedId, setLastViewedId] = useState(() => readStorage(LAST_VIEWED_KEY))
  const viewed = checklists.findIndex(({ id }) => id === lastViewedId)
  const index = checklists.length === 0 ? -1 : Math.max(viewed, 0)
  const checklist = checklists[index] ?? null

  const select = (id: string) => {
    writeStorage(LAST_VIEWED_KEY, id)
    setLastViewedId(id)
  }
  const page = (step: -1 | 1) => {
    const next = checklists.at((index + step) % checklists.length)
    if (next) select(next.id)
  }

  const id = checklist?.id
  const keep = useEffectEvent(select)
  useEffect(() => {
    if (id !== undefined) keep(id)
  }, [id])

  const follow = useEffectEvent((workspaceId: string) => {
    if (checklist?.workspaceId === workspaceId) return
    const own = checklists.find(other => other.workspaceId === workspaceId)
    if (own) select(own.id)
  })
  useEffect(() => {
    if (activeWorkspaceId !== null) follow(activeWorkspaceId)
  }, [activeWorkspaceId])

  return { checklists, checklist, index, page, select }
}

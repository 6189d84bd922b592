import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Checklist } from '../../../shared/organisation/checklists'
import { useChecklists } from '../model/pushed/checklists'
import { readStorage, writeStorage } from '../ui/local-storage'

const LAST_VIEWED_KEY = 'checklists-last-viewed'

export interface CurrentChecklist {
  checklists: readonly Checklist[]
  checklist: Checklist | null
  /** -1 when there are none. */
  index: number
  /** Somebody else deleted it while the panel shows it. It stays there, for the person may be writing in it. */
  isGone: boolean
  page(step: -1 | 1): void
  select(id: string): void
  /** Its place is another one's as soon as it is deleted. */
  leave(): void
}

/**
 * The checklist that the person looked at last, or the first one of the workspace that they turn to. Under the person's hands,
 * in the open panel, it never becomes another one by itself.
 */
export function useCurrentChecklist(activeWorkspaceId: string | null, isOpen: boolean): CurrentChecklist {
  const checklists = useChecklists()
  const [lastViewedId, setLastViewedId] = useState(() => readStorage(LAST_VIEWED_KEY))
  const viewed = checklists.findIndex(({ id }) => id === lastViewedId)
  const index = checklists.length === 0 ? -1 : Math.max(viewed, 0)
  const shown = useRef<Checklist | null>(null)
  const isGone = isOpen && viewed < 0 && shown.current !== null && shown.current.id === lastViewedId
  const checklist = isGone ? shown.current : (checklists[index] ?? null)
  useEffect(() => {
    shown.current = checklist
  }, [checklist])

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

  const wasHere = useRef(false)
  const follow = useEffectEvent((workspaceId: string) => {
    // A start goes on where the last one ended.
    const isStart = !wasHere.current && lastViewedId !== null
    wasHere.current = true
    if (isStart || isOpen || checklist?.workspaceId === workspaceId) return
    const own = checklists.find(other => other.workspaceId === workspaceId)
    if (own) select(own.id)
  })
  useEffect(() => {
    if (activeWorkspaceId !== null) follow(activeWorkspaceId)
  }, [activeWorkspaceId])

  const leave = () => setLastViewedId(null)
  return { checklists, checklist, index, isGone, page, select, leave }
}

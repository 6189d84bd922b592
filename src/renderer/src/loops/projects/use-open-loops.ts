import { useEffect, useRef, useState } from 'react'
import type { LoopProject, LoopState } from '../../../../shared/schedule/loops'
import { changeLoopView, useLoopView } from '../../model/tabs/loop-tab'
import { useShown } from '../list/use-shown'
import { sayFailure } from './use-loops'

export interface OpenLoops {
  selected: LoopProject | undefined
  /** Somebody else has removed it since. */
  isGone: boolean
  /** The projects whose terminals were opened here, in that order. */
  openedIds: readonly string[]
  /** The project that the person turned to, and how often they did: its terminal takes the keyboard each time. */
  turnedTo: { id: string | null; count: number }
  select(projectId: string, takesKeyboard?: boolean): void
  remove(projectId: string): void
}

/** Which loop is shown, and whose terminals are open. The first one opens by itself. */
export function useOpenLoops({ projects, sessions }: LoopState): OpenLoops {
  const { tab, projectId, revealed } = useLoopView()
  const [openedIds, setOpenedIds] = useState<readonly string[]>([])
  const [turnedTo, setTurnedTo] = useState<OpenLoops['turnedTo']>({ id: null, count: 0 })
  const choose = (projectId: string) => changeLoopView({ projectId })
  const { shown: selected, isGone, leave } = useShown(projects, projectId, choose)

  const hasOpened = useRef(false)
  const open = (id: string) => {
    hasOpened.current = true
    if (openedIds.includes(id)) return
    setOpenedIds([...openedIds, id])
    void sayFailure(window.api.openLoopTerminal(id))
  }
  const select = (id: string, takesKeyboard = true) => {
    changeLoopView({ projectId: id, tab: 'loops' })
    if (takesKeyboard) setTurnedTo(({ count }) => ({ id, count: count + 1 }))
    open(id)
  }
  const remove = (id: string) => {
    leave(id)
    setOpenedIds(openedIds.filter(opened => opened !== id))
    void sayFailure(window.api.removeLoopProject(id))
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: what opens a loop changes with every render
  useEffect(() => {
    const wanted = sessions.find(({ terminalId }) => terminalId === revealed)
    if (wanted) {
      changeLoopView({ revealed: null })
      select(wanted.loopProjectId)
    } else if (!hasOpened.current && tab === 'loops' && selected) open(selected.id)
  }, [sessions, revealed, tab, selected])

  return { selected, isGone, openedIds, turnedTo, select, remove }
}

import { PanelLeft } from 'lucide-react'
import { useState } from 'react'
import type { LoopState } from '../../../../shared/schedule/loops'
import { useNow } from '../../ui/use-now'
import { ListBeside } from '../list/list-beside'
import { type LoopLayout, useLoopPageActive } from '../page-layout'
import { LoopList } from './loop-list'
import { LoopStatsModal } from './loop-statistics'
import { LoopTerminals } from './loop-terminals'
import type { OpenLoops } from './use-open-loops'

interface LoopsTabProps {
  layout: LoopLayout
  loops: LoopState
  open: OpenLoops
  /** False while the other tab lies in front. The terminals stay as they are. */
  isShown: boolean
}

/** The projects in which agents repeat a task, and the terminal of one of them. */
export function LoopsTab({ layout, loops, open, isShown }: LoopsTabProps) {
  const { projects, sessions } = loops
  const { selected } = open
  const active = useLoopPageActive()
  // A loop that stands still sends no news, and its "2m ago" grows older all the same.
  useNow(active && isShown)
  const [statisticsOf, setStatisticsOf] = useState<string | null>(null)
  if (statisticsOf !== null && !active) setStatisticsOf(null)
  const examined = projects.find(({ id }) => id === statisticsOf)
  return (
    <>
      <ListBeside
        layout={layout}
        isShown={isShown}
        label="Loop projects"
        icon={<PanelLeft size={14} />}
        current={selected?.name ?? 'Loop Projects'}
        count={projects.length}
        list={drawer => (
          <LoopList
            loops={loops}
            selectedId={selected?.id}
            onSelect={id => {
              open.select(id, !drawer.isOpen)
              drawer.leave()
            }}
            onShowStatistics={id => {
              drawer.close()
              setStatisticsOf(id)
            }}
            onRemove={open.remove}
          />
        )}
      >
        <LoopTerminals loops={loops} open={open} isShown={isShown} />
      </ListBeside>
      {examined && (
        <LoopStatsModal
          project={examined}
          session={sessions.find(({ loopProjectId }) => loopProjectId === examined.id)}
          onClose={() => setStatisticsOf(null)}
        />
      )}
    </>
  )
}

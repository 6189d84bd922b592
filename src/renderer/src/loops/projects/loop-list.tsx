/*
 * Lists the loop projects, each with the state of its session and the buttons to see its
 * statistics, remove it or restart it. LoopList pairs the projects with their sessions and passes
 * the page's callbacks through to the rows, which call them with the project's id. Only the
 * restart goes straight to window.api, with its progress kept in the row's own button.
 */
import { ChartColumn, Infinity as Loop, RotateCw, X } from 'lucide-react'
import { useState } from 'react'
import type { LoopProject, LoopSession, LoopState } from '../../../../shared/schedule/loops'
import { IconButton } from '../../ui/button'
import { useOnePress } from '../../ui/one-press'
import { inNextRow, useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import { stepThroughRows } from '../../ui/rows/row'
import { ListHead, ListItem, ListNote } from '../list/list-item'
import { LoopStatusDot } from './loop-status'
import styles from './projects.module.css'
import { formatRelativeTime } from './times'
import { areLoopsKnown, sayFailure } from './use-loops'

interface LoopListProps {
  loops: LoopState
  selectedId: string | undefined
  onSelect(projectId: string): void
  onShowStatistics(projectId: string): void
  onRemove(projectId: string): void
}

/**
 * The callbacks are gathered in actions and spread on each row, so a new one needs adding to
 * LoopListProps and to the Pick of LoopListItemProps. The note about an empty list waits until the
 * loops are known, or it would show while they are still being read.
 */
export function LoopList({ loops, selectedId, ...actions }: LoopListProps) {
  const { projects, sessions } = loops
  const keyboard = useKeptKeyboard(inNextRow('[data-active]', 'first'))
  // Once a loop is removed, the next one comes under the pointer.
  const onePress = useOnePress<HTMLDivElement>()
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys go from row to row
    <div className={styles.rows} onKeyDown={stepThroughRows} {...keyboard} {...onePress}>
      <ListHead icon={<Loop size={14} />} end={projects.length > 0 && <span>{projects.length}</span>}>
        Loop Projects
      </ListHead>
      {projects.length === 0 && areLoopsKnown(loops) && <ListNote>No loop projects yet.</ListNote>}
      {projects.map(project => (
        <LoopListItem
          key={project.id}
          project={project}
          session={sessions.find(({ loopProjectId }) => loopProjectId === project.id)}
          isSelected={project.id === selectedId}
          {...actions}
        />
      ))}
    </div>
  )
}

interface LoopListItemProps extends Pick<LoopListProps, 'onSelect' | 'onShowStatistics' | 'onRemove'> {
  project: LoopProject
  /**
   * Undefined for a project without a session. The row then shows a stopped dot and #0, and has no
   * restart button.
   */
  session: LoopSession | undefined
  isSelected: boolean
}

function LoopListItem({ project, session, isSelected, ...actions }: LoopListItemProps) {
  const { id, name, path } = project
  // ListItem puts the buttons beside the row's own button, not inside it, so pressing one of them
  // doesn't also select the loop. The title and the data attribute aren't used by ListItem itself
  // and go on to that row button.
  return (
    <ListItem
      data-loop-project={id}
      title={path}
      mark={<LoopStatusDot status={session?.status} />}
      name={name}
      end={`#${session?.loopCount ?? 0}`}
      below={formatRelativeTime(session?.lastLoopAt)}
      isActive={isSelected}
      onPress={() => actions.onSelect(id)}
      actions={
        <>
          <IconButton size="tiny" title="View loop statistics" onClick={() => actions.onShowStatistics(id)}>
            <ChartColumn size={14} />
          </IconButton>
          <IconButton
            size="tiny"
            isDanger
            title="Remove from Loop Dashboard"
            onClick={() => actions.onRemove(id)}
          >
            <X size={14} />
          </IconButton>
        </>
      }
      action={session && <RestartButton session={session} />}
    />
  )
}

/** For a loop that stands still. Ending its agent can take a while, and the terminal may print meanwhile. */
function RestartButton({ session }: { session: LoopSession }) {
  const [isRestarting, setIsRestarting] = useState(false)
  // Runs once per press, since the button is disabled meanwhile. The second argument of sayFailure
  // starts the whole restart over, with the turning icon set again.
  const restart = async () => {
    setIsRestarting(true)
    await sayFailure(window.api.restartLoop(session.id), () => void restart())
    setIsRestarting(false)
  }
  // The session may leave "stopped" before the call has ended. The flag keeps the button in place
  // and turning until then; afterwards it goes, unless the loop is still stopped.
  if (session.status !== 'stopped' && !isRestarting) return null
  return (
    <IconButton size="tiny" title="Restart loop" disabled={isRestarting} onClick={restart}>
      <RotateCw size={14} className={isRestarting ? 'turning' : undefined} />
    </IconButton>
  )
}

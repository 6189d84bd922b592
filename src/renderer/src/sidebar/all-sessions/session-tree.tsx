/*
 * Draws a forest of sessions as rows with a depth, and below them a block for the sessions that
 * belong to no tree. The forest's rows pass through foldRows, which takes the stored set of folded
 * branches and gives back what is drawn. A toggle writes a new set through changeView, and the
 * component reads it again through useStoredView, so it keeps no fold state of its own.
 */
import { useMemo } from 'react'
import { parentsInWords } from '../../../../shared/organisation/relations'
import type { SessionForest } from '../../../../shared/organisation/session-forest'
import { useSessionRelations } from '../../model/pushed/session-relations'
import { RowsHeading } from '../../ui/rows/row'
import { RowBoundary } from '../row-boundary'
import { SessionItem } from '../session-row/session-item'
import { changeView, useStoredView } from '../sidebar-view'
import styles from './all-sessions.module.css'
import { foldRows } from './fold-rows'

interface SidebarSessionTreeProps {
  forest: SessionForest
  /** The sessions that are listed, whatever the filters leave of them. */
  knownIds: ReadonlySet<string>
  canPick: boolean
}

/** Each session under the one that opened it. */
export function SidebarSessionTree({ forest, knownIds, canPick }: SidebarSessionTreeProps) {
  const { rows, unlinked } = forest
  const relations = useSessionRelations()
  // The map holds the rows of folded branches too, since it is built before folding. The words end
  // up in treePlace after the level: depth 0 without any words reads "Level 1".
  const parents = useMemo(
    () => parentsInWords(relations, new Map(rows.map(row => [row.session.id, row]))),
    [relations, rows],
  )
  const folded = useStoredView(view => view.foldedBranches)
  const shown = useMemo(() => {
    const toggle = (sessionId: string) => {
      // Ids that are no longer listed are dropped here, so the stored set doesn't gather sessions
      // that are gone. The test is against knownIds and not the rows, or a session hidden by a
      // filter would lose its fold.
      const others = new Set([...folded].filter(id => id !== sessionId && knownIds.has(id)))
      // The id is already missing from the copy, so a folded one is opened by storing the copy as
      // it is. With a and b folded, toggling a stores b; toggling c stores a, b and c.
      changeView({ foldedBranches: folded.has(sessionId) ? others : others.add(sessionId) })
    }
    return foldRows(rows, folded, toggle)
  }, [rows, folded, knownIds])

  return (
    <>
      {shown.map(({ session, workspace, depth, branch, guide }) => (
        <RowBoundary key={session.id} of={session}>
          <SessionItem
            session={session}
            workspaceId={workspace.id}
            workspaceLabel={workspace.path}
            workspaceLabelFromEnd
            treeDepth={depth}
            treeBranch={branch}
            treeGuide={guide}
            treePlace={[`Level ${depth + 1}`, parents.get(session.id)].filter(Boolean).join(', ')}
            canPick={canPick}
            hideDragHandle
          />
        </RowBoundary>
      ))}
      {unlinked.length > 0 && (
        <div className={styles.unlinked}>
          <RowsHeading title="Nothing above or below these: no session opened them or had them dragged onto it, and none is under them.">
            Not in a tree
          </RowsHeading>
          {unlinked.map(({ session, workspace }) => (
            <RowBoundary key={session.id} of={session}>
              <SessionItem
                session={session}
                workspaceId={workspace.id}
                workspaceLabel={workspace.path}
                workspaceLabelFromEnd
                canPick={canPick}
                hideDragHandle
              />
            </RowBoundary>
          ))}
        </div>
      )}
    </>
  )
}

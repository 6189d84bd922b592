/*
 * Offers a way up from a session to its parent, worked out from the pushed relations and the
 * workspaces on each render. A click goes through `showSessions`, as other ways to a session do.
 */
import { CornerLeftUp } from 'lucide-react'
import { parentSessionsOf } from '../../../../shared/organisation/session-tree'
import { useWindow } from '../../model/model'
import { useSessionRelations } from '../../model/pushed/session-relations'
import { Button } from '../../ui/button'
import { showSessions } from '../show-sessions'
import styles from './header.module.css'

/** Goes to the session above this one, when there is exactly one. */
export function ParentSessionButton({ sessionId }: { sessionId: string }) {
  const relations = useSessionRelations()
  const workspaces = useWindow(model => model.workspaces)
  // Only the first parent is taken by name; the rest matter just for their number. No parents
  // leaves `parent` undefined, and two leave one in `others`: both cases draw nothing, as there
  // would be no single place to go.
  const [parent, ...others] = parentSessionsOf(relations, sessionId, workspaces)
  if (!parent || others.length > 0) return null
  const { id, name } = parent.session
  return (
    <Button
      kind="quiet"
      size="small"
      className={styles.parent}
      icon={<CornerLeftUp size={14} />}
      title={`Go to the session above this one: ${name}`}
      onClick={() => showSessions([id])}
    >
      <span className={styles.parentName}>
        <span className="truncate">{name}</span>
      </span>
    </Button>
  )
}

import type { ComponentProps } from 'react'
import { sessionFolderOf } from '../../../../shared/organisation/session-folders'
import { findSession } from '../../../../shared/records/lists'
import { readModel } from '../../model/model'
import { readSessionFolders, sessionFolderActions } from '../../model/session-folders'
import { classes } from '../../ui/classes'
import { useSessionDrop } from '../session-row/session-drop'
import styles from './all-sessions.module.css'

interface FolderDropRowProps extends ComponentProps<'div'> {
  /** Null for the sessions that are in none. */
  folderId: string | null
}

/** The heading of a folder, or what stands in an empty one: a session that is dropped on it goes there. */
export function FolderDropRow({ folderId, className, ...props }: FolderDropRowProps) {
  const { isOver, handlers } = useSessionDrop(
    sessionId => isElsewhere(sessionId, folderId),
    sessionId => void sessionFolderActions.moveSession(sessionId, folderId),
  )
  return <div className={classes(styles.dropRow, className)} data-over={isOver} {...props} {...handlers} />
}

function isElsewhere(sessionId: string, folderId: string | null): boolean {
  const entry = findSession(readModel().workspaces, sessionId)
  const folderIds = new Set(readSessionFolders().map(({ id }) => id))
  return entry !== undefined && sessionFolderOf(entry, folderIds) !== folderId
}

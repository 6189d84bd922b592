import { FolderPlus, SquareTerminal } from 'lucide-react'
import { addFolder } from '../add-folder'
import { sortedWorkspaces } from '../model/display-order'
import { useWindow } from '../model/model'
import { handleSelect } from '../select-session'
import styles from './empty-state.module.css'
import { reportIssue } from './report-issue'

/** What stands where a session would be, with the two ways to get one. */
export function EmptyState() {
  const nearest = useWindow(model => {
    const workspaces = sortedWorkspaces(model)
    const active = workspaces.find(workspace => workspace.id === model.activeWorkspaceId)
    return [active, ...workspaces].find(workspace => workspace?.sessions.length)
  })
  const feedbackEmail = useWindow(model => model.settings.feedbackEmail)

  return (
    <div className={styles.state}>
      <p className={styles.tip}>
        <b>Tip:</b> If the terminal seems frozen, try pressing Enter
      </p>
      <h1 className={styles.title}>please select a terminal</h1>
      <p className={styles.hint}>
        Choose a session in the sidebar, or add a project folder to work in with terminals and agents.
      </p>
      <div className={styles.actions}>
        <button type="button" className="button primary large" onClick={addFolder}>
          <FolderPlus size={16} />
          Add Folder…
        </button>
        {nearest && (
          <button
            type="button"
            className="button large"
            onClick={() => handleSelect(nearest, nearest.sessions[0]!)}
          >
            <SquareTerminal size={16} />
            Open Terminal
          </button>
        )}
      </div>
      {feedbackEmail && (
        <button type="button" className={styles.report} onClick={() => reportIssue(feedbackEmail)}>
          Report Issue
        </button>
      )}
    </div>
  )
}

/*
 * Draws the placeholder that stands where no session is open, and decides which buttons to offer
 * from the workspaces in display order. Two values steer it: the workspace a new terminal would go
 * into, and the nearest one that already has a session to open. With no workspaces at all neither
 * exists, and of these buttons only Add Folder remains. Of New Terminal and Add Folder one is
 * primary, New Terminal if it is offered, unless asksForFolder makes both plain.
 */
import { FolderPlus, Plus, SquareTerminal } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { findWorkspace } from '../../../../shared/records/lists'
import { GettingStartedCard, useAsksForFolder } from '../../first-run/getting-started-card'
import { sortedWorkspaces } from '../../model/display-order'
import { openTerminal } from '../../model/edits/sessions'
import { useWindow } from '../../model/model'
import { handleSelect } from '../../model/select-session'
import { keyboardIsLost } from '../../model/session-view/input-focus'
import { useShortcutHint } from '../../shortcuts/active-shortcuts'
import { addFolder } from '../../sidebar/add-folder'
import { wentByPress } from '../../ui/aim'
import { Button } from '../../ui/button'
import { EmptyPlace } from '../../ui/places'
import styles from './empty-state.module.css'
import { reportIssue } from './report-issue'

/** What stands where a session would be, with the ways to get one. */
export function EmptyState() {
  const workspaces = useWindow(sortedWorkspaces)
  const activeId = useWindow(model => model.activeWorkspaceId)
  const hint = useShortcutHint()
  const chosen = findWorkspace(workspaces, activeId)
  // The chosen workspace comes first, so it wins if it has sessions; otherwise the first one in
  // display order that has any. With A empty and chosen, and B holding two sessions, this is B,
  // and Open Terminal goes to B's first session while New Terminal stays with A. With nothing
  // chosen and B found, there is no home and no New Terminal button.
  const nearest = [chosen, ...workspaces].find(workspace => workspace?.sessions.length)
  // With no session anywhere, the first workspace is as good as chosen.
  const home = chosen ?? (nearest ? undefined : workspaces[0])
  const asksForFolder = useAsksForFolder()
  const feedbackEmail = useWindow(model => model.settings.feedbackEmail)
  // Only read where home exists, so a missing name never gets into a title.
  const newTerminal = `New terminal in ${home?.name}`
  const first = useRef<HTMLButtonElement>(null)
  // Who closed the last tab goes on here. What somebody types while an agent closes their session presses nothing.
  useLayoutEffect(() => {
    // The ref is null if no New Terminal button was drawn. With the empty dependency list this is
    // decided once, on mounting, so a button that turns up later doesn't take the keyboard.
    if (first.current && keyboardIsLost() && wentByPress(first.current)) first.current.focus()
  }, [])

  return (
    <div className={styles.state}>
      <GettingStartedCard onAddFolder={addFolder} />
      <p className={styles.tip}>
        <b>Tip:</b> If the terminal seems frozen, try pressing Enter
      </p>
      <EmptyPlace
        title="please select a terminal"
        text="Choose a session in the sidebar, or add a project folder to work in with terminals and agents."
      >
        {home && (
          <Button
            ref={first}
            kind={asksForFolder ? 'plain' : 'primary'}
            icon={<Plus size={14} />}
            // The keys need a workspace that is chosen.
            title={chosen ? hint(newTerminal, 'newSession', false) : newTerminal}
            // A double click makes one.
            onClick={({ detail }) => detail < 2 && openTerminal(home.id)}
          >
            New Terminal
          </Button>
        )}
        <Button
          kind={home || asksForFolder ? 'plain' : 'primary'}
          icon={<FolderPlus size={14} />}
          onClick={addFolder}
        >
          Add Folder…
        </Button>
        {nearest && (
          <Button
            icon={<SquareTerminal size={14} />}
            onClick={() => handleSelect(nearest, nearest.sessions[0]!)}
          >
            Open Terminal
          </Button>
        )}
      </EmptyPlace>
      {feedbackEmail && (
        <Button kind="quiet" size="small" onClick={() => reportIssue(feedbackEmail)}>
          Report Issue
        </Button>
      )}
    </div>
  )
}

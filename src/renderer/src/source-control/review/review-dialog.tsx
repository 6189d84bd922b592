import { GitCompare, RefreshCw, X } from 'lucide-react'
import type { MouseEvent, KeyboardEvent as ReactKeyboardEvent } from 'react'
import { findWorkspace } from '../../../../shared/records/lists'
import type { Workspace } from '../../../../shared/records/workspaces'
import { writesText } from '../../chat/composer/keys'
import { useWindow } from '../../model/model'
import { IconButton } from '../../ui/button'
import { Segments } from '../../ui/choices'
import { composes } from '../../ui/input-method'
import { Dialog } from '../../ui/layers/dialog'
import { CommentBox } from './comment-box'
import { Counts } from './counts'
import { DiffView } from './diff-view'
import { FileList } from './file-list'
import styles from './review-dialog.module.css'
import { closeReview, refresh, setBase, useReview } from './review-state'

/** What changed in a workspace, to be read and commented on line by line. */
export function ReviewDialog() {
  const id = useReview(review => review.workspaceId)
  const workspace = useWindow(model => findWorkspace(model.workspaces, id))
  if (!workspace) return null
  return (
    <Dialog
      label={`Diff: ${workspace.name}`}
      className={styles.dialog}
      onKey={keepsOpen}
      onDismiss={closeReview}
    >
      <Head {...workspace} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only hands keys on */}
      <div
        className={styles.body}
        onClick={startComment}
        onKeyDown={event => {
          readOn(event)
          writeComment(event)
        }}
      >
        <FileList />
        <DiffView />
        <CommentBox key={workspace.id} workspace={workspace} />
      </div>
    </Dialog>
  )
}

/** For people who write with an input method, the comment has the keyboard as soon as a line is picked. */
function startComment({ target, currentTarget }: MouseEvent<HTMLElement>): void {
  if ((target as Element).closest('[data-line]') && composes())
    currentTarget.querySelector('textarea')!.focus()
}

/** They read on with the keys that do so in the lines, as long as the comment is empty. */
function readOn(event: ReactKeyboardEvent<HTMLElement>): void {
  const { target, currentTarget, key, nativeEvent } = event
  const isEmpty = target instanceof HTMLTextAreaElement && target.value === ''
  if (!isEmpty || !/^(Arrow|Page)/.test(key) || !composes()) return
  const lines = currentTarget.querySelector<HTMLElement>('[role="listbox"]')
  lines?.focus({ preventScroll: true })
  // A key that the lines don't take scrolls them, as what has the keyboard now.
  if (lines?.dispatchEvent(new KeyboardEvent('keydown', nativeEvent)) === false) event.preventDefault()
}

/** Whoever has picked lines and writes, writes the comment. */
function writeComment(event: ReactKeyboardEvent<HTMLElement>): void {
  const { target, currentTarget } = event
  const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
  // An open menu bubbles its keys to here, too.
  const isHere = target instanceof Element && currentTarget.contains(target)
  if (isHere && !isField && !event.defaultPrevented && writesText(event))
    currentTarget.querySelector('textarea')?.focus()
}

/** Whoever writes a comment may press Escape for something else. */
function keepsOpen({ key, target }: KeyboardEvent): boolean {
  return key === 'Escape' && target instanceof HTMLTextAreaElement && target.value !== ''
}

function Head({ name, baseBranch }: Workspace) {
  const summary = useReview(review => review.summary)
  const base = useReview(review => review.base)
  const isLoading = useReview(review => review.isLoading)
  const count = summary?.files.length ?? 0
  return (
    <header className={styles.head}>
      <GitCompare size={16} />
      <h2>Diff</h2>
      <span className={`truncate ${styles.compared}`}>{summary?.baseLabel ?? name}</span>
      {count > 0 && (
        <span className={styles.total}>
          {count} file{count === 1 ? '' : 's'}
          <Counts additions={summary!.totalAdditions} deletions={summary!.totalDeletions} />
        </span>
      )}
      {baseBranch && (
        <Segments
          label="Compared with"
          size="small"
          value={base}
          choices={[
            {
              value: 'base-branch',
              label: `vs ${baseBranch}`,
              title: `All changes since branching from ${baseBranch}`,
            },
            { value: 'head', label: 'Uncommitted', title: 'Uncommitted changes only' },
          ]}
          onChange={setBase}
        />
      )}
      <IconButton title="Refresh" onClick={refresh}>
        <RefreshCw size={16} className={isLoading ? 'turning' : undefined} />
      </IconButton>
      <IconButton title="Close (Esc)" aria-label="Close" onClick={closeReview}>
        <X size={16} />
      </IconButton>
    </header>
  )
}

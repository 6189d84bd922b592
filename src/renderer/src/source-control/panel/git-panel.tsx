import { ArrowDown, ArrowUp, GitBranch, GitCommitHorizontal, RefreshCw, Upload, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { findWorkspace } from '../../../../shared/records/lists'
import { hasCommitsToPush } from '../../../../shared/source-control/status'
import { useWindow } from '../../model/model'
import { viewedWorkspaceId } from '../../model/on-screen'
import { Button, IconButton } from '../../ui/button'
import { readDraftText, useDraftText } from '../../ui/drafts'
import { TextArea } from '../../ui/field'
import { Dialog } from '../../ui/layers/dialog'
import { isMac } from '../../ui/mac'
import { GitHubMark } from '../../ui/marks/github-mark'
import { Banner } from '../../ui/places'
import { ChangedFiles } from './changed-files'
import styles from './git-panel.module.css'
import { handleCommit, handlePull, handlePush } from './git-steps'
import { GitHubSection } from './github-section'
import { checkGitHubAuth } from './github-steps'
import { changePanel, closeSourceControl, loadFolder, showFolder, usePanel } from './panel-state'

/** The changes in the folder of the workspace in view, and all that git and GitHub do with them. */
export function GitPanel() {
  const isOpen = usePanel(panel => panel.isOpen)
  const folder = useWindow(model => findWorkspace(model.workspaces, viewedWorkspaceId(model))?.path ?? null)
  useEffect(() => {
    if (!isOpen) return
    showFolder(folder)
    void loadFolder()
    void checkGitHubAuth()
  }, [isOpen, folder])
  return isOpen && <OpenPanel />
}

function OpenPanel() {
  const error = usePanel(panel => panel.error)
  const showsGitHub = usePanel(panel => panel.showsGitHub)
  return (
    <Dialog label="Source Control" isAtEdge className={styles.panel} onDismiss={closeSourceControl}>
      <Head />
      <div className={styles.body}>
        {showsGitHub && <GitHubSection />}
        {error !== null && (
          <section className={styles.part} role="alert">
            <Banner tone="danger">
              <span className={styles.error}>{error}</span>
            </Banner>
          </section>
        )}
        <BranchBlock />
        <CommitBox />
        <ChangedFiles />
      </div>
    </Dialog>
  )
}

function Head() {
  const isBusy = usePanel(panel => panel.busy > 0)
  const showsGitHub = usePanel(panel => panel.showsGitHub)
  return (
    <header className={styles.head}>
      <h2 className={styles.title}>
        <GitBranch size={16} />
        Source Control
      </h2>
      <IconButton
        title="GitHub"
        aria-pressed={showsGitHub}
        onClick={() => changePanel({ showsGitHub: !showsGitHub })}
      >
        <GitHubMark size={16} />
      </IconButton>
      <IconButton title="Refresh" disabled={isBusy} onClick={() => loadFolder()}>
        <RefreshCw size={16} className={isBusy ? 'turning' : undefined} />
      </IconButton>
      <IconButton title="Close" onClick={closeSourceControl}>
        <X size={16} />
      </IconButton>
    </header>
  )
}

const counted = (word: string, count: number) => (count > 0 ? `${word} (${count})` : word)

function BranchBlock() {
  const status = usePanel(panel => panel.status)
  const isBusy = usePanel(panel => panel.busy > 0)
  if (!status) return null
  const { branch, ahead, behind, isUnpublished } = status
  const canPush = hasCommitsToPush(status)
  return (
    <section className={styles.part}>
      <div className={styles.branch}>
        <GitBranch size={14} />
        <span className="truncate" title={branch}>
          {branch}
        </span>
        {ahead > 0 && <span className={`${styles.chip} ${styles.toPush}`}>↑ {ahead} to push</span>}
        {isUnpublished && <span className={`${styles.chip} ${styles.toPush}`}>not pushed yet</span>}
        {behind > 0 && <span className={`${styles.chip} ${styles.toPull}`}>↓ {behind} to pull</span>}
      </div>
      <div className={styles.pair}>
        <Button icon={<ArrowDown size={14} />} disabled={isBusy} onClick={handlePull}>
          {counted('Pull', behind)}
        </Button>
        <Button
          icon={<ArrowUp size={14} />}
          className={canPush ? styles.toPush : undefined}
          disabled={isBusy || !canPush}
          onClick={handlePush}
        >
          {counted('Push', ahead)}
        </Button>
      </div>
    </section>
  )
}

/** It stays when the person goes to another folder. */
const MESSAGE_PLACE = 'commit:new'

function CommitBox() {
  const [message, write] = useDraftText(MESSAGE_PLACE)
  const field = useRef<HTMLTextAreaElement>(null)
  const staged = usePanel(panel => panel.status?.staged.length ?? 0)
  const isBusy = usePanel(panel => panel.busy > 0)
  // A merge whose conflicts all ended as they were before has nothing staged, and still waits for its commit.
  const isMerged = usePanel(({ status }) => status?.isMerging === true && status.conflicted.length === 0)
  const isOff = isBusy || message.trim() === '' || (staged === 0 && !isMerged)
  const commit = (push: boolean) => {
    // A button would lose the keyboard while it is off.
    field.current!.focus()
    void handleCommit(message, {
      push,
      // The next message may have been begun meanwhile.
      onCommitted: () => readDraftText(MESSAGE_PLACE) === message && write(''),
    })
  }
  return (
    <section className={styles.part}>
      <TextArea
        ref={field}
        rows={3}
        aria-label="Commit message"
        placeholder={`Commit message (${isMac ? '⌘' : 'Ctrl'}+Enter to commit)`}
        value={message}
        onChange={event => write(event.target.value)}
        onKeyDown={event => {
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey) || event.repeat) return
          event.preventDefault()
          commit(false)
        }}
      />
      <div className={styles.pair}>
        <Button
          kind={isOff ? 'plain' : 'primary'}
          icon={<GitCommitHorizontal size={14} />}
          disabled={isOff}
          onClick={() => commit(false)}
        >
          Commit ({staged})
        </Button>
        <Button icon={<Upload size={14} />} disabled={isOff} onClick={() => commit(true)}>
          Commit & Push
        </Button>
      </div>
    </section>
  )
}

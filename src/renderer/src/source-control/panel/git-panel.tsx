/*
 * Draws the source control dialog for one folder: its head, the branch with pull and push, the
 * commit message box and the changed files, with GitHub's part on demand. Opening the panel mounts
 * OpenPanel, which tells the shared panel state which folder to show and starts the readings. The
 * blocks then draw from that state through usePanel, and their buttons call the steps in git-steps
 * and github-steps, which write their results back to it. Steps under way there turn buttons off,
 * so the blocks need not know of each other. The commit message lives outside that state, as a
 * draft.
 */
import { ArrowDown, ArrowUp, GitBranch, GitCommitHorizontal, RefreshCw, Upload, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { joinTexts, NEW_OWNER } from '../../../../shared/drafts'
import { findWorkspace } from '../../../../shared/records/lists'
import { hasCommitsToPush } from '../../../../shared/source-control/status'
import { readModel } from '../../model/model'
import { viewedWorkspaceId } from '../../model/on-screen'
import { Button, IconButton } from '../../ui/button'
import { readDraftText, useDraftText, writeDraftText } from '../../ui/drafts'
import { TextArea } from '../../ui/field'
import { Dialog } from '../../ui/layers/dialog'
import { isMac } from '../../ui/mac'
import { GitHubMark } from '../../ui/marks/github-mark'
import { useOnePress } from '../../ui/one-press'
import { Banner } from '../../ui/places'
import { ChangedFiles } from './changed-files'
import styles from './git-panel.module.css'
import { handleCommit, handlePull, handlePush } from './git-steps'
import { GitHubSection } from './github-section'
import { checkGitHubAuth } from './github-steps'
import {
  COMMITTING,
  changePanel,
  closeSourceControl,
  isPanelBusy,
  loadFolder,
  readFolder,
  showFolder,
  useLongStep,
  usePanel,
} from './panel-state'

/** The changes in the folder of a workspace, and all that git and GitHub do with them. */
export function GitPanel() {
  // Closing unmounts OpenPanel, so the next opening looks up the workspace anew and reads the
  // folder again.
  return usePanel(panel => panel.isOpen) && <OpenPanel />
}

/** It stays with the workspace that was in view when it was opened, whatever agents show meanwhile. */
function OpenPanel() {
  const [workspace] = useState(() => findWorkspace(readModel().workspaces, viewedWorkspaceId(readModel())))
  useEffect(() => {
    // showFolder comes first, as both readings take the folder from the panel state. Coming back
    // to the window reads through readFolder, which adds no step, so the buttons stay usable;
    // loadFolder would turn them off for that time.
    showFolder(workspace?.path ?? null)
    void loadFolder()
    void checkGitHubAuth()
    const lookAgain = () => void readFolder()
    window.addEventListener('focus', lookAgain)
    return () => window.removeEventListener('focus', lookAgain)
  }, [workspace])
  const error = usePanel(panel => panel.error)
  const showsGitHub = usePanel(panel => panel.showsGitHub)
  return (
    <Dialog label="Source Control" isAtEdge className={styles.panel} onDismiss={closeSourceControl}>
      <Head project={workspace?.name} />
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
        <CommitBox workspaceId={workspace?.id} />
        <ChangedFiles />
      </div>
    </Dialog>
  )
}

function Head({ project }: { project: string | undefined }) {
  // A step under way, such as a push or a reading begun by loadFolder, turns the refresh button
  // off and its icon round. The close button stays on.
  const isBusy = usePanel(isPanelBusy)
  const showsGitHub = usePanel(panel => panel.showsGitHub)
  return (
    <header className={styles.head}>
      <h2 className={styles.title}>
        <GitBranch size={16} />
        Source Control
        <span className={`truncate ${styles.project}`} title={project}>
          {project}
        </span>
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

/**
 * counted('Pull', 3) gives 'Pull (3)', and a count of 0 leaves the bare word.
 */
const counted = (word: string, count: number) => (count > 0 ? `${word} (${count})` : word)

function BranchBlock() {
  const status = usePanel(panel => panel.status)
  const isBusy = usePanel(isPanelBusy)
  const longStep = useLongStep()
  // There is no status before the first reading has ended, nor without a folder, and the block is
  // left out then.
  if (!status) return null
  const { branch, ahead, behind, isUnpublished } = status
  const canPush = hasCommitsToPush(status)
  // useLongStep names a step only after 3 seconds, so a quick pull or push doesn't make the words
  // on its button flicker. The two texts compared here must match the names that git-steps gives
  // to whileBusy, letter for letter.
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
          {longStep === 'Pulling…' ? longStep : counted('Pull', behind)}
        </Button>
        <Button
          icon={<ArrowUp size={14} />}
          className={canPush ? styles.toPush : undefined}
          disabled={isBusy || !canPush}
          onClick={handlePush}
        >
          {longStep === 'Pushing…' ? longStep : counted('Push', ahead)}
        </Button>
      </div>
    </section>
  )
}

/** A message belongs to its workspace. One that was written without any belongs to the next. */
function messagePlace(workspaceId = NEW_OWNER): string {
  // Without a workspace both names are the same and nothing moves. Otherwise the loose text is
  // joined to the workspace's own draft and then cleared, so that it goes to one workspace and
  // isn't added again at the next opening.
  const [place, loose] = [`commit:${workspaceId}`, `commit:${NEW_OWNER}`]
  if (place !== loose && readDraftText(loose) !== '') {
    writeDraftText(place, joinTexts(readDraftText(place), readDraftText(loose)))
    writeDraftText(loose, '')
  }
  return place
}

function CommitBox({ workspaceId }: { workspaceId: string | undefined }) {
  // messagePlace writes drafts, so it is called in the initializer of the state and not at each
  // drawing. The place then stays the same while the box is open.
  const [place] = useState(() => messagePlace(workspaceId))
  const [message, write] = useDraftText(place)
  const field = useRef<HTMLTextAreaElement>(null)
  const staged = usePanel(panel => panel.status?.staged.length ?? 0)
  const isBusy = usePanel(isPanelBusy)
  const longStep = useLongStep()
  // A merge whose conflicts all ended as they were before has nothing staged, and still waits for its commit.
  const isMerged = usePanel(({ status }) => status?.isMerging === true && status.conflicted.length === 0)
  // showFolder empties the steps when the panel is opened again, but leaves committing alone. So a
  // commit that a hook still holds up keeps these buttons off after closing and reopening, when
  // isBusy alone would not.
  const isCommitting = usePanel(({ committing, folder }) => committing.includes(folder))
  // A commit needs a message that isn't blank, and either a staged file or a merge with no
  // conflicts left. With 0 files staged and isMerged true the buttons are on.
  const isOff = isBusy || isCommitting || message.trim() === '' || (staged === 0 && !isMerged)
  const commit = (push: boolean) => {
    // A button would lose the keyboard while it is off.
    field.current!.focus()
    void handleCommit(message, {
      push,
      // The next message may have been begun meanwhile.
      onCommitted: () => readDraftText(place) === message && write(''),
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
          // Either key works, whichever one the placeholder names. Holding the keys down fires
          // repeats, and each would ask for the commit again.
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey) || event.repeat) return
          event.preventDefault()
          commit(false)
        }}
      />
      <div className={styles.pair} {...useOnePress<HTMLDivElement>()}>
        <Button
          kind={isOff ? 'plain' : 'primary'}
          icon={<GitCommitHorizontal size={14} />}
          disabled={isOff}
          onClick={() => commit(false)}
        >
          {longStep === COMMITTING ? longStep : `Commit (${staged})`}
        </Button>
        <Button icon={<Upload size={14} />} disabled={isOff} onClick={() => commit(true)}>
          Commit & Push
        </Button>
      </div>
    </section>
  )
}

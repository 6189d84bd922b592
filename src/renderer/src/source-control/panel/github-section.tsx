/*
 * Draws GitHub's part of the panel from the panel state: the way to sign in, or the form for a
 * pull request with the recent pull requests and workflow runs. isSignedIn chooses between them,
 * and signIn says how far a sign-in has come. The buttons call the steps in github-steps, and what
 * those note in the state draws the parts anew; nothing here asks GitHub itself. The texts of the
 * form are held as drafts, outside the panel state.
 */
import {
  CircleCheck,
  CircleDot,
  CircleX,
  Clock,
  ExternalLink,
  GitPullRequest,
  type LucideIcon,
  Play,
  RefreshCw,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { SignInPrompt, WorkflowRun } from '../../../../shared/source-control/github'
import { Button, IconButton } from '../../ui/button'
import { CopyButton } from '../../ui/copy-button'
import { readDraftText, useDraftText } from '../../ui/drafts'
import { FieldNote, TextArea, TextField } from '../../ui/field'
import { GitHubMark } from '../../ui/marks/github-mark'
import { Spinner } from '../../ui/measures'
import { useOnePress } from '../../ui/one-press'
import { useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import styles from './git-panel.module.css'
import { cancelGitHubLogin, handleCreatePR, handleGitHubLogin, refreshWorkflows } from './github-steps'
import { changePanel, isPanelBusy, usePanel } from './panel-state'

/** So many pull requests are listed. */
const RECENT = 5

export function GitHubSection() {
  // Null means that checkGitHubAuth hasn't answered yet and brings the spinner, false brings the
  // sign-in, and true the form and the lists. Null and false are compared one by one below, since
  // a plain negation would show the spinner and the sign-in together.
  const isSignedIn = usePanel(panel => panel.isSignedIn)
  // It is null until the repository has been read, and again after a failed check. The heading
  // then goes without its link.
  const repository = usePanel(panel => panel.repository)
  // The steps of signing in replace each other.
  const keyboard = useKeptKeyboard((_, place) => () => place)
  const onePress = useOnePress<HTMLElement>()
  return (
    <section
      className={`${styles.part} ${styles.github}`}
      aria-label="GitHub"
      tabIndex={-1}
      {...keyboard}
      {...onePress}
    >
      <h3 className={styles.gitHubHead}>
        GitHub
        {isSignedIn && repository && (
          <Link to={repository.url} className={styles.repository}>
            {repository.owner.login}/{repository.name}
            <ExternalLink size={12} />
          </Link>
        )}
      </h3>
      {isSignedIn === null && <Spinner />}
      {isSignedIn === false && <SignIn />}
      {isSignedIn && (
        <>
          <PullRequestForm />
          <PullRequests />
          <Runs />
        </>
      )}
    </section>
  )
}

/** Opens in the person's browser. */
const Link = ({ to, className, children }: { to: string; className?: string; children: ReactNode }) => (
  <a href={to} target="_blank" rel="noreferrer" className={className}>
    {children}
  </a>
)

function SignIn() {
  const signIn = usePanel(panel => panel.signIn)
  const isBusy = usePanel(isPanelBusy)
  // A sign-in doesn't count as a step, so isBusy says nothing of it. signIn alone leads from this
  // button to the spinner and on to the code.
  if (signIn === 'off') {
    return (
      <>
        <p className={styles.muted}>GitHub CLI authentication required</p>
        <Button icon={<GitHubMark size={14} />} disabled={isBusy} onClick={handleGitHubLogin}>
          GitHub Login
        </Button>
        <FieldNote>Authenticate in browser and return</FieldNote>
      </>
    )
  }
  // What is left is 'waiting' or the prompt itself, whose code and address are spread into Code.
  // Cancel isn't tied to isBusy, so it also works while the folder is being read.
  return (
    <>
      {signIn === 'waiting' ? <Spinner label="Asking GitHub for a code" /> : <Code {...signIn} />}
      <Button onClick={cancelGitHubLogin}>Cancel</Button>
    </>
  )
}

const Code = ({ code, address }: SignInPrompt) => (
  <>
    <p className={styles.muted}>Enter this code on GitHub’s page:</p>
    <div className={styles.code}>
      <output>{code}</output>
      <CopyButton value={code} label="Copy the code" />
    </div>
    <Link to={address} className={styles.repository}>
      {address}
      <ExternalLink size={12} />
    </Link>
  </>
)

/**
 * These names hold no workspace, unlike that of a commit message, so a title begun in one folder
 * is there in the next one too.
 */
const TITLE_PLACE = 'pull-request:new:title'
const BODY_PLACE = 'pull-request:new:body'

function PullRequestForm() {
  const [title, writeTitle] = useDraftText(TITLE_PLACE)
  const [body, writeBody] = useDraftText(BODY_PLACE)
  const isBusy = usePanel(isPanelBusy)
  const create = async () => {
    // After a failure both drafts stay for another try. title and body are the texts that were
    // sent, so comparing them with the stored drafts tells whether the person has typed since. The
    // two are judged apart: with a new title and the old description, only the description is
    // cleared.
    if (!(await handleCreatePR(title, body))) return
    // Another may have been begun meanwhile.
    if (readDraftText(TITLE_PLACE) === title) writeTitle('')
    if (readDraftText(BODY_PLACE) === body) writeBody('')
  }
  return (
    <>
      <label className={styles.label} htmlFor="pull-request-title">
        Create Pull Request
      </label>
      <TextField
        id="pull-request-title"
        placeholder="PR title"
        value={title}
        onChange={event => writeTitle(event.target.value)}
      />
      <TextArea
        rows={2}
        aria-label="PR description"
        placeholder="PR description (optional)"
        value={body}
        onChange={event => writeBody(event.target.value)}
      />
      <Button
        kind={title.trim() ? 'primary' : 'plain'}
        icon={<GitPullRequest size={14} />}
        disabled={isBusy || title.trim() === ''}
        onClick={create}
      >
        Create PR
      </Button>
    </>
  )
}

function PullRequests() {
  const pullRequests = usePanel(panel => panel.pullRequests)
  const problem = usePanel(panel => panel.gitHubProblem)
  // checkGitHubAuth sets the problem and empties the list together, so the reason stands where the
  // list would be.
  if (problem) return <FieldNote isProblem>{problem}</FieldNote>
  if (pullRequests.length === 0) return null
  // The state may hold more than is listed: of 8 pull requests the first 5 are shown, in the order
  // they were noted.
  return (
    <>
      <h4 className={styles.heading}>Recent Pull Requests</h4>
      <div className={styles.onGitHub} style={{ maxHeight: 160 }}>
        {pullRequests.slice(0, RECENT).map(({ number, title, state, author, url }) => (
          <Link key={number} to={url}>
            <GitPullRequest size={14} />
            <span className="truncate" title={title}>
              #{number} {title}
            </span>
            <span className={styles.chip} data-state={state}>
              {state}
            </span>
            <small>by {author.login}</small>
          </Link>
        ))}
      </div>
    </>
  )
}

function Runs() {
  const runs = usePanel(panel => panel.runs)
  const isShown = usePanel(panel => panel.showsRuns)
  const isBusy = usePanel(isPanelBusy)
  // Without runs there is neither a heading nor a button. showsRuns isn't emptied with the folder,
  // so a list that was opened stays open for the next folder.
  if (runs.length === 0) return null
  return (
    <>
      <h4 className={styles.heading}>
        <Play size={12} />
        Actions ({runs.length})
        <IconButton size="tiny" title="Refresh" disabled={isBusy} onClick={refreshWorkflows}>
          <RefreshCw size={12} />
        </IconButton>
        <Button
          kind="quiet"
          size="small"
          aria-expanded={isShown}
          onClick={() => changePanel({ showsRuns: !isShown })}
        >
          {isShown ? 'Hide' : 'Show'}
        </Button>
      </h4>
      {isShown && (
        <div className={styles.onGitHub} style={{ maxHeight: 192 }}>
          {runs.map(run => (
            <Run key={run.url} {...run} />
          ))}
        </div>
      )}
    </>
  )
}

function Run(run: WorkflowRun) {
  const { Icon, color, words } = stateOf(run)
  return (
    <Link to={run.url}>
      <Icon size={14} color={color} className={words === RUNNING ? styles.pulsing : undefined} />
      <span className="truncate" title={run.name}>
        {run.name}
      </span>
      <small>
        {run.headBranch} • <span style={{ color }}>{words}</span>
      </small>
    </Link>
  )
}

/**
 * These are the words on screen and also the test by which Run lets the icon pulse, so stateOf has
 * to return this very text for a run under way.
 */
const RUNNING = 'Running...'

function stateOf({ status, conclusion }: WorkflowRun): { Icon: LucideIcon; color: string; words: string } {
  // The status comes first, as a run under way has no outcome yet. After that the conclusion
  // decides: 'cancelled' has no case of its own, so it gets the muted circle and its own word. An
  // empty conclusion falls back to the status.
  if (status === 'in_progress' || status === 'queued') {
    return { Icon: Clock, color: 'var(--warning)', words: RUNNING }
  }
  if (conclusion === 'success') return { Icon: CircleCheck, color: 'var(--success)', words: conclusion }
  if (conclusion === 'failure') return { Icon: CircleX, color: 'var(--danger)', words: conclusion }
  return { Icon: CircleDot, color: 'var(--text-muted)', words: conclusion || status }
}

/*
 * Puts together the plugins page: the main switch, installing from a folder or GitHub, browsing,
 * and the list of installed plugins. The ways to install and the update checks all meet in
 * useInstall, whose take turns the promise of a preview into an entry in a queue. The first entry
 * is shown as a dialog, and approving or cancelling it brings up the next. A preview is known by
 * its token, which must be either approved or dropped, so those still queued are dropped when the
 * page goes away.
 */
import { Folder, SquareArrowOutUpRight } from 'lucide-react'
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type {
  PluginInstallPreview,
  PluginPreviewAnswer,
  PluginUpdateAnswer,
} from '../../../../shared/plugins/install'
import { refreshPlugins, usePlugins } from '../../model/plugins/plugins'
import { Button } from '../../ui/button'
import { Switch } from '../../ui/choices'
import { computerWord } from '../../ui/mac'
import { Entries } from '../entry'
import { BlockTitle, Lead, PageTitle } from '../rows'
import { ClearingField } from './clearing-field'
import { GithubSpecPreview } from './github-spec-preview'
import { PluginInstallDialog } from './install-dialog'
import { PluginBrowse } from './plugin-browse'
import { PluginRow } from './plugin-row'
import { installedGithubRepos } from './plugin-words'
import styles from './plugins.module.css'

interface PluginSettingsProps {
  /** Shows the same as a page of the window. Answers what the person should know then. */
  onOpenAsTab?(): string | null
}

/** Which plugins there are, and everything that becomes of them. Each change is in force at once. */
export function PluginSettings({ onOpenAsTab }: PluginSettingsProps) {
  const { enabled, plugins } = usePlugins()
  const [spec, setSpec] = useState('')
  const [tabNote, setTabNote] = useState<string | null>(null)
  // Empties the repository field after any approved preview, also one that came from a folder, the
  // browse list or an update.
  const install = useInstall(() => setSpec(''))
  // void makes the effect return undefined; React would take a returned promise for a cleanup
  // function.
  useEffect(() => void refreshPlugins(), [])
  const chooseFolder = async () => {
    const folder = await window.api.choosePluginFolder()
    // No folder means that the person chose none, so nothing is loaded and no message appears.
    if (folder) await install.take(window.api.previewPluginFolder(folder))
  }
  const readRepository = (event: FormEvent) => {
    event.preventDefault()
    // Trimmed as in GithubSpecPreview, so what is fetched is the text whose reading the person
    // saw. Blank text or a preview still loading starts nothing.
    if (spec.trim() !== '' && !install.isLoading) install.take(window.api.previewPluginGithub(spec.trim()))
  }
  return (
    <>
      <div className={styles.head}>
        <PageTitle>Plugins</PageTitle>
        {onOpenAsTab && (
          <Button
            kind="quiet"
            size="small"
            icon={<SquareArrowOutUpRight size={14} />}
            title="Open plugins in a tab beside your sessions"
            onClick={() => setTabNote(onOpenAsTab())}
          >
            Open in a tab
          </Button>
        )}
        <Switch
          aria-label="Turn on plugins"
          checked={enabled}
          onChange={isOn => window.api.setPluginsEnabled(isOn)}
        />
      </div>
      {tabNote && (
        <p className={styles.tabNote} role="status">
          {tabNote}
        </p>
      )}
      <Lead>
        Code someone wrote, run on this {computerWord} with your account's rights — like a script you run in a
        terminal. Install only what you would run yourself. Off: no plugin runs.
      </Lead>

      <BlockTitle>Install</BlockTitle>
      <form className={styles.line} onSubmit={readRepository}>
        <Button icon={<Folder size={14} />} disabled={install.isLoading} onClick={chooseFolder}>
          From a folder…
        </Button>
        <ClearingField
          className={styles.mono}
          aria-label="GitHub repository"
          placeholder="GitHub link, owner/repo or owner/repo@commit"
          value={spec}
          onChange={setSpec}
        />
        <Button type="submit" disabled={install.isLoading || spec.trim() === ''}>
          {install.isLoading ? 'Reading…' : 'From GitHub'}
        </Button>
      </form>
      <GithubSpecPreview spec={spec} />
      {install.message && (
        <p className={styles.message} role="status">
          {install.message}
        </p>
      )}
      <p className={styles.note}>
        A GitHub plugin is cloned with your own git and pinned to one commit; it never updates by itself.
        Nothing is installed or built for it — it runs the files it ships.
      </p>

      <PluginBrowse
        installed={installedGithubRepos(plugins)}
        onInstall={repo => install.take(window.api.previewPluginGithub(repo), true)}
      />

      <BlockTitle>Installed</BlockTitle>
      {plugins.length === 0 && <Lead>No plugins yet.</Lead>}
      <Entries>
        {plugins.map(plugin => (
          <PluginRow
            key={plugin.id}
            plugin={plugin}
            globalOn={enabled}
            onPreview={answer => install.take(answer, true)}
          />
        ))}
      </Entries>
      {install.dialog && <PluginInstallDialog key={install.dialog.preview.token} {...install.dialog} />}
    </>
  )
}

/** From what would be installed, which the person reads first, to what they say to it. */
function useInstall(onInstalled: () => void) {
  const [isLoading, setIsLoading] = useState(false)
  const [message, setMessage] = useState<string | null>(null)
  // One after the other: nothing takes the place of what the person is reading.
  const [previews, setPreviews] = useState<readonly PluginInstallPreview[]>([])
  // Reaches the dialog as busy, which locks its buttons and its dismissal until the approval is
  // answered.
  const [isApproving, setIsApproving] = useState(false)
  // The refusal of the preview in front; showNext clears it so that it is not shown on the next
  // one.
  const [problem, setProblem] = useState<string | null>(null)
  // Tells a take that is still waiting at unmount that nobody is left to show its preview to.
  const isGone = useRef(false)
  // The cleanup below belongs to an effect that runs once. A plain function would see the empty
  // list of the first render there; the effect event sees the latest one.
  const dropAll = useEffectEvent(() => previews.forEach(drop))
  useEffect(
    () => () => {
      isGone.current = true
      dropAll()
    },
    [],
  )
  // The front of the queue, or undefined when it is empty, in which case there is no dialog.
  const [preview] = previews
  const showNext = () => {
    setProblem(null)
    // Works on the current list, so a preview added while the dialog was open is kept.
    setPreviews(([_, ...others]) => others)
  }

  /** Whoever asks quietly says by themselves what came of it. */
  const take = async <Answer extends PluginPreviewAnswer | PluginUpdateAnswer>(
    asked: Promise<Answer>,
    quiet = false,
  ): Promise<Answer | { status: 'refused'; message: string }> => {
    setIsLoading(true)
    if (!quiet) setMessage(null)
    // Turns a rejection into a refused answer. Callers such as the browse rows rely on always
    // getting an answer and do not catch.
    const answer = await asked.catch(({ message }: Error) => ({ status: 'refused', message }) as const)
    setIsLoading(false)
    if (answer.status === 'ok') {
      const { preview } = answer
      // A preview that arrives too late is dropped here, because the cleanup has already gone
      // through the queue and would miss it.
      if (isGone.current) drop(preview)
      else setPreviews(others => [...others, preview])
    } else if (!quiet) setMessage(answer.status === 'refused' ? answer.message : 'Up to date')
    // Handed back also in the quiet case, where the browse row shows the refusal beside its own
    // button.
    return answer
  }
  const approve = async ({ token, kind, manifest }: PluginInstallPreview) => {
    setIsApproving(true)
    const answer = await window.api
      .approvePluginInstall(token)
      .catch(({ message }: Error) => ({ status: 'refused', message }) as const)
    setIsApproving(false)
    // Leaves before showNext, so the preview stays in front with the reason shown, and the person
    // can try again or cancel.
    if (answer.status === 'refused') return setProblem(answer.message)
    // An approved preview only leaves the queue; drop is for those that were not accepted.
    showNext()
    onInstalled()
    setMessage(`${kind === 'install' ? 'Installed' : 'Updated'} ${manifest.name}`)
  }
  // Built anew in each render around the preview in front. The page keys the dialog by token, so
  // the next preview gets a fresh one with its folds back at their start.
  const dialog = preview && {
    preview,
    busy: isApproving,
    error: problem,
    onApprove: () => approve(preview),
    onCancel: () => {
      // Not awaited: the next preview appears at once, and a failure to drop this one is only
      // logged.
      drop(preview)
      showNext()
    },
  }
  return { isLoading, message, take, dialog }
}

/**
 * Gives up a preview that will not be installed. It catches its own failure, so callers can let
 * the promise go, even during unmount.
 */
const drop = ({ token }: PluginInstallPreview) =>
  window.api
    .cancelPluginInstall(token)
    .catch(error => console.error('[plugins] a preview could not be dropped:', error))

/*
 * Writes a new job, or edits one that others may be changing at the same time. The form keeps just
 * the fields the person touched, in `written`, and lays them over the latest job at each render,
 * so untouched fields go on following the job. Its parts read `draft` and report through `change`,
 * which also stores the draft for another visit. Saving checks the whole draft, then sends only
 * the differences for a job that exists, or everything for one that does not. The stored draft is
 * cleared with the request and comes back if the answer is a failure.
 */
import { FolderOpen } from 'lucide-react'
import { type ReactNode, useId, useRef, useState } from 'react'
import { NEW_OWNER } from '../../../../shared/drafts'
import { nextRun, parseCron } from '../../../../shared/schedule/cron'
import type { AutocronJobView } from '../../../../shared/schedule/jobs'
import type { LoopProject } from '../../../../shared/schedule/loops'
import { MISSED_POLICIES } from '../../../../shared/schedule/missed-runs'
import { Button, IconButton } from '../../ui/button'
import { Segments } from '../../ui/choices'
import { draftAt, writeDraft } from '../../ui/drafts'
import { FieldNote, TextArea, TextField } from '../../ui/field'
import { Select } from '../../ui/layers/select'
import { computerWord, isMac } from '../../ui/mac'
import styles from './autocron.module.css'
import { changesTo, draftOf, inputOf, type JobDraft, keptFields } from './draft'
import { formatWhen, MISSED_LABELS } from './words'

/**
 * The five cron fields are minute, hour, day of month, month and weekday, so `0 9 * * 1-5` is
 * 09:00 from Monday to Friday.
 */
const PRESETS = [
  { label: 'Every day 08:00', schedule: '0 8 * * *' },
  { label: 'Weekdays 09:00', schedule: '0 9 * * 1-5' },
  { label: 'Every hour', schedule: '0 * * * *' },
  { label: 'Every 30 minutes', schedule: '*/30 * * * *' },
  { label: 'Mondays 10:00', schedule: '0 10 * * 1' },
]

/**
 * Not a cron schedule itself, so it cannot clash with a preset's value in the same list.
 */
const CUSTOM = 'custom'
const WHEN_CHOICES = [
  { value: CUSTOM, label: 'Custom' },
  ...PRESETS.map(({ label, schedule }) => ({ value: schedule, label })),
]
const MISSED_CHOICES = MISSED_POLICIES.map(value => ({ value, label: MISSED_LABELS[value] }))

interface CronFormProps {
  /** The id of the job that is written, or `NEW_OWNER`. */
  owner: string
  /** Null for a new job, and when somebody has deleted it meanwhile. Then what is written makes a new one. */
  job: AutocronJobView | null
  projects: readonly LoopProject[]
  onSaved(job: AutocronJobView, runsNow: boolean): void
  onCancel(): void
}

export function CronForm({ owner, job, projects, onSaved, onCancel }: CronFormProps) {
  // The panel looks for unfinished forms under `job`, through `draftOwners`, so the two must
  // agree.
  const place = `job:${owner}`
  // Tells a deleted job from a new one, as `job` is null for both.
  const isGone = !job && owner !== NEW_OWNER
  // Outlives the job: after a deletion the form still fills the untouched fields from here and can
  // save them as a new job.
  const [lastJob, setLastJob] = useState(job)
  // Set during render, so React renders again with the new job before it shows anything. The
  // comparison ends this after one round.
  if (job && job !== lastJob) setLastJob(job)
  /** What the person has changed. All else follows the job, which agents change, too. */
  const [written, setWritten] = useState(() => keptFields(draftAt(place)))
  // The order decides: what was written wins. With a prompt written here and the job renamed by an
  // agent, the form shows the new name and the person's prompt.
  const draft = { ...draftOf(lastJob, projects), ...written }
  const [problem, setProblem] = useState<string | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  const change = (changed: Partial<JobDraft>) => {
    // Adds to the touched fields and not to `draft`; otherwise one edit would freeze every field
    // against later changes to the job.
    const next = { ...written, ...changed }
    setWritten(next)
    writeDraft(place, next)
    setProblem(null)
  }
  const save = async (runsNow: boolean) => {
    setProblem(null)
    // Checked against `lastJob` and not `job`, so that a deleted job's input is still judged by
    // what the job was.
    const checked = inputOf(draft, lastJob, projects)
    if (!checked.ok) return setProblem(checked.message)
    setIsSaving(true)
    const { api } = window
    // An update carries only what differs: a new prompt alone sends just the prompt, and leaves a
    // schedule that somebody else has changed meanwhile.
    const saving = job
      ? api.updateCron(job.id, changesTo(job, checked.input, projects))
      : api.createCron(checked.input)
    // With the request, or else it could come back after it was saved.
    writeDraft(place, null)
    const answer = await saving
    setIsSaving(false)
    if (answer.success) return onSaved(answer.data, runsNow)
    // Puts back the draft that was cleared with the request.
    writeDraft(place, written)
    setProblem(answer.error || 'Could not save')
  }
  const cancel = () => {
    // Without this the panel could open the form again on the next visit, as it starts with the
    // last owner of a draft.
    writeDraft(place, null)
    onCancel()
  }
  const part = { draft, change }
  // A deleted job is titled as a new one, since saving creates it anew.
  const title = job ? 'Edit job' : 'New job'
  return (
    <section className={styles.main} aria-label={title}>
      <div className={styles.form}>
        <h2 className={styles.title}>{title}</h2>
        <Labelled label="Name">
          {id => (
            <TextField
              id={id}
              autoFocus
              placeholder="Morning plan"
              value={draft.name}
              onChange={({ target }) => change({ name: target.value })}
            />
          )}
        </Labelled>
        <Labelled label="What runs">
          {() => (
            <Segments
              label="What runs"
              choices={[
                { value: 'new', label: 'New session each time' },
                { value: 'attach', label: 'Type into a loop' },
              ]}
              value={draft.mode}
              onChange={mode => change({ mode })}
            />
          )}
        </Labelled>
        {draft.mode === 'new' ? <NewSession {...part} /> : <IntoLoop projects={projects} {...part} />}
        <Labelled label="Prompt">
          {id => (
            <TextArea
              id={id}
              className={styles.prompt}
              placeholder="/plan next"
              spellCheck={false}
              value={draft.prompt}
              onChange={({ target }) => change({ prompt: target.value })}
            />
          )}
        </Labelled>
        <When {...part} />
        <IfMissed {...part} />
        <div>
          {isGone && <FieldNote>The job was deleted. Saving makes a new one.</FieldNote>}
          {problem && <FieldNote isProblem>{problem}</FieldNote>}
          <div className={styles.formButtons}>
            {!job && (
              <Button kind="primary" disabled={isSaving} onClick={() => save(true)}>
                {isSaving ? 'Saving…' : 'Save & run now'}
              </Button>
            )}
            <Button kind={job ? 'primary' : 'plain'} disabled={isSaving} onClick={() => save(false)}>
              {job && isSaving ? 'Saving…' : 'Save'}
            </Button>
            <Button kind="quiet" onClick={cancel}>
              Cancel
            </Button>
          </div>
        </div>
      </div>
    </section>
  )
}

/** A field below its name. */
function Labelled({ label, children }: { label: string; children(id: string): ReactNode }) {
  // Ties the label to the field, so the child function has to put the id on its control. `What
  // runs` ignores it and gives `Segments` a label of its own.
  const id = useId()
  return (
    <div className={styles.labelled}>
      <label htmlFor={id}>{label}</label>
      {children(id)}
    </div>
  )
}

interface PartProps {
  draft: JobDraft
  change(changed: Partial<JobDraft>): void
}

/** What is written under a choice holds on to it, should somebody else choose otherwise. */
function NewSession({ draft, change: changeJob }: PartProps) {
  // Each edit here also writes the mode. After typing a folder, `written` holds the mode `new` and
  // the folder, so an agent that switches the job to a loop does not take these fields off the
  // form.
  const change = (changed: Partial<JobDraft>) => changeJob({ mode: 'new', ...changed })
  const chooseFolder = async () => {
    const cwd = await window.api.selectDirectory()
    // An empty answer leaves the folder as it was.
    if (cwd) change({ cwd })
  }
  return (
    <>
      <Labelled label="Agent">
        {id => (
          <div className={styles.pair}>
            <div style={{ width: 160 }}>
              <Select
                label="Started by"
                choices={[
                  { value: 'command', label: 'Command' },
                  { value: 'template', label: 'Template' },
                ]}
                value={draft.startsBy}
                onChange={startsBy => change({ startsBy })}
              />
            </div>
            {draft.startsBy === 'command' ? (
              <CommandField
                id={id}
                value={draft.agent}
                onChange={agent => change({ startsBy: 'command', agent })}
              />
            ) : (
              <TextField
                id={id}
                placeholder="Template name"
                value={draft.template}
                onChange={({ target }) => change({ startsBy: 'template', template: target.value })}
              />
            )}
          </div>
        )}
      </Labelled>
      <Labelled label="Folder">
        {id => (
          <div className={styles.withEnd}>
            <TextField
              id={id}
              placeholder={isMac ? '/Users/you/project' : '/home/you/project'}
              value={draft.cwd}
              onChange={({ target }) => change({ cwd: target.value })}
            />
            <span>
              <IconButton size="small" title="Choose folder" onClick={chooseFolder}>
                <FolderOpen size={14} />
              </IconButton>
            </span>
          </div>
        )}
      </Labelled>
    </>
  )
}

const AGENT_COMMANDS = ['claude', 'codex']

interface CommandFieldProps {
  id: string
  value: string
  onChange(command: string): void
}

/** Offers the usual commands until it holds one. */
function CommandField({ id, value, onChange }: CommandFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const isUsual = AGENT_COMMANDS.includes(value)
  // Matches by prefix: `c` offers both, `co` only `codex`, and `claude` followed by an argument
  // offers nothing, because neither command starts with that.
  const offered = isUsual ? [] : AGENT_COMMANDS.filter(command => command.startsWith(value))
  return (
    <div className={styles.withEnd}>
      <TextField
        ref={field}
        id={id}
        className={styles.code}
        placeholder="claude"
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
      <span>
        {offered.map(command => (
          <Button
            key={command}
            kind="quiet"
            size="small"
            className={styles.code}
            onClick={() => {
              onChange(command)
              // The pressed button is about to go, as a usual command leaves nothing to offer; the
              // focus would be lost with it.
              field.current!.focus()
            }}
          >
            {command}
          </Button>
        ))}
      </span>
    </div>
  )
}

/**
 * Choosing a loop also writes the mode, for the same reason as in `NewSession`.
 */
function IntoLoop({ draft, change, projects }: PartProps & { projects: readonly LoopProject[] }) {
  return (
    <Labelled label="Loop">
      {id =>
        projects.length === 0 ? (
          <p className={styles.muted}>No loop projects yet — promote a workspace to Loop first.</p>
        ) : (
          // The job's own project may be gone. No other one takes its place unasked.
          <Select
            id={id}
            label="Loop"
            choices={projects.map(({ id, name }) => ({ value: id, label: name }))}
            value={draft.loopProjectId}
            placeholder="Choose a loop"
            onChange={loopProjectId => change({ mode: 'attach', loopProjectId })}
          />
        )
      }
    </Labelled>
  )
}

function When({ draft: { schedule }, change }: PartProps) {
  // Parsed at each render, so the note below follows the typing: the next time if it parses, the
  // reason if it does not.
  const parsed = parseCron(schedule)
  // Compares the text exactly: `0 9 * * 1-5` shows as Weekdays 09:00, while `0 9 * * 1,2,3,4,5`
  // shows as Custom although it means the same. Choosing Custom itself changes nothing.
  const isPreset = PRESETS.some(preset => preset.schedule === schedule)
  return (
    <Labelled label="When">
      {id => (
        <>
          <div className={styles.pair}>
            <div style={{ width: 200 }}>
              <Select
                label="When"
                choices={WHEN_CHOICES}
                value={isPreset ? schedule : CUSTOM}
                onChange={chosen => chosen !== CUSTOM && change({ schedule: chosen })}
              />
            </div>
            <TextField
              id={id}
              className={styles.code}
              value={schedule}
              onChange={({ target }) => change({ schedule: target.value })}
            />
          </div>
          <FieldNote isProblem={!parsed.ok}>
            {parsed.ok ? `Next: ${formatWhen(nextRun(parsed.schedule, Date.now()))}` : parsed.message}
          </FieldNote>
        </>
      )}
    </Labelled>
  )
}

/**
 * The hours stay text, as typed, until `inputOf` turns them into minutes, 1.5 into 90. Typing them
 * also writes the policy `once`, without which their field is not shown.
 */
function IfMissed({ draft: { policy, withinHours }, change }: PartProps) {
  // The id from `Labelled` goes to the select, so the hours field needs its own.
  const hours = useId()
  return (
    <Labelled label={`If it could not run on time (${computerWord} off, asleep, app closed)`}>
      {id => (
        <div className={styles.pair}>
          <div style={{ width: 200 }}>
            <Select
              id={id}
              label="If it could not run on time"
              choices={MISSED_CHOICES}
              value={policy}
              onChange={policy => change({ policy })}
            />
          </div>
          {policy === 'once' && (
            <>
              <label htmlFor={hours} className={styles.within}>
                if within
              </label>
              <TextField
                id={hours}
                className={styles.hours}
                inputMode="decimal"
                value={withinHours}
                onChange={({ target }) => change({ policy: 'once', withinHours: target.value })}
              />
              <span className={styles.muted}>h</span>
            </>
          )}
        </div>
      )}
    </Labelled>
  )
}

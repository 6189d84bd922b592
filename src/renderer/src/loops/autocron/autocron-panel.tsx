/*
 * Shows the scheduled jobs as a list beside one of three things: the form, the chosen job's
 * detail, or an invitation to make a job. The form wins over the detail whenever `hasForm` holds.
 * The ids of the selected and the edited job both live here, so the list, the form and the detail
 * steer each other through them. A save closes the form, selects the saved job and can leave word
 * for its detail to run it on opening.
 */
import { CalendarClock, List, Plus } from 'lucide-react'
import { useState } from 'react'
import { NEW_OWNER } from '../../../../shared/drafts'
import type { AutocronJobView } from '../../../../shared/schedule/jobs'
import type { LoopProject } from '../../../../shared/schedule/loops'
import { Button } from '../../ui/button'
import { draftOwners } from '../../ui/drafts'
import { EmptyPlace } from '../../ui/places'
import { stepThroughRows } from '../../ui/rows/row'
import { useNow } from '../../ui/use-now'
import { ListBeside, type ListDrawer } from '../list/list-beside'
import { ListHead, ListItem, ListNote } from '../list/list-item'
import { useShown } from '../list/use-shown'
import { type LoopLayout, useLoopPageActive } from '../page-layout'
import styles from './autocron.module.css'
import { CronDetail } from './cron-detail'
import { CronForm } from './cron-form'
import { RunStatus } from './run-status'
import { useCrons } from './use-crons'
import { nextRunWords } from './words'

interface AutocronPanelProps {
  layout: LoopLayout
  projects: readonly LoopProject[]
  /**
   * Both ways out of the panel are passed on to `CronDetail` untouched.
   */
  onShowLoop(projectId: string): void
  onShowSessions(sessionIds: readonly string[]): void
}

/** Prompts that start at their times. */
export function AutocronPanel({ layout, projects, ...ways }: AutocronPanelProps) {
  const state = useCrons()
  // What was today is not today any more after midnight.
  useNow(useLoopPageActive())
  // Empty also while nothing has loaded, so what speaks of having no jobs checks `state` first.
  const crons = state?.crons ?? []
  const [selectedId, setSelectedId] = useState<string | null>(null)
  /** Whose form is open. Who looked something up goes on with what they were writing. */
  const [editedId, setEditedId] = useState(() => draftOwners('job').at(-1) ?? null)
  // A new job's form needs nothing loaded. An existing job's form waits for the list, since
  // `CronForm` takes a missing job for a deleted one.
  const hasForm = editedId === NEW_OWNER || (editedId !== null && state !== null)
  /** Saved to run at once. */
  const [runOnOpenId, setRunOnOpenId] = useState<string | null>(null)
  // Without a selected job the panel falls through to `NoJobs`, once loading is done.
  const { shown: selected, isGone, leave } = useShown(crons, selectedId, setSelectedId)
  const openNew = () => setEditedId(NEW_OWNER)

  const list = (drawer: ListDrawer) => (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys go from row to row
    <div className={styles.rows} onKeyDown={stepThroughRows}>
      <ListHead
        end={
          <NewButton
            onClick={() => {
              // Pressed inside the list, so the list's drawer is closed before the form opens.
              drawer.close()
              openNew()
            }}
          />
        }
      >
        Jobs
      </ListHead>
      {state && crons.length === 0 && <ListNote>No jobs yet.</ListNote>}
      {crons.map(job => (
        <JobItem
          key={job.id}
          job={job}
          isSelected={!hasForm && job === selected}
          onPress={() => {
            setSelectedId(job.id)
            // Unlike Cancel, this closes the form without clearing its draft.
            setEditedId(null)
            drawer.leave()
          }}
        />
      ))}
    </div>
  )
  return (
    <ListBeside
      layout={layout}
      label="Autocron jobs"
      icon={<List size={14} />}
      current={selected?.name ?? 'Jobs'}
      count={crons.length}
      barEnd={<NewButton onClick={openNew} />}
      list={list}
    >
      {hasForm ? (
        <CronForm
          key={editedId}
          owner={editedId}
          job={crons.find(({ id }) => id === editedId) ?? null}
          projects={projects}
          onSaved={(job, runsNow) => {
            setEditedId(null)
            setSelectedId(job.id)
            // Kept by id until that job's detail mounts and hands it back through `onRanAtOnce`;
            // without that a later mount would run the job again.
            if (runsNow) setRunOnOpenId(job.id)
          }}
          onCancel={() => setEditedId(null)}
        />
      ) : selected ? (
        <CronDetail
          key={selected.id}
          job={selected}
          runs={state!.runs.filter(({ cronId }) => cronId === selected.id)}
          loop={projects.find(({ id }) => id === selected.loopProjectId)}
          runsAtOnce={runOnOpenId === selected.id}
          onRanAtOnce={() => setRunOnOpenId(null)}
          isGone={isGone}
          onDelete={() => leave(selected.id)}
          onEdit={() => setEditedId(selected.id)}
          {...ways}
        />
      ) : (
        state && <NoJobs onNew={openNew} />
      )}
    </ListBeside>
  )
}

const NewButton = ({ onClick }: { onClick(): void }) => (
  <Button kind="quiet" size="small" icon={<Plus size={14} />} onClick={onClick}>
    New
  </Button>
)

interface JobItemProps {
  job: AutocronJobView
  isSelected: boolean
  onPress(): void
}

function JobItem({ job, isSelected, onPress }: JobItemProps) {
  const { name, enabled, apiOff, lastRun } = job
  // The words stand alone for a job that is off, and get `next` before them for one that is on. A
  // job that is on while `apiOff` holds shows them alone, too, but styled as a warning.
  const next = nextRunWords(job)
  return (
    <ListItem
      data-testid="autocron-item"
      title={name}
      mark={<CalendarClock size={14} color={enabled ? 'var(--accent)' : undefined} />}
      name={name}
      below={
        enabled && apiOff ? <span className={styles.warning}>{next}</span> : enabled ? `next ${next}` : next
      }
      belowEnd={<RunStatus run={lastRun} />}
      isActive={isSelected}
      isOff={!enabled}
      onPress={onPress}
    />
  )
}

const NoJobs = ({ onNew }: { onNew(): void }) => (
  <div className={styles.empty}>
    <CalendarClock size={32} strokeWidth={1.5} />
    <EmptyPlace
      title="Run an agent on a schedule"
      text="Open a new Claude or Codex session with a prompt, or type into a loop — every day, every hour, on weekdays."
    >
      <Button kind="primary" icon={<Plus size={14} />} onClick={onNew}>
        New job
      </Button>
    </EmptyPlace>
  </div>
)

import type { BackgroundTask } from '../../shared/conversation/background-task'
import type { BackgroundCounts } from '../../shared/conversation/snapshot'
import { finish, finishGently } from '../disk/steps'
import { ParentTranscript } from './background/parent-transcript'
import { RecentMap } from './background/recent-map'
import { subagentsOf } from './background/subagents'
import type { TaskRecords } from './background/task-records'

/** Read back from the end of a transcript that is met for the first time. */
const BACKGROUND_WINDOW = 16 * 1024 * 1024
const MAX_PARENTS = 64
const RECENT_MS = 24 * 60 * 60 * 1000
const RECENT_LIMIT = 10

/** Finds the background shells and subagents of Claude Code conversations; a later read takes only what is new. */
export class BackgroundTaskReader {
  private readonly parents = new RecentMap<ParentTranscript>(MAX_PARENTS)
  private readonly window: number

  constructor({ window = BACKGROUND_WINDOW } = {}) {
    this.window = window
  }

  /** Reads ahead while giving way to everything else, so that the next `read` has next to nothing left to do. */
  async prepare(parentPath: string): Promise<void> {
    await finishGently(this.parentOf(parentPath).advance())
  }

  /** The running tasks of a transcript, oldest first, then those that ended lately, latest first. */
  read(parentPath: string, now = Date.now()): BackgroundTask[] {
    const parent = this.parentOf(parentPath)
    finish(parent.advance())
    const since = now - RECENT_MS
    const tasks = [...shellsOf(parent.records), ...subagentsOf(parentPath, parent.records, since)]
    const running = tasks.filter(isRunning).sort((a, b) => startOf(a) - startOf(b))
    return [...running, ...latestEnded(tasks.filter(task => !isRunning(task) && endOf(task) >= since))]
  }

  forget(parentPath: string): void {
    this.parents.delete(parentPath)
  }

  private parentOf(path: string): ParentTranscript {
    const known = this.parents.get(path)
    if (known) return known
    const parent = new ParentTranscript(path, this.window)
    this.parents.set(path, parent)
    return parent
  }
}

function shellsOf({ launches, shellEnds }: TaskRecords): BackgroundTask[] {
  return [...launches].map(([id, { at, title }]) => {
    const recorded = shellEnds.get(id)
    // An older end belongs to an earlier task of the same id.
    const end = recorded && recorded.at >= at ? recorded : null
    return {
      id,
      kind: 'shell',
      title,
      agent: null,
      status: end?.status ?? 'running',
      startedAt: new Date(at).toISOString(),
      endedAt: end && new Date(end.at).toISOString(),
    }
  })
}

/**
 * Settles the tasks with what Claude Code's screen counts, which knows better what still runs. Only while the agent
 * rests (`cap`) do tasks that it no longer counts become lost, the oldest first.
 */
export function settleBackground(
  tasks: BackgroundTask[],
  counts: BackgroundCounts | null,
  cap: boolean,
): { tasks: BackgroundTask[]; moreRunning: number } {
  const { shells, agents, tasks: all } = counts ?? { shells: 0, agents: 0 }
  const lost = new Set<BackgroundTask>()
  let moreRunning = 0
  const counted: [kinds: BackgroundTask['kind'][], count: number][] =
    all === undefined
      ? [
          [['shell'], shells],
          [['agent'], agents],
        ]
      : [[['shell', 'agent'], all]]
  for (const [kinds, count] of counted) {
    const running = tasks.filter(task => kinds.includes(task.kind) && isRunning(task))
    moreRunning += Math.max(0, count - running.length)
    if (cap) for (const task of running.slice(0, Math.max(0, running.length - count))) lost.add(task)
  }
  if (lost.size === 0) return { tasks, moreRunning }
  const settled = tasks.map(task => (lost.has(task) ? { ...task, status: 'lost' as const } : task))
  const ended = settled.filter(task => !isRunning(task))
  return { tasks: [...settled.filter(isRunning), ...latestEnded(ended)], moreRunning }
}

function latestEnded(tasks: readonly BackgroundTask[]): BackgroundTask[] {
  return tasks.toSorted((a, b) => endOf(b) - endOf(a)).slice(0, RECENT_LIMIT)
}

function isRunning(task: BackgroundTask): boolean {
  return task.status === 'running'
}

function startOf({ startedAt }: BackgroundTask): number {
  return startedAt === null ? 0 : Date.parse(startedAt)
}

/** Tasks whose end nobody recorded count from their start. */
function endOf(task: BackgroundTask): number {
  return task.endedAt === null ? startOf(task) : Date.parse(task.endedAt)
}

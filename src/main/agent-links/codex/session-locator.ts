import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { heldCodexRollouts } from '../../agent-programs/codex/open-conversation'
import { type CodexRolloutMeta, readMeta } from '../../agent-programs/codex/rollout-head'
import { dayFolders } from '../../agent-programs/codex/rollouts'
import { LOCKS } from '../../agent-programs/codex/running-conversations'
import { findCodexProcess } from '../../agent-programs/foreground-agent'
import type { RunningProcess } from '../../agent-programs/processes/agent-processes'
import { readOpenFiles } from '../../agent-programs/processes/open-files'
import { isAlive } from '../../agent-programs/processes/process-table'
import { askFolders, existsSync } from '../../disk/answering'
import { realPath } from '../../disk/paths'

/** A conversation may begin this long before its agent, as the process table has it ... */
const START_SLACK_MS = 2_000
/** ... and at most this long after it. */
const START_WINDOW_MS = 30_000
/** Two starts in one folder this close cannot be told apart by time. */
const AMBIGUITY_MS = 10_000
const POLL_MS = 10_000
/** How long a watch waits for its process, and how long a start stays on record. */
const WATCH_MS = 15 * 60_000

interface CodexSessionLocatorDependencies {
  /** Some session is linked to this conversation. */
  isClaimed(id: string): boolean
  findProcess(shellPid: number): Promise<RunningCodex | null>
  heldRollouts(pid: number): Promise<string[] | null>
  isAlive(pid: number): boolean
  /** Codex says which conversations are open, as it has done since all share a server. */
  hasLocks(): boolean
  now(): number
  pollMs: number
}

/** `cwd` is its own working folder, when that can be told. */
interface RunningCodex extends RunningProcess {
  cwd?: string | null
}

/** A start outlives its watch: a second one close to it in the same folder stays ambiguous. */
interface StartRecord {
  key: string
  cwd: string
  startedAt: number
  recordedAt: number
}

/** `folder`: where that Codex runs. */
type OnFound = (conversationId: string, folder: string) => unknown

interface Watch {
  start: StartRecord
  requestedAt: number
  shellPid: number | null
  process: RunningProcess | null
  /** Kept once its folder's links are resolved. */
  placed: Promise<void>
  onFound: OnFound
  onGivenUp: () => void
}

interface WatchOptions {
  terminalId?: string
  /** With it, the Codex in front of that shell is what the conversation must fit. */
  shellPid?: number
  /** The Codex ended, or never showed up, without a conversation. */
  onGivenUp?: () => void
}

/**
 * Finds the conversation that a Codex start creates. Codex picks the id itself and tells it only in the rollout
 * file that it writes with the first message. A file belongs to a start when the started process holds it open. Older Codexes
 * may be told by folder and time, but when two starts can't be told apart so, neither gets a conversation. Of today's, the
 * screen tells (`ShownCodexConversations`): a person may have begun another conversation in the one next to it.
 */
export class CodexSessionLocator {
  private readonly dependencies: CodexSessionLocatorDependencies
  private readonly watches = new Map<string, Watch>()
  private starts: StartRecord[] = []
  /** Reported once, never again. */
  private readonly claimed = new Set<string>()
  /** Fits more than one start. */
  private readonly excluded = new Set<string>()
  private readonly heads = new Map<string, CodexRolloutMeta | null>()
  /** For each rollout file the processes whose open files were listed because of it. */
  private readonly inspected = new Map<string, Set<number>>()
  private readonly held = new Map<number, Set<string>>()
  private timer: NodeJS.Timeout | null = null
  private polling = false
  private lastKey = 0

  constructor(
    private readonly codexHome: () => string,
    dependencies: Partial<CodexSessionLocatorDependencies> = {},
  ) {
    this.dependencies = {
      isClaimed: () => false,
      findProcess: findCodex,
      heldRollouts: heldCodexRollouts,
      isAlive,
      hasLocks: () => existsSync(join(codexHome(), LOCKS)),
      now: Date.now,
      pollMs: POLL_MS,
      ...dependencies,
    }
  }

  /**
   * Looks for the conversation of a Codex that starts now, in `cwd` unless its process runs elsewhere. A terminal has one watch at
   * most; a new one replaces it. Answers what ends this watch.
   */
  watch(
    cwd: string,
    startedAt: number,
    onFound: OnFound,
    { terminalId, shellPid, onGivenUp = () => {} }: WatchOptions = {},
  ): () => void {
    const key = terminalId ?? `watch-${++this.lastKey}`
    this.pruneStarts(key)
    const now = this.dependencies.now()
    const start = { key, cwd, startedAt, recordedAt: now }
    const watch: Watch = {
      start,
      requestedAt: now,
      shellPid: shellPid ?? null,
      process: null,
      placed: realPath(cwd).then(real => {
        start.cwd = real
      }),
      onFound,
      onGivenUp,
    }
    this.starts.push(start)
    this.watches.delete(key)
    this.watches.set(key, watch)
    this.timer ??= setInterval(() => {
      this.poll().catch(error => console.error('[codex-session] rollout probe failed', error))
    }, this.dependencies.pollMs)
    return () => this.remove(watch)
  }

  /** One look at the process table and the new rollout files. */
  async poll(): Promise<void> {
    if (this.polling) return
    this.polling = true
    try {
      await askFolders()
      this.pruneStarts()
      await Promise.all([...this.watches.values()].map(watch => this.identifyProcess(watch)))
      this.endSpentWatches()
      if (this.watches.size === 0) return
      const candidates = await this.candidates()
      for (const rollout of candidates) await this.assign(rollout, candidates)
    } finally {
      this.polling = false
      // The last watch may have ended while files were still being read.
      if (this.watches.size === 0) this.forgetFiles()
    }
  }

  private isWatching(watch: Watch): boolean {
    return this.watches.get(watch.start.key) === watch
  }

  private remove(watch: Watch): void {
    if (!this.isWatching(watch)) return
    this.watches.delete(watch.start.key)
    this.pruneStarts()
    if (this.watches.size > 0) return
    clearInterval(this.timer!)
    this.timer = null
    this.forgetFiles()
  }

  private forgetFiles(): void {
    this.heads.clear()
    this.inspected.clear()
    this.held.clear()
  }

  private pruneStarts(replacedKey?: string): void {
    const expired = this.dependencies.now() - WATCH_MS
    const watched = [...this.watches.values()].map(watch => watch.start)
    this.starts = this.starts.filter(
      start =>
        start.key !== replacedKey &&
        (start.recordedAt >= expired || watched.some(other => other === start || areClose(other, start))),
    )
  }

  private async identifyProcess(watch: Watch): Promise<void> {
    await watch.placed
    if (watch.shellPid === null || watch.process || this.hasWaitedTooLong(watch)) return
    const process = await this.dependencies.findProcess(watch.shellPid).catch(() => null)
    if (!process || !this.isWatching(watch)) return
    watch.process = process
    watch.start.startedAt = process.startedAt
    if (process.cwd) watch.start.cwd = await realPath(process.cwd)
  }

  private hasWaitedTooLong(watch: Watch): boolean {
    return !watch.process && this.dependencies.now() - watch.requestedAt >= WATCH_MS
  }

  private endSpentWatches(): void {
    for (const watch of [...this.watches.values()]) {
      const isOver = watch.process
        ? !this.dependencies.isAlive(watch.process.pid)
        : this.hasWaitedTooLong(watch)
      if (!isOver) continue
      this.remove(watch)
      watch.onGivenUp()
    }
  }

  /** The conversations nobody has that fit a watch, the earliest first. */
  private async candidates(): Promise<CodexRolloutMeta[]> {
    const folders = new Set(
      [...this.watches.values()].flatMap(({ start }) => dayFolders(this.codexHome(), start.startedAt)),
    )
    const rollouts: CodexRolloutMeta[] = []
    for (const folder of folders) {
      const names = await readdir(folder).catch(() => [])
      for (const name of names) {
        const rollout = name.endsWith('.jsonl') ? await this.headOf(join(folder, name)) : null
        if (rollout && this.watchesFor(rollout).length > 0 && this.isFree(rollout)) rollouts.push(rollout)
      }
    }
    return rollouts.sort((a, b) => a.startedAt - b.startedAt)
  }

  private async headOf(file: string): Promise<CodexRolloutMeta | null> {
    const known = this.heads.get(file)
    if (known !== undefined) return known
    const head = await readMeta(file)
    if (head === 'incomplete') return null
    const rollout = head && { ...head, file: await realPath(file) }
    this.heads.set(file, rollout)
    return rollout
  }

  private isFree({ id }: CodexRolloutMeta): boolean {
    return !this.claimed.has(id) && !this.excluded.has(id) && !this.dependencies.isClaimed(id)
  }

  private watchesFor(rollout: CodexRolloutMeta): Watch[] {
    return [...this.watches.values()].filter(watch => fits(rollout, watch))
  }

  private async assign(rollout: CodexRolloutMeta, candidates: readonly CodexRolloutMeta[]): Promise<void> {
    await this.inspectProcesses(rollout)
    const watches = this.watchesFor(rollout)
    const inspected = this.inspected.get(rollout.file)
    // A process that could not be looked at may be the one that holds the file: the next poll tries again.
    if (watches.some(({ process }) => process && !inspected?.has(process.pid))) return

    const holders = watches.filter(watch => this.holds(watch, rollout))
    if (holders.length > 1) return
    const isToldByScreen = this.dependencies.hasLocks()
    const owner = holders[0] ?? (isToldByScreen ? null : this.ownerByTime(rollout, watches, candidates))
    if (!owner || !this.isFree(rollout)) return

    this.claimed.add(rollout.id)
    this.remove(owner)
    const delta = rollout.startedAt - owner.start.startedAt
    console.log(`[codex-session] matched ${rollout.id} delta=${delta}ms held=${holders.length === 1}`)
    await owner.onFound(rollout.id, owner.start.cwd)
  }

  /** Lists, once for each new file, what the processes that may have written it hold open. */
  private async inspectProcesses(rollout: CodexRolloutMeta): Promise<void> {
    await Promise.all(
      this.watchesFor(rollout).map(async ({ process }) => {
        if (!process || this.inspected.get(rollout.file)?.has(process.pid)) return
        const files = await this.dependencies.heldRollouts(process.pid).catch(() => null)
        if (!files) return
        const inspected = this.inspected.get(rollout.file) ?? new Set()
        this.inspected.set(rollout.file, inspected.add(process.pid))
        this.held.set(process.pid, new Set(await Promise.all(files.map(realPath))))
      }),
    )
  }

  private holds({ process }: Watch, rollout: CodexRolloutMeta): boolean {
    return process !== null && (this.held.get(process.pid)?.has(rollout.file) ?? false)
  }

  /** Which start a file belongs to that no process holds open. */
  private ownerByTime(
    rollout: CodexRolloutMeta,
    watches: readonly Watch[],
    candidates: readonly CodexRolloutMeta[],
  ): Watch | null {
    const started = watches.filter(({ start }) => start.startedAt <= rollout.startedAt)
    const owner =
      started.length > 0
        ? started.reduce((latest, watch) => (watch.start.startedAt > latest.start.startedAt ? watch : latest))
        : watches.length === 1
          ? watches[0]!
          : null
    if (!owner) return null
    const hasAnother = candidates.some(
      other => other.id !== rollout.id && fits(other, owner) && this.holds(owner, other),
    )
    if (hasAnother) return null
    if (this.starts.some(start => start.key !== owner.start.key && areClose(start, owner.start))) {
      this.excluded.add(rollout.id)
      return null
    }
    return owner
  }
}

async function findCodex(shellPid: number): Promise<RunningCodex | null> {
  const process = await findCodexProcess(shellPid)
  return process && { ...process, cwd: (await readOpenFiles(process.pid)).cwd }
}

function fits(rollout: CodexRolloutMeta, { start, shellPid, process }: Watch): boolean {
  if (shellPid !== null && !process) return false
  return rollout.cwd === start.cwd && beganTogether(rollout.startedAt, start.startedAt)
}

/** Whether a conversation can be the one that an agent began when it was started. */
export function beganTogether(conversation: number, agent: number): boolean {
  const delta = conversation - agent
  return delta >= -START_SLACK_MS && delta <= START_WINDOW_MS
}

function areClose(a: StartRecord, b: StartRecord): boolean {
  return a.cwd === b.cwd && Math.abs(a.startedAt - b.startedAt) <= AMBIGUITY_MS
}

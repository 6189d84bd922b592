import { EventEmitter } from 'node:events'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { refuseIfTakenOver, takenOver } from '../../../platform/one-computer'
import { timeInName } from '../../../platform/safe-file'
import type { TerminalMirror } from '../mirror/terminal-mirror'
import type { TerminalManager } from '../terminal-manager'

const SAVE_INTERVAL_MS = 30_000

const FILE_SUFFIX = '.ans'
/** Also of one that was being written when Orvane was killed. */
const HISTORY_FILE = /^(.+)\.ans(?:\.tmp)?$/
/** Other ids never become part of a path. */
const SAFE_ID = /^[A-Za-z0-9_-]{1,128}$/

interface SavedHistory {
  /** Text that draws the lines anew. */
  data: string
  /** Milliseconds since the epoch. */
  savedAt: number
}

interface ScrollbackEvents {
  /** How a run ended that had something to save: null when all went well. */
  saved: [error: Error | null]
}

/** Keeps the history of the sessions' terminals on disk, one file each, for the next run of the application. */
export class ScrollbackStore extends EventEmitter<ScrollbackEvents> {
  /** Terminals whose history changed since it was saved, in the order in which they changed first. */
  private dirty = new Set<string>()
  /** What the run in progress has yet to save. */
  private taken = new Set<string>()
  private saving: Promise<void> | null = null
  private timer: NodeJS.Timeout | null = null
  /** Terminals with the history of an earlier run in which nobody has entered anything since. */
  private readonly untouched = new Set<string>()

  constructor(
    private readonly folder: string,
    terminals: Pick<TerminalManager, 'events'>,
    private readonly mirror: Pick<TerminalMirror, 'snapshot'>,
    /** The sessions whose history is worth keeping. */
    private readonly keptIds: () => ReadonlySet<string>,
    private readonly isRemote: (id: string) => boolean,
    private readonly interval = SAVE_INTERVAL_MS,
  ) {
    super()
    terminals.events.on('output', id => {
      // What a new shell prints by itself it prints at each start, and all of that would pile up.
      if (!this.untouched.has(id)) this.markDirty(id)
    })
    terminals.events.on('typed', (id, data, isResume) => {
      if (!isResume && /[\r\n]/.test(data)) this.untouched.delete(id)
    })
  }

  start(): void {
    this.timer ??= setInterval(() => this.saveDirty(), this.interval).unref()
  }

  stop(): void {
    if (this.timer) clearInterval(this.timer)
    this.timer = null
  }

  /** For a change that printed nothing. */
  markDirty(id: string): void {
    this.dirty.add(id)
  }

  /** Saves what changed. Whoever asks during a run waits for that run. */
  saveDirty(): Promise<void> {
    this.saving ??= this.save().finally(() => {
      this.saving = null
    })
    return this.saving
  }

  load(id: string): SavedHistory | null {
    const file = this.fileOf(id)
    if (!file || !statSync(file, { throwIfNoEntry: false })?.isFile()) return null
    try {
      return { data: readFileSync(file, 'utf8'), savedAt: statSync(file).mtimeMs }
    } catch (error) {
      console.warn(`[ScrollbackStore] could not read ${id}:`, error)
      return null
    }
  }

  /** The terminal shows what is on disk, which is all that counts until somebody uses it. */
  noteRestored(id: string): void {
    // On another machine it goes on by itself.
    if (!this.isRemote(id)) this.untouched.add(id)
  }

  /** The session is gone. */
  forget(id: string): void {
    this.dirty.delete(id)
    this.taken.delete(id)
    this.untouched.delete(id)
    const file = this.fileOf(id)
    if (file && !takenOver()) for (const name of [file, `${file}.tmp`]) removeFile(name)
  }

  /** Deletes the files of sessions that are gone. */
  prune(): void {
    for (const name of this.namesOfUnkept()) removeFile(join(this.folder, name))
  }

  /**
   * In place of `prune` where sessions may be missing by a fault: moves their files to a folder that no start
   * cleans. Answers that folder, or null when there was nothing to move.
   */
  setAside(): string | null {
    const names = this.namesOfUnkept()
    if (names.length === 0) return null
    const folder = `${this.folder}.set-aside-${timeInName(new Date())}`
    mkdirSync(folder, { mode: 0o700 })
    for (const name of names) renameSync(join(this.folder, name), join(folder, name))
    return folder
  }

  private namesOfUnkept(): string[] {
    if (!existsSync(this.folder)) return []
    const kept = this.keptIds()
    return readdirSync(this.folder).filter(name => {
      const [, id] = HISTORY_FILE.exec(name) ?? []
      return id !== undefined && !kept.has(id)
    })
  }

  private async save(): Promise<void> {
    if (this.dirty.size === 0) return
    try {
      refuseIfTakenOver()
      mkdirSync(this.folder, { recursive: true, mode: 0o700 })
    } catch (error) {
      this.emit('saved', error as Error)
      return
    }
    const kept = this.keptIds()
    this.taken = this.dirty
    this.dirty = new Set()
    let failure: Error | null = null
    for (const id of this.taken) {
      const file = this.fileOf(id)
      if (!file || !kept.has(id)) continue
      try {
        const snapshot = await this.mirror.snapshot(id, { forDisk: true })
        // Its session may have been deleted meanwhile.
        if (!snapshot || !this.taken.has(id)) continue
        writeFileSync(`${file}.tmp`, snapshot.data, { mode: 0o600 })
        renameSync(`${file}.tmp`, file)
      } catch (error) {
        failure = error as Error
        // On a full disk, half a file is in the way.
        removeFile(`${file}.tmp`)
        this.markDirty(id)
      }
      // Lets output and typing through between two terminals.
      await setImmediate()
    }
    this.emit('saved', failure)
  }

  private fileOf(id: string): string | null {
    return SAFE_ID.test(id) ? join(this.folder, id + FILE_SUFFIX) : null
  }
}

function removeFile(file: string): void {
  try {
    rmSync(file, { force: true })
  } catch {
    // It is tried again later.
  }
}

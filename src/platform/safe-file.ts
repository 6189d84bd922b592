import {
  chmodSync,
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { link, open, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { refuseIfTakenOver } from './one-computer'

/** A disk that is asked for more all the time holds up everybody who writes. */
const FLUSH_DELAY_MS = 10_000

/**
 * An owner-only file that is written whole, and that neither a killed process nor a power failure can damage.
 *
 * Waiting for the disk to have a file may take longer than a terminal can stand still. So that happens aside, and the
 * last file that the disk has is kept under a second name until then.
 */
export class SafeFile {
  private readonly flushedPath: string
  private writings = 0
  private isFlushing = false
  private flushTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly path: string,
    /** Hears when the disk refused what was written before. */
    private readonly onFlushFailed: (error: Error) => void = () => {},
  ) {
    this.flushedPath = `${path}.flushed`
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    removeUnfinished(path)
  }

  /** Null when there is none. A named pipe or a device in its place would never end. */
  read(): string | null {
    const status = statSync(this.path, { throwIfNoEntry: false })
    if (!status?.isFile() && !status?.isDirectory()) return null
    const text = this.readPrivate()
    if (existsSync(this.flushedPath)) void this.flush()
    return text
  }

  write(text: string): void {
    refuseIfTakenOver()
    const temporary = `${this.path}.${process.pid}.tmp`
    try {
      writeFileSync(temporary, text, { mode: 0o600 })
      this.keepFlushed()
      renameSync(temporary, this.path)
    } catch (error) {
      rmSync(temporary, { force: true })
      throw error
    }
    this.writings++
    void this.flush()
  }

  /**
   * As `write`, for what changes all the time and may be long: neither the writing nor the disk keeps anybody waiting. One
   * call must have ended before the next.
   */
  async writeAside(text: string): Promise<void> {
    refuseIfTakenOver()
    const temporary = `${this.path}.${process.pid}.tmp`
    try {
      await writeFile(temporary, text, { mode: 0o600 })
      await link(this.path, this.flushedPath).catch(mayLackSecondName)
      await rename(temporary, this.path)
    } catch (error) {
      await rm(temporary, { force: true })
      throw error
    }
    this.writings++
    this.flushTimer ??= setTimeout(() => {
      this.flushTimer = undefined
      void this.flush()
    }, FLUSH_DELAY_MS).unref()
  }

  /** Keeps a copy of the file as it is. Answers where; the same state always goes to the same place. */
  copyAside(): string {
    const aside = this.asidePath()
    copyFileSync(this.path, aside)
    return aside
  }

  /** Puts a damaged file out of the way, and the last one that the disk had in its place. Answers where it is. */
  moveAside(): string {
    const aside = this.asidePath()
    renameSync(this.path, aside)
    if (existsSync(this.flushedPath)) {
      // Both names may still stand for one file.
      const isAnother = statSync(this.flushedPath).ino !== statSync(aside).ino
      if (isAnother) renameSync(this.flushedPath, this.path)
      else rmSync(this.flushedPath)
    }
    return aside
  }

  /** Whether a damaged file, or a copy of one, still lies beside this one. */
  hasDamaged(): boolean {
    const start = basename(this.asideStart)
    return readdirSync(dirname(this.path)).some(name => name.startsWith(start))
  }

  private get asideStart(): string {
    return `${this.path}.damaged-`
  }

  private asidePath(): string {
    return `${this.asideStart}${timeInName(statSync(this.path).mtime)}`
  }

  private readPrivate(): string {
    try {
      chmodSync(this.path, 0o600)
    } catch (error) {
      // What we may not change may be readable all the same. The next writing puts a file of ours in its place.
      if (!['EPERM', 'EROFS'].includes((error as NodeJS.ErrnoException).code!)) throw error
    }
    return readFileSync(this.path, 'utf8')
  }

  private keepFlushed(): void {
    try {
      linkSync(this.path, this.flushedPath)
    } catch (error) {
      mayLackSecondName(error)
    }
  }

  private async flush(): Promise<void> {
    if (this.isFlushing) return
    this.isFlushing = true
    try {
      let flushed: number
      do {
        flushed = this.writings
        const file = await open(this.path)
        await file.sync().finally(() => file.close())
      } while (flushed !== this.writings)
      rmSync(this.flushedPath, { force: true })
    } catch (error) {
      this.onFlushFailed(error as Error)
    } finally {
      this.isFlushing = false
    }
  }
}

/** There is no file yet, or an earlier one is still kept, or this disk knows no second names. */
function mayLackSecondName(error: unknown): void {
  const { code } = error as NodeJS.ErrnoException
  if (!['ENOENT', 'EEXIST', 'EPERM', 'ENOTSUP'].includes(code!)) throw error
}

/** A process that was killed while it wrote left its half behind. */
function removeUnfinished(path: string): void {
  const folder = dirname(path)
  const start = `${basename(path)}.`
  for (const name of readdirSync(folder)) {
    if (name.startsWith(start) && /^\d+\.tmp$/.test(name.slice(start.length))) rmSync(join(folder, name))
  }
}

/** The time as part of a file's name. */
export function timeInName(time: Date): string {
  return time.toISOString().replace(/[:.]/g, '-')
}

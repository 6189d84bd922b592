import { randomUUID } from 'node:crypto'
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { hostname, uptime } from 'node:os'
import { join } from 'node:path'
import { CannotStart } from './cannot-start'

const RENEWED_EVERY_MS = 15_000
const LEFT_BEHIND_MS = 60_000
/** For so long after a renewal, nobody else can have taken the folder. */
const SURE_FOR_SECONDS = 30

interface Holder {
  computer: string
  id: string
}

/** Why nothing more may be stored here. */
export class TakenOver extends Error {}

const fileIn = (folder: string) => join(folder, 'computer.json')

/** Fails while Orvane runs on another computer with the same folder. */
export function refuseBesideAnother(folder: string): void {
  const holder = parse(read(fileIn(folder)))
  if (!holder || holder.computer === hostname() || ageOf(folder) > LEFT_BEHIND_MS) return
  throw new CannotStart(
    `Orvane runs on ${holder.computer}, with the same home folder. Quit it there first; if it has just ended, try again in a minute.`,
  )
}

/** By the clock of the disk, which may be another computer's. */
function ageOf(folder: string): number {
  const probe = join(folder, `${randomUUID()}.tmp`)
  writeFileSync(probe, '')
  const now = statSync(probe).mtimeMs
  rmSync(probe)
  return Math.abs(now - statSync(fileIn(folder)).mtimeMs)
}

/**
 * Keeps a user-data folder to one computer. On a network disk others see it, too, and a socket there answers only its own
 * computer. So a file names the one on which Orvane runs, and is renewed as long as it does.
 */
class FolderHold {
  private readonly own: Holder = { computer: hostname(), id: randomUUID() }
  private sureAt = uptime()
  private takenOver: TakenOver | null = null
  private isFailing = false
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly path: string) {
    rmSync(path, { force: true })
    void this.renew()
  }

  /** Who slept for a while may be taken for ended by others. */
  look(): TakenOver | null {
    if (uptime() - this.sureAt > SURE_FOR_SECONDS) this.judge(parse(read(this.path)))
    return this.takenOver
  }

  /** Answers whether it was still ours. */
  release(): boolean {
    clearTimeout(this.timer)
    if (this.look()) return false
    rmSync(this.path, { force: true })
    return true
  }

  private judge(holder: Holder | null): void {
    if (!holder || holder.id === this.own.id) return
    this.takenOver ??= new TakenOver(`Orvane runs on ${holder.computer} now, with the same home folder.`)
  }

  private async renew(): Promise<void> {
    try {
      const text = await readFile(this.path, 'utf8').catch(() => '')
      this.judge(parse(text))
      if (this.takenOver) return
      // Others never find it empty in between.
      await writeFile(this.path, JSON.stringify(this.own), { flag: text ? 'r+' : 'wx', mode: 0o600 })
      this.sureAt = uptime()
      this.isFailing = false
    } catch (error) {
      if (!this.isFailing) console.error('[application] Other computers don’t learn that Orvane runs:', error)
      this.isFailing = true
    }
    this.timer = setTimeout(() => this.renew(), RENEWED_EVERY_MS).unref()
  }
}

/** Set once for the whole process, since all that writes into the folder has to ask. */
let hold: FolderHold | undefined

export function holdFolder(folder: string): FolderHold {
  hold = new FolderHold(fileIn(folder))
  return hold
}

/** Null as long as the folder is ours to write in. */
export function takenOver(): TakenOver | null {
  return hold?.look() ?? null
}

/** What lies there now is not ours to change. */
export function refuseIfTakenOver(): void {
  const error = takenOver()
  if (error) throw error
}

function read(path: string): string {
  try {
    return statSync(path).isFile() ? readFileSync(path, 'utf8') : ''
  } catch {
    return ''
  }
}

function parse(text: string): Holder | null {
  try {
    const { computer, id } = JSON.parse(text)
    return typeof computer === 'string' && typeof id === 'string' ? { computer, id } : null
  } catch {
    return null
  }
}

import { randomUUID } from 'node:crypto'
import { appendFileSync, chmodSync, existsSync, mkdirSync, rmSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  DictationCancelReason,
  DictationContext,
  DictationEvent,
  DictationOutcome,
} from '../../shared/dictation'
import { maskSecretLines } from '../../shared/mask-secrets'
import type { DictationRecorder } from './dictation-service'

/** How long it may take until the person has sent the words. */
const DEFAULT_OUTCOME_WAIT_MS = 30 * 60_000
const DICTATION_LOG_TEXT_DAYS = 30
const DICTATION_LOG_AUDIO_DAYS = 7
const DAY_MS = 86_400_000

const AUDIO_DIR = 'audio'
const LOG_FILE = /^\d{4}-\d{2}-\d{2}\.jsonl$/
const DIR_MODE = 0o700
const FILE_MODE = 0o600

interface LogOptions {
  folder: string
  /** Read at every start and every write. */
  settings(): { enabled: boolean; audio: boolean }
  homeFolder: string
}

interface Entry {
  owner: number
  /** Names its sound file, too. */
  id: string
  startedAt: Date
  endedAt?: Date
  agent: DictationContext['agent'] | null
  locale: string
  hasListened: boolean
  partialCount: number
  lastPartial: string
  finalText?: string
  error?: string
  audioPath: string | null
  reported?: DictationOutcome
  /** Runs until it is told what became of the words. */
  timer?: NodeJS.Timeout
}

type Outcome = 'sent' | 'edited-away' | 'discarded' | 'cancelled' | 'empty' | 'failed'

/**
 * What dictation heard beside what the person sent then, on this computer only, so that dictation can be improved. The
 * person turns it on.
 */
export class DictationLog implements DictationRecorder {
  private readonly entries = new Map<number, Entry>()

  constructor(private readonly options: LogOptions) {}

  get folder(): string {
    return this.options.folder
  }

  private get audioFolder(): string {
    return join(this.folder, AUDIO_DIR)
  }

  begin(runId: number, owner: number, context: DictationContext): { audioPath: string | null } {
    const { enabled, audio } = this.options.settings()
    if (!enabled) return { audioPath: null }
    const id = randomUUID()
    const audioPath = audio && this.makeAudioFolder() ? join(this.audioFolder, `${id}.wav`) : null
    this.entries.set(runId, {
      owner,
      id,
      startedAt: new Date(),
      agent: context.agent ?? null,
      locale: '',
      hasListened: false,
      partialCount: 0,
      lastPartial: '',
      audioPath,
    })
    return { audioPath }
  }

  private makeAudioFolder(): boolean {
    try {
      makeOwnFolder(this.folder)
      makeOwnFolder(this.audioFolder)
      return true
    } catch (error) {
      console.error('[dictation-log] audio folder failed:', error)
      return false
    }
  }

  heard(runId: number, event: DictationEvent, locale?: string): void {
    const entry = this.entries.get(runId)
    if (!entry) return
    if (event.type === 'listening') {
      entry.hasListened = true
      if (locale) entry.locale = locale
    } else if (event.type === 'partial') {
      entry.partialCount++
      entry.lastPartial = event.text
    } else if (event.type === 'final') entry.finalText = event.text
    else if (event.type === 'error') entry.error = event.code
  }

  ended(runId: number, cancelReason?: DictationCancelReason): void {
    const entry = this.entries.get(runId)
    if (!entry || entry.endedAt) return
    entry.endedAt = new Date()
    if (!entry.hasListened) this.drop(runId, entry)
    else if (cancelReason) this.write(runId, entry, cancelReason)
    else if (entry.finalText === undefined) this.write(runId, entry, entry.error ? 'failed' : 'discarded')
    else if (entry.finalText.trim() === '') this.write(runId, entry, 'empty')
    else if (entry.reported) this.write(runId, entry, entry.reported.type)
    else {
      entry.timer = setTimeout(() => this.write(runId, entry, 'discarded'), DEFAULT_OUTCOME_WAIT_MS)
      entry.timer.unref()
    }
  }

  report(runId: number, owner: number, outcome: DictationOutcome): void {
    const entry = this.entries.get(runId)
    if (entry?.owner !== owner) return
    entry.reported = outcome
    if (entry.endedAt) this.write(runId, entry, outcome.type)
  }

  /** Nobody tells any more what became of its words. */
  ownerGone(owner: number): void {
    for (const [runId, entry] of this.entries) {
      if (entry.owner === owner && entry.endedAt) this.write(runId, entry, 'discarded')
    }
  }

  /** The application ends. */
  flush(): void {
    for (const [runId, entry] of this.entries) {
      entry.endedAt ??= new Date()
      if (entry.hasListened) this.write(runId, entry, 'discarded')
      else this.drop(runId, entry)
    }
  }

  private drop(runId: number, { timer, audioPath }: Entry): void {
    clearTimeout(timer)
    this.entries.delete(runId)
    if (audioPath) rmSync(audioPath, { force: true })
  }

  private write(runId: number, entry: Entry, outcome: Outcome): void {
    clearTimeout(entry.timer)
    this.entries.delete(runId)
    const { enabled, audio } = this.options.settings()
    try {
      const audioFile = this.keepSound(entry, enabled && audio)
      if (!enabled) return
      makeOwnFolder(this.folder)
      const file = join(this.folder, `${dictationLogDay(entry.startedAt)}.jsonl`)
      appendFileSync(file, `${JSON.stringify(this.line(entry, outcome, audioFile))}\n`, { mode: FILE_MODE })
      chmodSync(file, FILE_MODE)
    } catch (error) {
      console.error('[dictation-log] write failed:', error)
    }
  }

  /** Its path in the log folder; null when there is no sound any more. */
  private keepSound({ id, audioPath }: Entry, isWanted: boolean): string | null {
    if (!audioPath || !existsSync(audioPath)) return null
    if (!isWanted) {
      rmSync(audioPath)
      return null
    }
    chmodSync(audioPath, FILE_MODE)
    return join(AUDIO_DIR, `${id}.wav`)
  }

  private line(entry: Entry, outcome: Outcome, audioFile: string | null) {
    const { id, startedAt, endedAt, locale, agent, partialCount, finalText, lastPartial, error } = entry
    const sentText = entry.reported?.type === 'sent' && outcome === 'sent' ? entry.reported.text : null
    return {
      v: 1,
      id,
      startedAt: startedAt.toISOString(),
      durationMs: Math.max(0, endedAt!.getTime() - startedAt.getTime()),
      locale,
      agent,
      partialCount,
      finalText: this.mask(finalText ?? lastPartial),
      sentText: sentText === null ? null : this.mask(sentText),
      outcome,
      ...(outcome === 'failed' && error && { error }),
      audioFile,
    }
  }

  private mask(text: string): string {
    const options = { homeDir: this.options.homeFolder, joinLines: false }
    return maskSecretLines(text.split('\n'), options).lines.join('\n')
  }

  /** Removes what is old, whether the log is on or not. Answers how many files went. */
  async prune(): Promise<{ text: number; audio: number }> {
    const now = new Date()
    const oldest = dictationLogDay(
      new Date(now.getFullYear(), now.getMonth(), now.getDate() - DICTATION_LOG_TEXT_DAYS),
    )
    const days = (await filesIn(this.folder)).filter(
      name => LOG_FILE.test(name) && name.slice(0, 10) < oldest,
    )
    for (const name of days) await rm(join(this.folder, name), { force: true })

    let audio = 0
    for (const name of await filesIn(this.audioFolder)) {
      const path = join(this.audioFolder, name)
      const isOpen = [...this.entries.values()].some(entry => entry.audioPath === path)
      if (!name.endsWith('.wav') || isOpen) continue
      const changed = await stat(path).catch(() => null)
      if (!changed || now.getTime() - changed.mtimeMs <= DICTATION_LOG_AUDIO_DAYS * DAY_MS) continue
      await rm(path, { force: true })
      audio++
    }
    return { text: days.length, audio }
  }

  async deleteAll(): Promise<void> {
    for (const { timer } of this.entries.values()) clearTimeout(timer)
    this.entries.clear()
    await rm(this.folder, { recursive: true, force: true })
  }

  /** Prunes now and once a day. */
  start(): void {
    const prune = () => this.prune().catch(error => console.error('[dictation-log] prune failed:', error))
    void prune()
    setInterval(prune, DAY_MS).unref()
  }
}

/** The name of a day's file: the date as the person has it. */
export function dictationLogDay(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

function makeOwnFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: DIR_MODE })
  chmodSync(path, DIR_MODE)
}

async function filesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}

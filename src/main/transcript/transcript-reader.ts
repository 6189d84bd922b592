import type { AgentKind } from '../../shared/agents'
import { UUID_LIKE } from '../../shared/conversation-ids'
import { stripTerminalControls } from '../../shared/text/terminal-controls'
import { allRollouts } from '../agent-programs/codex/rollouts'
import { existsSync } from '../disk/answering'
import { finish, finishGently, type Steps } from '../disk/steps'
import { CodexHistory } from './codex/history'
import { TranscriptReplacedError, type TranscriptSegment } from './file-cursor'
import { findRecord } from './find-record'
import { FORMATS, type TranscriptAgent } from './formats'
import { OpencodeReading } from './opencode/reading'
import { hasSession, image, toolOutput } from './opencode/store'
import { claudePicture, type RecordPart } from './record-parts'
import { TranscriptReading, type TranscriptReadResult } from './transcript-reading'

/** How often a Codex thread's files are looked for again. */
const RELOCATE_MS = 10_000
const MAX_TOOL_OUTPUT_CHARS = 2_000_000
/** Scheduled prompts begin a conversation with each run. */
const CLAUDE_FILES_MAX = 2000

export interface TranscriptReaderDeps {
  /** Where an agent keeps its files, asked anew every time; null when it keeps none. */
  data(agent: AgentKind): string | null
  /** A local copy that stands for a Claude Code conversation, whether or not it exists yet. */
  pinnedFile?(id: string): string | null | undefined
  relocateMs?: number
  firstReadBytes?: number
  findChunkBytes?: number
}

interface Preparation {
  agent: AgentKind
  id: string
  work: Steps<unknown>
  done: Promise<unknown>
}

/**
 * Reads the agents' conversations from their own files, for one terminal session at a time: each call reads only
 * what was added since the one before. Nothing is ever written.
 */
export class TranscriptReader {
  private readonly readings = new Map<string, TranscriptReading | OpencodeReading>()
  private readonly preparations = new Map<string, Preparation>()
  /** Claude Code conversations that were found by looking through every project. */
  private readonly claudeFiles = new Map<string, string[]>()
  private readonly codexHistory = new CodexHistory()

  constructor(private readonly deps: TranscriptReaderDeps) {}

  /** A conversation's files in reading order; none when it isn't on disk. */
  locate(agent: AgentKind, id: string, cwd?: string): string[] {
    const data = this.deps.data(agent)
    if (data === null) return []
    if (agent === 'opencode') return hasSession(data, id) ? [data] : []
    if (!UUID_LIKE.test(id)) return []
    return agent === 'claude' ? this.locateClaude(data, id, cwd) : FORMATS[agent].files(data, id, cwd)
  }

  private locateClaude(data: string, id: string, cwd: string | undefined): string[] {
    const pinned = this.deps.pinnedFile?.(id)
    if (pinned) return existsSync(pinned) ? [pinned] : []
    const known = this.claudeFiles.get(id)
    if (known?.every(path => existsSync(path))) return known
    const files = FORMATS.claude.files(data, id, cwd)
    if (this.claudeFiles.size >= CLAUDE_FILES_MAX) this.claudeFiles.clear()
    if (files.length > 0) this.claudeFiles.set(id, files)
    return files
  }

  /**
   * What a session's conversation holds now; null when it isn't found. While nothing changes it answers the same
   * list of turns. The first read of a long conversation takes a while: `prepare` it where that hurts.
   */
  read(key: string, agent: AgentKind, id: string, cwd?: string): TranscriptReadResult | null {
    const preparation = this.preparations.get(key)
    if (preparation?.agent === agent && preparation.id === id) finish(preparation.work)
    else this.dropPreparation(key)
    return finish(this.update(key, agent, id, cwd))?.answer() ?? null
  }

  /** Reads ahead while giving way to everything else, so that the next `read` has next to nothing left to do. */
  async prepare(key: string, agent: AgentKind, id: string, cwd?: string): Promise<void> {
    let preparation = this.preparations.get(key)
    if (preparation?.agent !== agent || preparation.id !== id) {
      this.dropPreparation(key)
      const work = this.update(key, agent, id, cwd)
      preparation = { agent, id, work, done: finishGently(work) }
      this.preparations.set(key, preparation)
    }
    try {
      await preparation.done
    } finally {
      if (this.preparations.get(key) === preparation) this.preparations.delete(key)
    }
  }

  /** Lets a session's reading go. */
  forget(key: string): void {
    this.dropPreparation(key)
    this.readings.delete(key)
  }

  /** A picture that a turn refers to, as a data URL. The session's conversation must have been read. */
  async image(key: string, ref: string): Promise<string | null> {
    const reading = this.readings.get(key)
    if (reading?.agent === 'opencode') {
      const picture = image(this.deps.data('opencode'), reading.id, ref)
      return picture && `data:${picture.mediaType};base64,${picture.data}`
    }
    return reading?.agent === 'claude' ? this.find(reading, claudePicture(ref)) : null
  }

  /** The whole output of a tool call of which a turn holds only the start. */
  async toolOutput(key: string, ref: string): Promise<string | null> {
    const reading = this.readings.get(key)
    if (!reading) return null
    const printed =
      reading.agent === 'opencode'
        ? toolOutput(this.deps.data('opencode'), reading.id, ref)
        : await this.find(reading, FORMATS[reading.agent].outputPart(ref))
    if (printed === null) return null
    const output = stripTerminalControls(printed)
    if (output.length <= MAX_TOOL_OUTPUT_CHARS) return output
    return `${output.slice(0, MAX_TOOL_OUTPUT_CHARS)}\n… (${output.length.toLocaleString()} characters in all)`
  }

  private async find(reading: TranscriptReading, part: RecordPart | null): Promise<string | null> {
    return part && findRecord(reading.files, part.needle, part.pick, this.deps.findChunkBytes)
  }

  /** Brings a session's reading up to date; null when its conversation isn't found. */
  private *update(
    key: string,
    agent: AgentKind,
    id: string,
    cwd: string | undefined,
  ): Steps<TranscriptReading | OpencodeReading | null> {
    if (agent === 'opencode') return yield* this.updateFromStore(key, id)
    const known = this.readings.get(key)
    const reading =
      known?.agent === agent && known.id === id
        ? yield* this.relocated(key, known, cwd)
        : yield* this.start(key, agent, id, cwd)
    if (!reading) return null
    try {
      yield* reading.advance()
      return reading
    } catch (error) {
      if (!(error instanceof TranscriptReplacedError)) throw error
    }
    const restarted = yield* this.start(key, agent, id, cwd)
    if (restarted) yield* restarted.advance()
    return restarted
  }

  private *updateFromStore(key: string, id: string): Steps<OpencodeReading | null> {
    const known = this.readings.get(key)
    const reading = known?.agent === 'opencode' && known.id === id ? known : new OpencodeReading(id)
    this.readings.set(key, reading)
    return (yield* reading.advance(this.deps.data('opencode'))) ? reading : null
  }

  private *start(
    key: string,
    agent: TranscriptAgent,
    id: string,
    cwd: string | undefined,
  ): Steps<TranscriptReading | null> {
    const segments = yield* this.segments(agent, id, cwd)
    if (segments.length === 0) {
      this.readings.delete(key)
      return null
    }
    const reading = new TranscriptReading(agent, id, segments, this.deps.firstReadBytes)
    this.readings.set(key, reading)
    return reading
  }

  /** The reading itself, or a new one when a Codex thread was cut back or goes on from elsewhere. */
  private *relocated(
    key: string,
    reading: TranscriptReading,
    cwd: string | undefined,
  ): Steps<TranscriptReading> {
    const { agent, id, locatedAt } = reading
    if (agent !== 'codex' || Date.now() - locatedAt < (this.deps.relocateMs ?? RELOCATE_MS)) return reading
    const segments = yield* this.segments(agent, id, cwd)
    reading.locatedAt = Date.now()
    if (segments.length === 0 || reading.extend(segments)) return reading
    const restarted = new TranscriptReading(agent, id, segments, this.deps.firstReadBytes)
    this.readings.set(key, restarted)
    return restarted
  }

  private *segments(agent: TranscriptAgent, id: string, cwd: string | undefined): Steps<TranscriptSegment[]> {
    const data = this.deps.data(agent)
    if (agent === 'codex' && data !== null && UUID_LIKE.test(id)) {
      return yield* this.codexHistory.segments(yield* allRollouts(data), id)
    }
    return this.locate(agent, id, cwd).map(path => ({ path }))
  }

  private dropPreparation(key: string): void {
    this.preparations.get(key)?.work.return(undefined)
    this.preparations.delete(key)
  }
}

import type { AgentKind } from '../../shared/agents'
import type { TranscriptMeta } from '../../shared/conversation/metadata'
import { agyLedger } from '../agent-programs/agy/files'
import { locateClaude } from '../agent-programs/claude/files'
import { allRollouts, rolloutsOf } from '../agent-programs/codex/rollouts'
import { existsSync } from '../disk/answering'
import type { JsonRecord } from '../disk/json-record'
import { finish } from '../disk/steps'
import { createAgyTranscriptParser } from './agy/parser'
import { createClaudeTranscriptParser } from './claude/parser'
import { createCodexTranscriptParser } from './codex/parser'
import { foldAgyMeta } from './metadata/agy'
import { foldClaudeMeta } from './metadata/claude'
import { foldCodexMeta } from './metadata/codex'
import type { RecordParser } from './parser'
import { agyOutputPart, claudeOutputPart, codexOutputPart, type RecordPart } from './record-parts'

/** How an agent keeps its conversations in files whose lines are records. */
interface TranscriptFormat {
  /** A conversation's files in reading order; none when it isn't among the agent's `data`. */
  files(data: string, id: string, cwd?: string): string[]
  newParser(): RecordParser
  /**
   * The metadata after one more record; null while nothing is known. The metadata before it stays as it was, so it may
   * have been handed out.
   */
  foldMeta(before: TranscriptMeta | null, record: JsonRecord): TranscriptMeta | null
  /** Where the whole output of a tool call stands. */
  outputPart(ref: string): RecordPart | null
}

/** OpenCode has a database. */
export type TranscriptAgent = Exclude<AgentKind, 'opencode'>

export const FORMATS: Readonly<Record<TranscriptAgent, TranscriptFormat>> = {
  claude: {
    files: locateClaude,
    newParser: createClaudeTranscriptParser,
    foldMeta: foldClaudeMeta,
    outputPart: claudeOutputPart,
  },
  codex: {
    files: (data, id) => rolloutsOf(finish(allRollouts(data)), id),
    newParser: createCodexTranscriptParser,
    foldMeta: foldCodexMeta,
    outputPart: codexOutputPart,
  },
  agy: {
    files: (data, id) => [agyLedger(data, id)].filter(path => existsSync(path)),
    newParser: createAgyTranscriptParser,
    foldMeta: foldAgyMeta,
    outputPart: agyOutputPart,
  },
}

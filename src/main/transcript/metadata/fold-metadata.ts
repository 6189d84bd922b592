import type { AgentKind } from '../../../shared/agents'
import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import { type JsonRecord, parseRecord } from '../json-record'
import { foldAgyMeta } from './agy'
import { foldClaudeMeta } from './claude'
import { foldCodexMeta } from './codex'

/** The agents whose records come as lines of a file. */
export type TranscriptAgent = Exclude<AgentKind, 'opencode'>

/** Longest line read for metadata, in UTF-16 code units: only pictures and outputs make longer ones. */
export const MAX_META_LINE = 2 * 1024 * 1024

interface MetaRules {
  /** Cheap test on the raw line, since most lines name no setting. */
  mayName(line: string): boolean
  /** The metadata after a record. Never changes what it was given. */
  fold(before: TranscriptMeta | null, record: JsonRecord): TranscriptMeta | null
}

const RULES: Readonly<Record<TranscriptAgent, MetaRules>> = {
  claude: {
    mayName: holdsAny('"assistant"', '"permissionMode"', 'local-command', 'local_command', '/clear'),
    fold: foldClaudeMeta,
  },
  codex: {
    mayName: holdsAny('"turn_context"', '"token_count"', '"session_meta"', '"thread_settings_applied"'),
    fold: foldCodexMeta,
  },
  agy: {
    mayName: line => line.includes('"PLANNER_RESPONSE"') && line.includes('"model"'),
    fold: foldAgyMeta,
  },
}

function holdsAny(...words: readonly string[]): (line: string) => boolean {
  return line => words.some(word => line.includes(word))
}

/** Reads complete lines of an agent's records into the metadata before them; null while nothing is known. */
export function foldMetadata(
  text: string,
  agent: TranscriptAgent,
  before: TranscriptMeta | null,
): TranscriptMeta | null {
  const { mayName, fold } = RULES[agent]
  let meta = before
  for (const line of text.split('\n')) {
    if (line.length > MAX_META_LINE || !mayName(line)) continue
    const record = parseRecord(line)
    if (record) meta = fold(meta, record)
  }
  return meta
}

/** The metadata after one record; null while nothing is known. */
export function foldRecordMetadata(
  record: JsonRecord,
  agent: TranscriptAgent,
  before: TranscriptMeta | null,
): TranscriptMeta | null {
  return RULES[agent].fold(before, record)
}

import type { AgentKind } from '../../../shared/agents'
import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import type { JsonRecord } from '../../disk/json-record'
import { foldAgyMeta } from './agy'
import { foldClaudeMeta } from './claude'
import { foldCodexMeta } from './codex'

/** The agents whose records come as lines of a file. */
export type TranscriptAgent = Exclude<AgentKind, 'opencode'>

const FOLDS = { claude: foldClaudeMeta, codex: foldCodexMeta, agy: foldAgyMeta }

/**
 * The metadata after one more record; null while nothing is known. The metadata before it stays as it was, so
 * it may have been handed out.
 */
export function foldRecordMetadata(
  record: JsonRecord,
  agent: TranscriptAgent,
  before: TranscriptMeta | null,
): TranscriptMeta | null {
  return FOLDS[agent](before, record)
}

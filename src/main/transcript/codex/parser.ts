import type { ConversationTurn } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { MAX_TURNS, type RecordParser, recordParser } from '../parser'
import { takeEvent } from './events'
import { type CodexParseState, newCodexState } from './parse-state'
import { takeResponse } from './responses'

/** Reads the rollout files in which Codex keeps a conversation. */
export function createCodexTranscriptParser(): RecordParser {
  return recordParser(newCodexState(), takeRecord)
}

/** The last turns of a whole text, or of as much of a rollout as was read. */
export function parseCodexTranscript(text: string, maxTurns = MAX_TURNS): ConversationTurn[] {
  const parser = createCodexTranscriptParser()
  parser.write(text)
  return parser.snapshot().slice(-maxTurns)
}

function takeRecord(state: CodexParseState, record: JsonRecord): void {
  const time = textOf(record.timestamp) || null
  if (record.type === 'event_msg') takeEvent(state, asRecord(record.payload), time)
  else if (record.type === 'response_item')
    takeResponse(state, asRecord(record.payload), time, asRecord(record.metadata))
}

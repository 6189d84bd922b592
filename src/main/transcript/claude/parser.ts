/*
 * Joins the folding of Claude records to the general record parser, both for a transcript that
 * grows and for one read as a whole.
 */
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { MAX_TURNS, type RecordParser, recordParser } from '../parser'
import { foldClaudeRecord } from './fold'
import { claudeParseState } from './state'

export function createClaudeTranscriptParser(): RecordParser {
  // Each parser needs a state of its own, because folding changes it.
  return recordParser(claudeParseState(), foldClaudeRecord)
}

/** The last turns of a whole transcript, or of its head. */
export function parseClaudeTranscript(text: string, maxTurns = MAX_TURNS): ConversationTurn[] {
  const parser = createClaudeTranscriptParser()
  parser.write(text)
  return parser.snapshot().slice(-maxTurns)
}

import { keepUnchanged } from '../../shared/conversation/keep-unchanged'
import type { ConversationTurn } from '../../shared/conversation/turns'
import { type JsonRecord, parseRecord } from '../disk/json-record'
import { copyLinked, copyTree } from './deep-copy'

/** Turns that a parse of a whole text keeps unless told otherwise. */
export const MAX_TURNS = 100

/** Turns one agent's records into turns, line by line as they are written. */
interface TranscriptParser {
  /**
   * Takes complete lines, one JSON record each. Every line is handed over once, in file order. Lines that are
   * blank, no JSON or no object are skipped.
   */
  write(text: string): void
  /**
   * The turns so far that have parts, as a copy. The tail holds unfinished last lines, which may yet grow: it shows in
   * this answer only and leaves the parser as it was. What didn't change since an earlier answer are its very objects.
   */
  snapshot(tail?: string, earlier?: readonly ConversationTurn[]): readonly ConversationTurn[]
}

/** A parser that also takes the next line's record, so that a caller who needs it too parses the line once. */
export interface RecordParser extends TranscriptParser {
  take(record: JsonRecord): void
}

/** What a parser remembers between records: plain data, maps and sets, so that it can be copied whole. */
export interface ParseState {
  turns: ConversationTurn[]
}

/** The parser around one agent's rules: `fold` takes one record into the state. */
export function recordParser<State extends ParseState>(
  state: State,
  fold: (state: State, record: JsonRecord) => void,
): RecordParser {
  return {
    take: record => fold(state, record),
    write(text) {
      for (const record of recordsIn(text)) fold(state, record)
    },
    snapshot(tail = '', earlier = []) {
      // A line cut off in its middle is no record yet: then there is nothing to try out on a copy.
      const preview = [...recordsIn(tail)]
      if (preview.length === 0) return keepUnchanged(earlier, turnsWithParts(state), copyTree)
      const copy = copyLinked(state)
      for (const record of preview) fold(copy, record)
      return keepUnchanged(earlier, turnsWithParts(copy))
    },
  }
}

function turnsWithParts(state: ParseState): ConversationTurn[] {
  return state.turns.filter(turn => turn.parts.length > 0)
}

/** The records on whole lines; the others are skipped. */
export function* recordsIn(text: string): Generator<JsonRecord> {
  for (const line of text.split('\n')) {
    const record = line && parseRecord(line)
    if (record) yield record
  }
}

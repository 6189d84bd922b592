import type { ConversationTurn } from '../../shared/conversation/turns'

/** Turns that a parse of a whole text keeps unless told otherwise. */
export const MAX_TURNS = 100

/** Turns one agent's records into turns, line by line as they are written. */
export interface TranscriptParser {
  /**
   * Takes complete lines, one JSON record each. Every line is handed over once, in file order. Lines that are
   * blank, no JSON or no object are skipped.
   */
  write(text: string): void
  /**
   * The turns so far that have parts, as a copy that the caller may change. The tail holds unfinished last
   * lines, which may yet grow: it shows in this answer only and leaves the parser as it was.
   */
  snapshot(tail?: string): ConversationTurn[]
}

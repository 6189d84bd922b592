/*
 * Folds system records into the conversation: printed output becomes notices, while a turn's
 * duration and recap are attached to the answer before it. The same output can arrive by two ways,
 * so each notice is first compared with the turn just before the place where it would go. That
 * comparison relies on the notice being alone in its turn and on the two times lying close
 * together.
 */
import type { ConversationTurn, NoticePart } from '../../../shared/conversation/turns'
import { stripTerminalControls } from '../../../shared/text/terminal-controls'
import type { JsonRecord } from '../../disk/json-record'
import { addNotice, answerBefore, type ClaudeParseState, noticeAt, timeOf } from './state'
import { capNotice, localCommandOutput } from './tagged-text'

/** Two notices written at most this far apart were written together. */
const NOTICE_JOIN_MS = 1_000

export function foldSystem(state: ClaudeParseState, record: JsonRecord): void {
  const ts = timeOf(record)
  switch (record.subtype) {
    case 'local_command':
      addCommandOutput(state, localCommandOutput(record.content), ts)
      return
    case 'informational':
      foldInformational(state, printedText(record.content), ts)
      return
    case 'turn_duration': {
      const { durationMs } = record
      const turn = answerBefore(state)
      if (
        turn &&
        ts !== null &&
        typeof durationMs === 'number' &&
        Number.isFinite(durationMs) &&
        durationMs >= 0
      ) {
        // The time that a question waited for the person isn't counted, though the turn took it.
        const sinceStart = Date.parse(ts) - Date.parse(turn.ts ?? ts) || 0
        // A turn that began 90 seconds before this record but reports 60,000 ms gets 90,000. If
        // the start is missing or can't be parsed, sinceStart is 0 and the reported duration
        // stands.
        turn.done = { at: ts, ms: Math.max(durationMs, sinceStart) }
      }
      return
    }
    case 'away_summary': {
      const turn = answerBefore(state)
      const recap = printedText(record.content)
      if (turn && recap !== '') turn.recap = recap
    }
  }
}

export function addCommandOutput(state: ClaudeParseState, text: string, ts: string | null): void {
  const before = state.turns[noticeAt(state) - 1]
  if (text === '' || saidByOtherKind(before, text, ts, 'local-command')) return
  addNotice(state, ts, { kind: 'notice', text, source: 'local-command' })
}

function foldInformational(state: ClaudeParseState, text: string, ts: string | null): void {
  const before = state.turns[noticeAt(state) - 1]
  if (text === '' || saidByOtherKind(before, text, ts, 'informational')) return
  const notice = loneNotice(before)
  if (before && notice?.source === 'informational' && writtenTogether(before.ts, ts)) {
    // The turn keeps its first time, so the window doesn't move: of lines at 0, 900 and 1,800 ms,
    // the second joins the first and the third opens a new notice.
    notice.text = capNotice(`${notice.text}\n${text}`)
    return
  }
  addNotice(state, ts, { kind: 'notice', text, source: 'informational' })
}

function printedText(content: unknown): string {
  return typeof content === 'string' ? capNotice(stripTerminalControls(content).trim()) : ''
}

/** The same output may be written both as a command's output and as a printed line; it is shown once. */
function saidByOtherKind(
  turn: ConversationTurn | undefined,
  text: string,
  ts: string | null,
  kind: 'local-command' | 'informational',
): boolean {
  const other = kind === 'informational' ? 'local-command' : 'informational'
  const notice = loneNotice(turn)
  if (!turn || notice?.source !== other || !writtenTogether(turn.ts, ts)) return false
  // Joined notices hold several lines, so a text that equals one of them counts as said too.
  return notice.text === text || notice.text.split('\n').includes(text)
}

function loneNotice(turn: ConversationTurn | undefined): NoticePart | undefined {
  // A notice that shares its turn with other parts is neither extended nor compared.
  const part = turn?.parts.length === 1 ? turn.parts[0] : undefined
  return part?.kind === 'notice' ? part : undefined
}

function writtenTogether(one: string | null, other: string | null): boolean {
  if (one === null || other === null) return false
  // Exactly 1,000 ms still counts as together; a time that can't be parsed gives NaN, and the
  // comparison is then false.
  return Math.abs(Date.parse(one) - Date.parse(other)) <= NOTICE_JOIN_MS
}

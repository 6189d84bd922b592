/*
 * Builds the text that goes along with a copied answer or a quoted passage: where it comes from,
 * then the words themselves. answerMeta writes the origin in one or two lines, and both
 * answerForAgent and commentInChat put it before a blank line. Details that are missing or can't
 * be read are left out rather than failing.
 */
import { shortSessionLink } from '../../../../shared/organisation/session-links'
import { cutText } from '../../../../shared/text/clean-line'

/** Where an answer stands. */
export interface AnswerPlace {
  sessionName?: string
  sessionId: string
  /** When it was given. */
  at: string | null
  /** Known only when the whole conversation is. */
  answerNumber?: number
  answerTotal?: number
}

/** Leads to an answer, for another agent or for oneself. */
export function answerMeta({ sessionName, sessionId, at, answerNumber, answerTotal }: AnswerPlace): string {
  // A number without its total, or a date that can't be read, gives a falsy entry that the filter
  // drops.
  const details = [
    answerNumber && answerTotal && `Answer ${answerNumber} of ${answerTotal}`,
    answeredAt(at),
  ].filter(Boolean)
  const first = `From ${sessionName ? `"${sessionName}"` : 'a session'} in Orvane · ${shortSessionLink(sessionId)}`
  return details.length > 0 ? `${first}\n${details.join(' · ')}` : first
}

const twoDigits = (value: number) => String(value).padStart(2, '0')

function answeredAt(ts: string | null): string | null {
  // Null becomes an empty string, which gives an invalid date and so null below; new Date(null)
  // would be 1970.
  const at = new Date(ts ?? '')
  if (Number.isNaN(at.getTime())) return null
  const day = [at.getFullYear(), at.getMonth() + 1, at.getDate()].map(twoDigits).join('-')
  // getTimezoneOffset counts minutes from local time to UTC, so Kolkata's -330 becomes 330, and
  // then 05:30. The sign is written apart, because rounding down a negative offset such as -210
  // would give -4 hours.
  const offset = -at.getTimezoneOffset()
  const zone = [Math.floor(Math.abs(offset) / 60), Math.abs(offset) % 60].map(twoDigits).join(':')
  const time = `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`
  return `answered ${day} ${time} (UTC${offset >= 0 ? '+' : '-'}${zone})`
}

export const answerForAgent = (place: AnswerPlace, answer: string) =>
  `${answerMeta(place)}\n\n${answer.trim()}`

const MAX_COMMENT_QUOTE = 1500

/** What begins a message about words of an answer. */
export function commentInChat(place: AnswerPlace, picked: string): string {
  const words = picked.trim()
  // One less than the limit leaves room for the ellipsis; the quote marks come on top.
  const quoted =
    words.length > MAX_COMMENT_QUOTE ? `${cutText(words, MAX_COMMENT_QUOTE - 1).trimEnd()}…` : words
  // Blank lines are marked too, as a bare >, so that the quote isn't broken in two.
  const lines = quoted.split('\n').map(line => `> ${line}`.trimEnd())
  // Without the blank line at the end, Markdown would take what is typed next into the quote.
  return `${answerMeta(place)}\n\n${lines.join('\n')}\n\n`
}

import type { ConversationTurn, TurnPart } from '../../../shared/conversation/turns'
import { beginning } from '../../beginning'

const TOOL_TEXT_LENGTH = 200

/**
 * As much of a conversation as fits into so many characters: what tools were given and answered is cut first, then the oldest is
 * left out. Of a turn that is too long, the end stays, for there stands its answer.
 */
export function fittingTurns(turns: readonly ConversationTurn[], most: number): readonly ConversationTurn[] {
  if (JSON.stringify({ turns }, null, 1).length <= most) return turns
  const short = turns.map(turn => ({ ...turn, parts: turn.parts.map(withShortTexts) }))
  let room = most
  for (const [index, turn] of [...short.entries()].reverse()) {
    const length = lengthOf(turn)
    if (length > room) return [...endOfTurn(turn, room), ...short.slice(index + 1)]
    room -= length
  }
  return short
}

function withShortTexts(part: TurnPart): TurnPart {
  if (part.kind !== 'tool') return part
  return { ...part, input: shortText(part.input), output: shortText(part.output) }
}

const shortText = (text: string) =>
  text.length > TOOL_TEXT_LENGTH ? `${beginning(text, TOOL_TEXT_LENGTH - 1)}…` : text

function endOfTurn({ parts, ...turn }: ConversationTurn, most: number): ConversationTurn[] {
  let room = most - lengthOf(turn)
  const kept: TurnPart[] = []
  for (const part of parts.toReversed()) {
    const length = lengthOf(part)
    const fitting = length > room ? endOfText(part, room) : part
    if (fitting) kept.unshift(fitting)
    if (fitting !== part) break
    room -= length
  }
  return kept.length > 0 ? [{ ...turn, parts: kept }] : []
}

/** Null when not even its last words fit. */
function endOfText(part: TurnPart, most: number): TurnPart | null {
  const room = most - lengthOf({ ...part, text: '…' })
  if (part.kind !== 'text' || room <= 0) return null
  const end = part.text.slice(-room)
  // Line breaks and quotes take two characters each.
  const surplus = JSON.stringify(end).length - '""'.length - end.length
  return surplus < room ? { ...part, text: `…${end.slice(surplus).replace(/^[\uDC00-\uDFFF]/, '')}` } : null
}

/** With the blanks before each line, where it stands. */
const lengthOf = (value: unknown) => JSON.stringify({ turns: [{ parts: [value] }] }, null, 1).length

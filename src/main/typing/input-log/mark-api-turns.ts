import { createHash } from 'node:crypto'
import { foldWords } from '../../../shared/conversation/own-words'
import { type ConversationTurn, INTERRUPTED_TEXT, type TurnVia } from '../../../shared/conversation/turns'

/** A text that was typed and sent through the control API. */
export interface ApiInput {
  /** The `inputHash` of the text. */
  h: string
  /** When the typing began, in milliseconds since the epoch. */
  at: number
  /** The session that it came from, unless that is the session typed into. */
  from?: string
  /** That session's name at the time. */
  fromName?: string
  client?: string
}

/** The present name of a session, if it still exists. */
export type NameOf = (sessionId: string) => string | undefined

/** A busy agent may take a message up hours after it was typed. */
const MATCH_WINDOW_MS = 6 * 60 * 60_000
/** Agents write their times by clocks of their own. */
const CLOCK_SKEW_MS = 2000

/** How an agent notes a prompt that was one long paste. */
const WHOLE_PASTE =
  /^\s*<pasted_content id="([0-9a-f]{1,64})">\r?\n([\s\S]*)\r?\n<\/pasted_content id="\1">\s*$/

/** Equal for texts of the same words. */
export function inputHash(text: string): string {
  return createHash('sha256').update(foldWords(text)).digest('hex').slice(0, 32)
}

/** Marks the turns that were typed through the control API. Each input marks one turn at most, the oldest first. */
export function markApiTurns(
  turns: readonly ConversationTurn[],
  inputs: readonly ApiInput[],
  nameOf: NameOf,
): readonly ConversationTurn[] {
  if (inputs.length === 0) return turns
  const waiting = inputs.toSorted((a, b) => a.at - b.at)
  const earliest = waiting[0]!.at - CLOCK_SKEW_MS
  const latest = waiting.at(-1)!.at + MATCH_WINDOW_MS
  const marked = new Map<ConversationTurn, ConversationTurn>()
  for (const turn of turns) {
    if (waiting.length === 0) break
    const time = turn.role === 'user' && turn.ts !== null ? Date.parse(turn.ts) : Number.NaN
    if (!(time >= earliest && time <= latest)) continue
    const hash = turnHash(turn)
    const match = waiting.findIndex(
      ({ h, at }) => h === hash && at <= time + CLOCK_SKEW_MS && at >= time - MATCH_WINDOW_MS,
    )
    if (match < 0) continue
    const [input] = waiting.splice(match, 1)
    marked.set(turn, { ...turn, via: viaOf(input!, nameOf) })
  }
  return marked.size === 0 ? turns : turns.map(turn => marked.get(turn) ?? turn)
}

function viaOf({ from, fromName, client }: ApiInput, nameOf: NameOf): TurnVia {
  const name = (from && nameOf(from)) || fromName
  return { kind: 'api', ...(name && { from: name }), ...(client && { client }) }
}

/** Conversations are looked through again and again, most of their turns unchanged. */
const turnHashes = new WeakMap<ConversationTurn, string | null>()

/** The hash of what the person, or whoever typed for them, said; null when the turn holds no such words. */
function turnHash(turn: ConversationTurn): string | null {
  const known = turnHashes.get(turn)
  if (known !== undefined) return known
  const words = turnWords(turn)
  const hash = foldWords(words) === '' ? null : inputHash(words)
  turnHashes.set(turn, hash)
  return hash
}

function turnWords({ parts }: ConversationTurn): string {
  const words = parts
    .flatMap(part => (part.kind === 'text' && !INTERRUPTED_TEXT.test(part.text) ? [part.text] : []))
    .join('\n\n')
  return WHOLE_PASTE.exec(words)?.[2] ?? words
}

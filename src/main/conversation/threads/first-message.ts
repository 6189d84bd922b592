/*
 * Composes the text that a fork's agent gets first. An excerpt copies the last turns as headed
 * blocks in front of the person's words, while a fork of the whole conversation needs at most a
 * quote of the reply, since the agent has the rest. Text taken from the conversation is cut to a
 * length and has its secret lines masked, and the person's own words are only trimmed. The result
 * is empty only for a whole fork with neither words nor a quote, and the caller then has nothing
 * to type.
 */
import { AGENTS, type AgentThatCan } from '../../../shared/agents'
import { turnSegments } from '../../../shared/conversation/part-kinds'
import type { ForkRequest } from '../../../shared/conversation/threads'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { maskSecretLines } from '../../../shared/mask-secrets'
import { cutText } from '../../../shared/text/clean-line'

const EXCERPT_MAX_TURNS = 6
const EXCERPT_TURN_MAX_CHARS = 4000
const EXCERPT_MAX_CHARS = 12_000
const CUT_MARK = ' … (cut)'

/** What is typed first into a fork: the person's words and what the agent there must know beforehand. */
export function forkFirstMessage(
  { scope, quote, message }: Pick<ForkRequest, 'scope' | 'quote' | 'message'>,
  agent: AgentThatCan<'fork'>,
  sourceName: string,
  /** Up to the chosen answer. */
  turns: readonly ConversationTurn[],
): string {
  const words = message.trim()
  if (scope === 'excerpt') {
    const blocks = excerptBlocks(turns, AGENTS[agent].shortName)
    const count = `${blocks.length} ${blocks.length === 1 ? 'turn' : 'turns'}`
    return [
      `[Context copied from the session "${sourceName}": its last ${count} up to the reply I branched from. An excerpt of the conversation, not a summary.]`,
      ...(blocks.length > 0 ? [mask(blocks.join('\n\n'))] : []),
      '---',
      words || 'That is the context. Wait for my next message.',
    ].join('\n\n')
  }
  // Needs at least one turn when a quote is asked for, and the last one must be the chosen reply.
  const reply = quote === true ? mask(cut(turnWords(turns.at(-1)!), EXCERPT_TURN_MAX_CHARS)) : ''
  if (reply === '') return words
  // Empty lines get a bare mark, so that the quote stays one block.
  const quoted = reply.split('\n').map(line => (line === '' ? '>' : `> ${line}`))
  return ['About this reply of yours:', quoted.join('\n'), ...(words ? [words] : [])].join('\n\n')
}

function excerptBlocks(turns: readonly ConversationTurn[], agentName: string): string[] {
  const blocks: string[] = []
  let length = 0
  // Goes from the newest turn back, so that the oldest are the ones left out; `unshift` restores
  // the order.
  for (const turn of turns.toReversed()) {
    const words = cut(turnWords(turn), EXCERPT_TURN_MAX_CHARS)
    // A turn without words, such as one with nothing but work, doesn't count towards the limit.
    if (words === '') continue
    const block = `### ${turn.role === 'user' ? 'Me' : agentName}\n${words}`
    length += block.length
    // Nine turns of 3000 characters make blocks of 3007 with their heading: three come to 9021,
    // the fourth to 12,028, so three are kept. The newest block is kept whatever its length.
    if (blocks.length === EXCERPT_MAX_TURNS || (blocks.length > 0 && length > EXCERPT_MAX_CHARS)) break
    blocks.unshift(block)
  }
  return blocks
}

/** What was said in a turn, without the work that was done. */
function turnWords({ role, parts }: ConversationTurn): string {
  if (role === 'user') {
    const said = parts.flatMap(part =>
      part.kind === 'text' ? part.text : part.kind === 'image' ? '[image]' : [],
    )
    return said.join('\n').trim()
  }
  const answers = turnSegments(parts).filter(({ kind }) => kind === 'answer')
  const texts = answers.flatMap(answer =>
    answer.parts.flatMap(part => (part.kind === 'text' ? part.text : [])),
  )
  return texts.join('\n\n').trim()
}

function cut(text: string, max: number): string {
  if (text.length <= max) return text
  // The mark counts towards the limit: of 5000 characters with a limit of 4000, 3992 stay and the
  // mark takes 8.
  return cutText(text, max - CUT_MARK.length).trimEnd() + CUT_MARK
}

function mask(text: string): string {
  return maskSecretLines(text.split('\n'), { joinLines: false }).lines.join('\n')
}

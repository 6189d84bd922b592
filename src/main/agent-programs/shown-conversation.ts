const BLANK = /\s/
/** What a program wrote may seem to be this much older than the program itself. */
export const START_SLACK_MS = 2_000

/** A conversation that some terminal may show. */
export interface KnownConversation {
  id: string
  /** The person's, the latest one last. */
  messages: readonly string[]
  lastMessageAt: number
}

interface OneTerminal<Conversation> {
  known: readonly Conversation[]
  /** Those of them that this terminal can show by its title and folder. */
  fitting: readonly Conversation[]
  /** Those that it may show when its screen has no message of any. */
  otherwise: readonly Conversation[]
  /** Its title names the conversation. */
  isNamed: boolean
  isShown(message: string): boolean
  /** The conversation that stood there before. */
  last: string | null
  /** When the program in this terminal was started. */
  startedAt: number
}

/**
 * The conversations that a terminal can show. Many have the same name, as with like tasks: then the last message on its screen
 * tells. What stood there before gives way only to one that was written to later, or for a message that it doesn't have.
 */
export function possibleConversations<Conversation extends KnownConversation>({
  known,
  fitting,
  otherwise,
  isNamed,
  isShown,
  last,
  startedAt,
}: OneTerminal<Conversation>): readonly Conversation[] {
  const having = known.filter(({ messages }) => messages.some(isShown))
  const written = having.filter(({ messages }) => messages.slice(-1).some(isShown))
  if (!isNamed && written.length === 0) return []
  // A person may look at what was said earlier, and a message may look otherwise than it was written.
  const told = [written, having].find(conversations => conversations.length > 0) ?? otherwise
  const standing = fitting.find(({ id }) => id === last)
  if (standing && told.includes(standing)) return [standing]
  const since = standing && having.includes(standing) ? standing.lastMessageAt : 0
  const possible = fitting.filter(
    conversation => told.includes(conversation) && conversation.lastMessageAt >= since,
  )
  if (last !== null) return possible
  // Some are given the same task every day: of these, a new program shows the one that began with it.
  const own = possible.filter(({ lastMessageAt }) => lastMessageAt >= startedAt - START_SLACK_MS)
  return own.length > 0 ? own : possible
}

/** Whether a text on the screen is this message. Long lines are wrapped there, and "…" stands for what is cut off. */
export function isMessageShown(shown: string, message: string): boolean {
  if (compare(shown, message) === 'whole') return true
  if (shown.startsWith('…')) return compare(shown.slice(1), message, -1) !== null
  return shown.endsWith('…') && compare(shown.slice(0, -1), message) !== null
}

/**
 * Whether one text is another, or its beginning, blanks aside; backwards, its end. Most differ in the first character, and
 * many long ones are compared.
 */
function compare(seen: string, said: string, step: 1 | -1 = 1): 'whole' | 'part' | null {
  let [at, other] = step > 0 ? [0, 0] : [seen.length - 1, said.length - 1]
  for (; ; at += step, other += step) {
    while (BLANK.test(seen.charAt(at))) at += step
    while (BLANK.test(said.charAt(other))) other += step
    if (seen.charAt(at) === '') return said.charAt(other) === '' ? 'whole' : 'part'
    if (seen.charAt(at) !== said.charAt(other)) return null
  }
}

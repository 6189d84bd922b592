// Whether each session keeps exactly its own conversations.

/**
 * Sentences about conversations that two sessions share, and about sessions that lost theirs. `begun` says how many conversations
 * people began in a session, by its letter; `marked` has what the model heard, in its order.
 */
export function mixedConversations(marked, begun) {
  const owners = new Map()
  const found = new Set()
  for (const { mark, conversation } of marked) {
    const [letter] = mark
    const owner = owners.get(conversation) ?? letter
    owners.set(conversation, owner)
    if (owner !== letter) found.add(`${mark} is in a conversation of ${owner}`)
  }
  for (const [letter, count] of Object.entries(begun)) {
    const own = [...owners.values()].filter(owner => owner === letter).length
    if (own > count) found.add(`${letter} was led in ${own} conversations, but only ${count} were begun`)
  }
  return [...found]
}

/** Orvane looks so often which conversation an agent shows. What kills it sooner has it go on with the one before. */
const LOOK_MS = 2500

/**
 * Sessions that aren't linked to the conversation that their model heard from last, or whose chat shows something else, each with a
 * sentence about it. `look` answers a session's link and the texts of its chat.
 */
export async function strangers(sessions, marked, look, diedAt) {
  const found = []
  for (const session of sessions) {
    const { letter, begunAt } = session
    const last = marked.findLast(({ mark }) => mark.startsWith(`${letter}-`))
    if (!last || last.at < begunAt) continue
    const { at } = marked.find(({ conversation }) => conversation === last.conversation)
    if (at < diedAt && at > diedAt - LOOK_MS) continue
    const { link, chat } = await look(session)
    const other = [...chat.matchAll(/\(([A-Z])-\d+\)/g)].find(([, owner]) => owner !== letter)
    if (other) found.push([session, `shows ${other[0]} in its chat`])
    if (link !== last.conversation)
      found.push([
        session,
        `is linked to ${link}, but its last message (${last.mark}) is in ${last.conversation}`,
      ])
    else if (!chat.includes(`(${last.mark})`))
      found.push([session, `doesn't show its last message (${last.mark}) in its chat`])
  }
  return found
}

/** What a page asks of a session's chat from outside: by a shortcut, by a step through the tabs. */
export type ChatCommand = 'focus' | 'dictation' | 'find' | 'onlyMine' | 'hideAgents' | 'pageUp' | 'pageDown'

type Listener = (command: ChatCommand) => void

const listeners = new Map<string, Set<Listener>>()

/** Answers whether a chat of that session listens, not whether the command had a use there. */
export function sendChatCommand(sessionId: string, command: ChatCommand): boolean {
  const own = listeners.get(sessionId)
  for (const listener of [...(own ?? [])]) listener(command)
  return own !== undefined
}

/** Answers the function that stops it. */
export function onChatCommand(sessionId: string, listener: Listener): () => void {
  const own = listeners.get(sessionId) ?? new Set()
  listeners.set(sessionId, own.add(listener))
  return () => {
    own.delete(listener)
    if (own.size === 0 && listeners.get(sessionId) === own) listeners.delete(sessionId)
  }
}

/*
 * Passes changes of one conversation and its threads to a phone as small events without content,
 * until the socket closes.
 */
import type { WebSocket } from 'ws'
import type { PhoneChatEvent } from '../../../shared/phone/api'
import { keepAlive } from './keep-alive'

export interface ChatSocketDependencies {
  /** Each answers how to end it. */
  watchConversation(sessionId: string, onChange: (revision: number) => void): () => void
  watchThreads(sessionId: string, onChange: () => void): () => void
}

/** Tells a phone that shows a chat when to read it again. */
export function serveChatSocket(
  socket: WebSocket,
  sessionId: string,
  { watchConversation, watchThreads }: ChatSocketDependencies,
): void {
  // A change may still come while the socket is closing, and is then dropped.
  const tell = (event: PhoneChatEvent) => {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(event))
  }
  const ends = [
    keepAlive(socket),
    watchConversation(sessionId, revision => tell({ type: 'changed', revision })),
    watchThreads(sessionId, () => tell({ type: 'threads' })),
  ]
  socket.once('close', () => {
    for (const end of ends) end()
  })
  // Sent once the watchers stand, so that thread changes from before the connection aren't missed.
  tell({ type: 'threads' })
}

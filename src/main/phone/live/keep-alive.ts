import type { WebSocket } from 'ws'

const PING_MS = 25_000

/** Ends a socket whose phone has gone without a word. Answers how to stop. */
export function keepAlive(socket: WebSocket, pingMs = PING_MS): () => void {
  let hasAnswered = true
  socket.on('pong', () => {
    hasAnswered = true
  })
  const timer = setInterval(() => {
    if (!hasAnswered) return socket.terminate()
    hasAnswered = false
    socket.ping()
  }, pingMs)
  return () => clearInterval(timer)
}

import type { WebSocket } from 'ws'
import type { AgentKind } from '../../../shared/agents'
import { PHONE_CLOSE_CODES, type PhoneTerminalMessage } from '../../../shared/phone/api'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import { withoutWayOn } from '../../terminal/shell-end'
import type { TerminalManager } from '../../terminal/terminal-manager'
import type { SocketVisit } from '../server/phone-sockets'
import { keepAlive } from './keep-alive'
import { hearTerminalInput, type TerminalInputDependencies } from './terminal-input'

/** A phone that reads no faster than this starts anew from a snapshot. */
const MAX_BUFFERED_BYTES = 8 * 1024 * 1024
/** What a program printed last is still on its way when it has ended. */
const LAST_OUTPUT_MS = 50
/** A program that has printed nothing for so long may be asking something. */
const REST_MS = 100
/** Each look starts a program, and many of those that work rest several times a second. */
const LOOK_EVERY_MS = 1000

interface TerminalSocketDependencies extends TerminalInputDependencies {
  terminals: Pick<TerminalManager, 'attachRemote' | 'writeFromView' | 'asksSecret' | 'events'>
  mirror: Pick<TerminalMirror, 'hasExited' | 'wheelReports'>
  /** The agent that runs in a terminal now. */
  agentIn(id: string): AgentKind | null
}

/** Shows a phone a running terminal at its own size, and types what comes from there. */
export function serveTerminalSocket(
  socket: WebSocket,
  visit: SocketVisit,
  deps: TerminalSocketDependencies,
): void {
  const { sessionId, role } = visit
  const { terminals, mirror } = deps
  /** What comes after the snapshot; null once that has gone. */
  let waiting: PhoneTerminalMessage[] | null = []
  let detach = () => {}

  const send = (message: PhoneTerminalMessage) => {
    if (socket.readyState !== socket.OPEN) return
    if (socket.bufferedAmount > MAX_BUFFERED_BYTES) socket.close(PHONE_CLOSE_CODES.tooSlow, 'too slow')
    else socket.send(JSON.stringify(message))
  }
  const follow = (message: PhoneTerminalMessage) => {
    if (waiting) waiting.push(message)
    else send(message)
  }
  const end = (reason: string) => {
    send({ type: 'exit' })
    socket.close(PHONE_CLOSE_CODES.ended, reason)
  }

  let asksSecret = false
  let lookedAt = Number.NEGATIVE_INFINITY
  let resting: NodeJS.Timeout | undefined
  const readAsksSecret = async () => {
    // Agents hide nothing that is typed.
    if (role === 'watch' || deps.agentIn(sessionId)) return false
    lookedAt = performance.now()
    try {
      return await terminals.asksSecret(sessionId)
    } catch (error) {
      console.error('[phone] the settings of a terminal could not be read:', error)
      return false
    }
  }
  const look = async () => {
    resting = undefined
    const before = asksSecret
    asksSecret = await readAsksSecret()
    if (asksSecret !== before) follow({ type: 'secret', asksSecret })
  }
  const lookOnceItRests = () => {
    // After the answer, it may go on printing without a rest.
    if (asksSecret && resting) return
    clearTimeout(resting)
    resting = setTimeout(look, Math.max(REST_MS, lookedAt + LOOK_EVERY_MS - performance.now()))
  }

  const resized = (id: string, cols: number, rows: number) => {
    if (id !== sessionId) return
    // Only the newest of them counts.
    if (waiting) waiting = waiting.filter(({ type }) => type !== 'size')
    follow({ type: 'size', cols, rows })
  }
  let ending: NodeJS.Timeout | undefined
  const exited = (id: string) => {
    if (id === sessionId) ending ??= setTimeout(end, LAST_OUTPUT_MS, 'exited')
  }
  const stopPings = keepAlive(socket)
  terminals.events.on('resized', resized).on('exited', exited)
  socket.on('message', data => {
    if (socket.readyState !== socket.OPEN || !visit.stillAllowed()) return
    hearTerminalInput(String(data), visit, deps)
      .then(answer => {
        if (answer) send(answer)
        // Not every program prints something once it has the secret.
        if (asksSecret) lookOnceItRests()
      })
      .catch(error => console.error('[phone] typing failed:', error))
  })
  socket.once('close', () => {
    stopPings()
    clearTimeout(ending)
    clearTimeout(resting)
    detach()
    terminals.events.off('resized', resized).off('exited', exited)
  })

  const attach = async () => {
    asksSecret = await readAsksSecret()
    const attached = await terminals.attachRemote(sessionId, data => {
      follow({ type: 'output', data: withoutWayOn(data) })
      lookOnceItRests()
    })
    if (!attached) return end('not running')
    if (socket.readyState !== socket.OPEN) return attached.detach()
    detach = attached.detach
    // A terminal outlives its program.
    if (mirror.hasExited(sessionId)) return end('not running')
    const { snapshot, cols, rows } = attached
    send({ type: 'snapshot', data: withoutWayOn(snapshot ?? ''), cols, rows, role, asksSecret })
    const followed = waiting ?? []
    waiting = null
    for (const message of followed) send(message)
  }
  attach().catch(error => {
    console.error('[phone] terminal attach failed:', error)
    socket.terminate()
  })
}

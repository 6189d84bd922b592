import type { WebSocket } from 'ws'
import {
  PHONE_CLOSE_CODES,
  PHONE_MAX_INPUT_LENGTH,
  type PhoneTerminalMessage,
} from '../../../shared/phone/api'
import type { PhoneRole } from '../../../shared/phone/state'
import { parseRecord } from '../../disk/json-record'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../../terminal/terminal-manager'
import { COMPUTER_WORD } from '../computer-word'
import { keepAlive } from './keep-alive'

/** A phone that reads no faster than this starts anew from a snapshot. */
const MAX_BUFFERED_BYTES = 8 * 1024 * 1024
/** What a program printed last is still on its way when it has ended. */
const LAST_OUTPUT_MS = 50

interface TerminalSocketDependencies {
  terminals: Pick<TerminalManager, 'attachRemote' | 'writeFromView' | 'events'>
  mirror: Pick<TerminalMirror, 'hasExited'>
  /** Notes in the session's log what a phone did. */
  record(sessionId: string, detail: string): void
}

interface Viewer {
  sessionId: string
  role: PhoneRole
  stillAllowed(): boolean
  /** Types something once, however often it arrives. Answers whether it was typed, now or before. */
  typeOnce(requestId: unknown, type: () => boolean): boolean
}

/** Shows a phone a running terminal at its own size, and types what comes from there. */
export function serveTerminalSocket(
  socket: WebSocket,
  viewer: Viewer,
  deps: TerminalSocketDependencies,
): void {
  const { sessionId, role } = viewer
  const { terminals, mirror, record } = deps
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
    if (socket.readyState !== socket.OPEN || !viewer.stillAllowed()) return
    const answer = hear(String(data), role, (text, requestId) => {
      const isTyped = viewer.typeOnce(requestId, () => {
        if (!terminals.writeFromView(sessionId, text)) return false
        record(sessionId, 'typed in the terminal')
        return true
      })
      return isTyped && typeof requestId === 'string' ? { type: 'typed', requestId } : null
    })
    if (answer) send(answer)
  })
  socket.once('close', () => {
    stopPings()
    clearTimeout(ending)
    detach()
    terminals.events.off('resized', resized).off('exited', exited)
  })

  const attach = async () => {
    const attached = await terminals.attachRemote(sessionId, data => follow({ type: 'output', data }))
    if (!attached) return end('not running')
    if (socket.readyState !== socket.OPEN) return attached.detach()
    detach = attached.detach
    // A terminal outlives its program.
    if (mirror.hasExited(sessionId)) return end('not running')
    const { snapshot, cols, rows } = attached
    send({ type: 'snapshot', data: snapshot ?? '', cols, rows, role })
    const followed = waiting ?? []
    waiting = null
    for (const message of followed) send(message)
  }
  attach().catch(error => {
    console.error('[phone] terminal attach failed:', error)
    socket.terminate()
  })
}

/** What a message from a phone is answered with. */
function hear(
  text: string,
  role: PhoneRole,
  type: (data: string, requestId: unknown) => PhoneTerminalMessage | null,
): PhoneTerminalMessage | null {
  const refuse = (reason: RefusalReason, message: string) => ({ type: 'error', reason, message }) as const
  const message = parseRecord(text)
  if (!message) return refuse('bad_message', 'Not a message.')
  const { type: kind, data, requestId } = message
  if (kind !== 'input') {
    const isResize = kind === 'resize' || 'cols' in message || 'rows' in message
    return isResize
      ? refuse('resize_not_allowed', `The phone shows the ${COMPUTER_WORD} terminal at its own size.`)
      : refuse('bad_message', 'Unknown message.')
  }
  if (typeof data !== 'string' || data === '') return null
  if (role === 'watch') return refuse('view_only', 'This device can only watch.')
  if (data.length > PHONE_MAX_INPUT_LENGTH) {
    return refuse('too_large', `Input is limited to ${PHONE_MAX_INPUT_LENGTH} characters at a time.`)
  }
  return type(data, requestId)
}

type RefusalReason = Extract<PhoneTerminalMessage, { type: 'error' }>['reason']

/*
 * Asks the dock over a local socket to open a document and reports whether it did. One line of
 * JSON goes out and one is read back. Refusals, socket errors, silence and closed connections all
 * resolve to "unavailable" rather than reject, so a caller has one case to handle.
 */
import { connect } from 'node:net'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isRecord, parseRecord } from '../../disk/json-record'

const TIMEOUT_MS = 9000
const MAX_REPLY_BYTES = 64 * 1024
const SESSION_ID = /^[\w-]{1,64}$/

/** The socket of Pallory, a dock for documents; null where there is none. */
export function dockLocation(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, home: string): string | null {
  // A path given here wins on every platform, even when the test variable is set.
  if (env['PALLORY_SOCKET']) return env['PALLORY_SOCKET']
  if (env['ORVANE_TEST_USERDATA'] || platform !== 'darwin') return null
  return join(home, 'Library', 'Application Support', 'Pallory', 'dock.sock')
}

/** Offers the dock a document. "unavailable": it didn't open it. */
export function openInDock(
  socketPath: string | null,
  filePath: string,
  sessionId?: string,
): Promise<'opened' | 'unavailable'> {
  if (socketPath === null) return Promise.resolve('unavailable')
  return new Promise(resolve => {
    const socket = connect(socketPath)
    let reply = Buffer.alloc(0)
    // The first call decides. Destroying the socket brings a close event that calls this again,
    // but a settled promise ignores it.
    const finish = (answer: 'opened' | 'unavailable') => {
      clearTimeout(timer)
      socket.destroy()
      resolve(answer)
    }
    const timer = setTimeout(finish, TIMEOUT_MS, 'unavailable')
    socket.on('connect', () => {
      const request = { cmd: 'open', url: pathToFileURL(filePath).href, activate: true }
      const origin = sessionId !== undefined && SESSION_ID.test(sessionId) ? { sessionId } : {}
      socket.write(`${JSON.stringify({ ...request, ...origin })}\n`)
    })
    socket.on('data', chunk => {
      // A reply can come in pieces; joining the bytes before decoding keeps a character split
      // between two of them whole.
      reply = Buffer.concat([reply, chunk])
      const end = reply.indexOf('\n')
      if (reply.length > MAX_REPLY_BYTES) return finish('unavailable')
      if (end < 0) return
      const answer = parseRecord(reply.subarray(0, end).toString())
      finish(isRecord(answer) && answer['ok'] === true ? 'opened' : 'unavailable')
    })
    socket.on('error', () => finish('unavailable'))
    socket.on('close', () => finish('unavailable'))
  })
}

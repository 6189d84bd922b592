import { createHash } from 'node:crypto'
import { rmSync, statSync } from 'node:fs'
import { createConnection, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { CannotStart, systemReason } from './cannot-start'
import { keepTemporary } from './kept-temporary'
import { holdFolder, refuseBesideAnother } from './one-computer'
import { isOwnFolder } from './own-folder'
import { type Screen, screenIn } from './screen'

/** Systems cut a socket's path off at some hundred bytes. */
const MAX_SOCKET_PATH = 100
const REMOVED_WITHIN_MS = 200

/** What runs, as it tells a second start. */
interface RunningBuild {
  version: string
  builtFrom: string
}

interface RunningInstance extends RunningBuild {
  /** It will be gone in a moment and can't come forward any more. */
  isEnding(): boolean
  /** On the screen of the second start, if there is none yet. */
  comeForward(screen: Screen): void
}

/**
 * One running application for each user-data folder: the first start listens on a socket, a second one tells it to come
 * forward, or waits for its end where it is about to end. Answers null to the first, and what runs to a second one,
 * which has nothing more to do.
 */
export async function claimSingleInstance(
  folder: string,
  running: RunningInstance,
): Promise<RunningBuild | null> {
  const path = socketPath(folder)
  const first = await tellRunning(path)
  if (typeof first === 'object') return first
  refuseBesideAnother(folder)
  let hasRemoved = false
  for (;;) {
    const server = await listen(path, running)
    server?.unref()
    if (server && (!hasRemoved || (await staysInPlace(path)))) {
      const hold = holdFolder(folder)
      process.once('exit', () => {
        // This removes whatever socket lies there.
        if (hold.release()) server.close()
      })
      keepTemporary(() => [path])
      return null
    }
    const answer = await tellRunning(path)
    if (typeof answer === 'object') return answer
    if (answer === 'nobody') {
      removeLeftover(path)
      hasRemoved = true
    }
  }
}

function removeLeftover(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    throw isTaken(path)
  }
}

const isTaken = (path: string) =>
  new CannotStart(`Orvane needs the place of ${path}: remove what lies there.`)

/** Another start may have found the same leftover, and have removed our socket in its place. */
async function staysInPlace(path: string): Promise<boolean> {
  const socket = () => statSync(path, { throwIfNoEntry: false })?.ino
  const ours = socket()
  await wait(REMOVED_WITHIN_MS)
  return socket() === ours
}

function socketPath(folder: string): string {
  const path = join(folder, 'instance.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH) return path
  const shared = join(tmpdir(), `orvane-${process.getuid?.()}`)
  if (!isOwnFolder(shared)) throw isTaken(shared)
  return join(shared, `${createHash('sha256').update(folder).digest('hex').slice(0, 16)}.sock`)
}

function tellRunning(path: string): Promise<RunningBuild | 'has ended' | 'nobody'> {
  return new Promise(resolve => {
    const connection = createConnection(path)
    connection.write(JSON.stringify(screenIn(process.env)))
    connection.once('data', answer => {
      connection.destroy()
      // The first versions didn't tell theirs.
      const [, version = '0.1', builtFrom = ''] = /(\d\S*)(?: (\S+))?/.exec(answer.toString()) ?? []
      resolve({ version, builtFrom })
    })
    let isThere = false
    connection.once('connect', () => {
      isThere = true
    })
    connection.once('error', () => {})
    // One that is ending answers nothing, and the connection lasts as long as it does.
    connection.once('close', () => resolve(isThere ? 'has ended' : 'nobody'))
  })
}

/** Nothing when there is a socket already. */
function listen(path: string, running: RunningInstance): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer(connection => {
      connection.on('error', () => {})
      if (running.isEnding()) return
      connection.end(`coming forward: ${running.version} ${running.builtFrom}\n`)
      // Earlier versions say nothing.
      text(connection)
        .then(screen => JSON.parse(screen || '{}'))
        .catch(error => {
          console.error('[start] on which screen Orvane was started again, nothing tells:', error)
          return {}
        })
        .then(running.comeForward)
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE'
        ? resolve(null)
        : reject(new CannotStart(`Orvane can't listen at ${path}: ${systemReason(error)}.`)),
    )
    server.listen(path, () => resolve(server))
  })
}

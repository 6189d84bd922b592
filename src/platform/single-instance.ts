import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { createConnection, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Systems cut a socket's path off at some hundred bytes. */
const MAX_SOCKET_PATH = 100

/**
 * One running application for each user-data folder: the first start listens on a socket, a second one tells it
 * to come forward. Answers false in the second start.
 */
export async function claimSingleInstance(folder: string, onSecondStart: () => void): Promise<boolean> {
  const path = socketPath(folder)
  for (;;) {
    const server = await listen(path, onSecondStart)
    if (server) {
      process.once('exit', () => server.close())
      server.unref()
      return true
    }
    if (await tellRunning(path)) return false
    // Nobody answers: what is there was left behind.
    rmSync(path, { force: true })
  }
}

function socketPath(folder: string): string {
  const path = join(folder, 'instance.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH) return path
  return join(tmpdir(), `orvane-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}.sock`)
}

function tellRunning(path: string): Promise<boolean> {
  return new Promise(resolve => {
    const connection = createConnection(path)
    connection.once('data', () => {
      connection.destroy()
      resolve(true)
    })
    connection.once('error', () => resolve(false))
    connection.once('close', () => resolve(false))
  })
}

/** Nothing when there is a socket already. */
function listen(path: string, onSecondStart: () => void): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer(connection => {
      connection.on('error', () => {})
      connection.end('coming forward\n')
      onSecondStart()
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(null) : reject(error),
    )
    server.listen(path, () => resolve(server))
  })
}

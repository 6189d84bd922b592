import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ownFolder } from '../../src/platform/own-folder.js'
import { PROJECT } from '../project.mjs'

/** When nothing has changed, a turn ends sooner. */
const SILENT_MS = 1000
const BUSY = 'Another start is installing or building Orvane. This one waits for it…'

/**
 * Two starts that both find old packages would each remove what the other one has installed. So the second one waits
 * for the first, as a connection to its socket: it closes with the process, however that ends.
 */
export async function oneAtATime(work, folder = PROJECT) {
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 16)
  const socket = join(ownFolder(join(tmpdir(), `orvane-${process.getuid?.()}`)), `set-up-${name}.sock`)
  for (;;) {
    const turn = await take(socket)
    if (turn) {
      try {
        return await work()
      } finally {
        turn.end()
      }
    }
    const telling = setTimeout(() => console.log(BUSY), SILENT_MS)
    const how = await endOfTurn(socket).finally(() => clearTimeout(telling))
    if (how === 'left behind') rmSync(socket, { force: true })
  }
}

function take(socket) {
  return new Promise((resolve, reject) => {
    const waiting = new Set()
    const server = createServer(connection => {
      waiting.add(connection)
      connection.on('error', () => {})
    })
    const end = () => {
      server.close()
      for (const connection of waiting) connection.destroy()
    }
    server.once('error', error => (error.code === 'EADDRINUSE' ? resolve(null) : reject(error)))
    server.listen(socket, () => resolve({ end }))
  })
}

/** Waits for the end of the other one's turn. */
function endOfTurn(socket) {
  return new Promise(resolve => {
    const connection = createConnection(socket)
    let how = 'ended'
    connection.on('error', error => {
      if (error.code === 'ECONNREFUSED') how = 'left behind'
    })
    connection.once('close', () => resolve(how))
    connection.resume()
  })
}

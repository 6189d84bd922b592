// All Codexes share one background server. The first one starts it as its child, in a session of its own. It holds the files
// of all conversations open, and without it every Codex stands still. Only `--no-daemon` does without.

import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { openSync, unlinkSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'

/** The real one stays. Nobody would end these after a test. */
const IDLE_MS = 3000
const LOOK_MS = 25

/** @param {string} codexHome */
const socketOf = codexHome =>
  join(tmpdir(), `codex-${createHash('sha256').update(codexHome).digest('hex').slice(0, 16)}.sock`)

/** @param {string} codexHome */
export function serveCodexes(codexHome) {
  process.title = ['codex', ...process.argv.slice(2)].join(' ')
  const path = socketOf(codexHome)
  const end = () => {
    // Takes its socket away.
    server.close()
    process.exit()
  }
  let idle = setTimeout(end, IDLE_MS)
  let clients = 0
  const server = createServer(client => {
    clients++
    clearTimeout(idle)
    createInterface(client).on('line', file => openSync(file, 'a'))
    client.on('error', () => {})
    client.on('close', () => {
      if (--clients === 0) idle = setTimeout(end, IDLE_MS)
    })
  })
  server.on('error', async () => {
    // Another one is quicker, or was killed and has left its socket behind.
    if (await joined(connect(path))) return end()
    unlinkSync(path)
    server.listen(path)
  })
  server.listen(path)
}

/** @param {import('node:net').Socket} socket @returns {Promise<boolean>} */
const joined = socket =>
  new Promise(resolve => {
    socket.once('connect', () => resolve(true))
    socket.once('error', () => resolve(false))
  })

/**
 * @typedef {object} Server
 * @property {(file: string) => void} hold
 * @property {Promise<void>} lost resolves when it has ended
 */

/** @param {string} codexHome @returns {Promise<Server>} */
export async function joinServer(codexHome) {
  for (let tries = 0; ; tries++) {
    const socket = connect(socketOf(codexHome))
    if (await joined(socket)) {
      socket.on('error', () => {})
      const lost = new Promise(resolve => socket.once('close', resolve))
      return { hold: file => socket.write(`${file}\n`), lost }
    }
    if (tries === 0) {
      // It asks itself for its version, and that takes a moment.
      spawn('sleep', ['1'], { argv0: 'codex --version', stdio: 'ignore' })
      const args = [process.argv[1], 'app-server', '--listen', 'unix://']
      spawn(process.execPath, args, { detached: true, stdio: 'ignore' }).unref()
    }
    await sleep(LOOK_MS)
  }
}

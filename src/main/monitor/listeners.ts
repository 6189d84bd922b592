import { open, readdir, readFile } from 'node:fs/promises'
import type { ListeningPort } from '../../shared/listening-port'
import { readOpenFiles, unescapeLsof } from '../agent-programs/processes/open-files'
import { type CommandFailure, runProgram } from '../login-shell/run-command'

export type Listener = Omit<ListeningPort, 'cwd'>

const LSOF_TIME_LIMIT_MS = 10_000
const LSOF_OUTPUT_BYTES = 8 * 1024 * 1024
const LOCAL_ADDRESS = /^(?:\*|localhost|127\.0\.0\.1):(\d+)$/

/** Who listens on local ports, as `lsof` lists them. */
export async function readListenersFromLsof(): Promise<Listener[]> {
  const limits = { timeoutMs: LSOF_TIME_LIMIT_MS, maxOutputBytes: LSOF_OUTPUT_BYTES }
  try {
    return parseLsof((await runProgram('lsof', ['-i', '-P', '-n', '-sTCP:LISTEN'], limits)).stdout)
  } catch (error) {
    // Nothing listens, or there was something that it could not look at, and it has listed the rest.
    const { code, stdout } = error as CommandFailure
    if (code === 1) return parseLsof(stdout)
    throw error
  }
}

export function parseLsof(output: string): Listener[] {
  const lines = output.split('\n').slice(1)
  return lines.flatMap(line => {
    const fields = line.trim().split(/\s+/)
    const port = LOCAL_ADDRESS.exec(fields[8] ?? '')?.[1]
    return port
      ? { port: Number(port), pid: Number.parseInt(fields[1]!, 10), command: unescapeLsof(fields[0]!) }
      : []
  })
}

interface Socket {
  port: number
  /** How the descriptors of its processes name it. */
  name: string
}

/** Any address or 127.0.0.1, also when written as one of IPv6. The bytes of each word stand in reverse. */
const LOCAL_HEX_ADDRESS = /^(?:0{24}|0{16}FFFF0{4})?(?:0{8}|0100007F):([0-9A-F]{4})$/
const LISTENS = '0A'

/**
 * Who listens on local ports, as the files of Linux tell. Only a new socket makes it look through all processes. So
 * one that a process shares later with its children may be listed for that process alone.
 */
export class LinuxListeners {
  /** Which processes have each socket, and how often they were looked for. */
  private known = new Map<string, { pids: number[]; searches: number }>()

  readonly read = async (): Promise<Listener[]> => {
    const sockets = [...(await readSockets('tcp')), ...(await readSockets('tcp6'))]
    const previous = this.known
    this.known = new Map()
    const stillOpen = await openSockets([...previous.values()].flatMap(({ pids }) => pids))
    for (const { name } of sockets) {
      const before = previous.get(name)
      if (before?.pids.every(pid => stillOpen.get(pid)!.has(name))) this.known.set(name, before)
    }
    // One may have passed from process to process in the first search. Others belong to processes out of sight.
    const isSettled = ({ name }: Socket) => {
      const socket = this.known.get(name)
      return socket !== undefined && (socket.pids.length > 0 || socket.searches > 1)
    }
    if (!sockets.every(isSettled)) await this.search(sockets)

    const listeners = sockets.flatMap(({ name, port }) =>
      this.known.get(name)!.pids.map(async pid => ({ port, pid, command: await commandName(pid) })),
    )
    return Promise.all(listeners)
  }

  private async search(sockets: readonly Socket[]): Promise<void> {
    const processes = (await readdir('/proc')).filter(name => /^\d+$/.test(name)).map(Number)
    const open = await openSockets(processes)
    for (const { name } of sockets) {
      const pids = processes.filter(pid => open.get(pid)!.has(name))
      this.known.set(name, { pids, searches: (this.known.get(name)?.searches ?? 0) + 1 })
    }
  }
}

/** Listeners come first there, and behind them what may be a hundred thousand connections. */
async function readSockets(protocol: 'tcp' | 'tcp6'): Promise<Socket[]> {
  // An IPv6 file is missing where that is off.
  const table = await open(`/proc/net/${protocol}`).catch(() => null)
  if (!table) return []
  const sockets: Socket[] = []
  let isHeader = true
  for await (const line of table.readLines({ encoding: 'latin1' })) {
    const [, address = '', , state, , , , , , inode] = line.trim().split(/\s+/)
    if (!isHeader && state !== LISTENS) break
    isHeader = false
    const port = LOCAL_HEX_ADDRESS.exec(address)?.[1]
    if (port) sockets.push({ port: Number.parseInt(port, 16), name: `socket:[${inode}]` })
  }
  return sockets
}

/** One process after the other, so that the terminals are served in between. */
async function openSockets(pids: readonly number[]): Promise<Map<number, ReadonlySet<string>>> {
  const open = new Map<number, ReadonlySet<string>>()
  for (const pid of pids) if (!open.has(pid)) open.set(pid, new Set((await readOpenFiles(pid)).files))
  return open
}

const commandName = (pid: number) =>
  readFile(`/proc/${pid}/comm`, 'utf8').then(
    name => name.trim(),
    () => '',
  )

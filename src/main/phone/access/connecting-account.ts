import { fstatSync } from 'node:fs'
import type { Socket } from 'node:net'
import { runProgram } from '../../login-shell/run-command'

const HOST = '(?:127\\.0\\.0\\.1|\\[::ffff:127\\.0\\.0\\.1\\])'
/**
 * Both ends of a connection stand in a row each. Root isn't named. What follows these fields, such as the name of a cgroup, the
 * caller may choose.
 */
const ROW = new RegExp(
  `^\\d+ +\\d+ +${HOST}:(\\d+) +${HOST}:(\\d+) +(?:timer:\\S+ +)?(?:uid:(\\d+) +)?ino:(\\d+) `,
)
/** Two rows for each port that anybody could connect from. */
const MAX_ROWS_BYTES = 32 * 1024 * 1024
const TIMEOUT_MS = 5000
/**
 * With no more open files than it needs to ask the kernel, it can't look up what cgroups are called. Any account can make so many
 * of them that this takes many seconds.
 */
const COMMAND = 'ulimit -n 4; exec ss -tneH state established "$1"'

/** What is known of each connection, by the port that it comes from. */
type Callers = ReadonlyMap<number, Caller>

interface Caller {
  account: number
  /** By which the system knows our end of the connection. */
  inode: number
}

const known = new WeakMap<Socket, Promise<number | null>>()

/**
 * Whether the person connected from this computer, or the system, as which Tailscale's service runs. Any other account could send
 * its headers as well. Only Linux tells whose a connection is.
 */
export async function isFromOwnAccount(socket: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const asked = known.get(socket) ?? connectingAccount(socket)
  known.set(socket, asked)
  const account = await asked
  return account === 0 || account === process.getuid!()
}

/** The account whose program connected; null when that has gone already, or came from where Tailscale never does. */
async function connectingAccount(socket: Socket): Promise<number | null> {
  const { remoteAddress, remotePort = 0, localAddress, localPort = 0 } = socket
  // Another of the loopback addresses could have the port of a connection of somebody else's.
  if (!isHost(remoteAddress) || !isHost(localAddress)) return null
  const caller = (await callersAt(localPort)).get(remotePort)
  // Its port may be somebody else's by now, and nobody hears of its end before all is read that came.
  return caller && caller.inode === inodeOf(socket) ? caller.account : null
}

/** Null for one that has ended. */
function inodeOf(socket: Socket): number | null {
  const { _handle: handle } = socket as Socket & { _handle?: { fd: number } | null }
  return handle ? fstatSync(handle.fd).ino : null
}

const isHost = (address: string | undefined) => /^(?:::ffff:)?127\.0\.0\.1$/i.test(address ?? '')

/** Strangers could have the log filled. */
let hasComplained = false
let reading: Promise<unknown> = Promise.resolve()
/** By the port that is asked for. */
const nextReadings = new Map<number, Promise<Callers>>()

/** Many may connect at once: whoever comes during a reading shares the next one. */
function callersAt(port: number): Promise<Callers> {
  const coming = nextReadings.get(port)
  if (coming) return coming
  const next = reading.then(() => {
    nextReadings.delete(port)
    return readCallers(port)
  })
  reading = next
  nextReadings.set(port, next)
  return next
}

/**
 * Asks the kernel for these connections alone. Anybody can make its table of all of them so long that it takes seconds to read.
 */
async function readCallers(port: number): Promise<Callers> {
  const env = { ...process.env, PATH: `${process.env['PATH']}:/usr/sbin:/sbin` }
  const limits = { env, timeoutMs: TIMEOUT_MS, maxOutputBytes: MAX_ROWS_BYTES }
  const ends = `( sport = :${port} or dport = :${port} )`
  try {
    return callersIn((await runProgram('/bin/sh', ['-c', COMMAND, 'ss', ends], limits)).stdout, port)
  } catch (error) {
    if (!hasComplained) console.error('[phone] whose connections are, nobody tells:', error)
    hasComplained = true
    return new Map()
  }
}

/** Believes only rows whose other end is said to be ours, as it is: what names nobody would otherwise pass for root's. */
export function callersIn(rows: string, port: number, own = process.getuid!()): Callers {
  const accounts = new Map<number, number>()
  const ours = new Map<number, number>()
  for (const row of rows.split('\n')) {
    const fields = ROW.exec(row)
    if (!fields) continue
    const [, from, to, account = 0, inode] = fields
    if (Number(to) === port) accounts.set(Number(from), Number(account))
    else if (Number(account) === own) ours.set(Number(to), Number(inode))
  }
  const callers = new Map<number, Caller>()
  for (const [from, inode] of ours) {
    const account = accounts.get(from)
    if (account !== undefined) callers.set(from, { account, inode })
  }
  return callers
}

import type { Socket } from 'node:net'
import { type CommandFailure, runProgram } from '../../login-shell/run-command'

/** With IPv6, a program may reach this server through either table. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6']
/** 127.0.0.1, as each of them writes it. */
const HOST = '(0000000000000000FFFF0000)?0100007F'
/** One row for each port that anybody could connect from. */
const MAX_ROWS_BYTES = 16 * 1024 * 1024

/** The account behind each connection, by the port that it comes from. */
type Accounts = ReadonlyMap<number, number>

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
  const accounts = await accountsAt(localPort)
  // Its port may have gone to somebody else by now.
  return socket.destroyed ? null : (accounts.get(remotePort) ?? null)
}

const isHost = (address: string | undefined) => /^(?:::ffff:)?127\.0\.0\.1$/i.test(address ?? '')

let reading: Promise<unknown> = Promise.resolve()
/** By the port that is asked for. */
const nextReadings = new Map<number, Promise<Accounts>>()

/** Many may connect at once: whoever comes during a reading shares the next one. */
function accountsAt(port: number): Promise<Accounts> {
  const coming = nextReadings.get(port)
  if (coming) return coming
  const next = reading.then(() => {
    nextReadings.delete(port)
    return readAccounts(port)
  })
  reading = next
  nextReadings.set(port, next)
  return next
}

/** Anybody can make the tables so long that reading them here would hold everybody up, so another program does. */
async function readAccounts(port: number): Promise<Accounts> {
  const rows = `: ${HOST}:.... ${HOST}:${hex(port)} 01 `
  const options = { env: { ...process.env, LC_ALL: 'C' }, maxOutputBytes: MAX_ROWS_BYTES }
  // It also fails where there is only one of the tables, or no such row.
  const { stdout } = await runProgram('grep', ['-Ehs', rows, ...TABLES], options).catch(
    (error: CommandFailure) => error,
  )
  return accountsIn(stdout)
}

/** Reads rows of connections within this computer: what is local there is remote for us. */
export function accountsIn(rows: string): Accounts {
  const found = rows.matchAll(/: \w+:(\w{4}) \w+:\w{4} 01 \S+ \S+ \S+ +(\d+) /g)
  return new Map([...found].map(([, port, account]) => [parseInt(port!, 16), Number(account)]))
}

const hex = (port: number) => port.toString(16).toUpperCase().padStart(4, '0')

import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

/** With IPv6, a program may reach this server through either table. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6']
/** 127.0.0.1, as each of them writes it. */
const HOSTS = ['0100007F', '0000000000000000FFFF00000100007F']
/** More than stands in front of the account. */
const REST_OF_ROW = 100
const accounts = new WeakMap<Socket, Promise<number | null>>()

/**
 * Whether Tailscale's service may stand behind a connection from this computer. Any other account could send its headers
 * as well. Only Linux tells whose a connection is.
 */
export async function mayBeTailscale(socket: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const known = accounts.get(socket) ?? connectingAccount(socket)
  accounts.set(socket, known)
  const account = await known
  return account === 0 || account === process.getuid!()
}

/** The account whose program connected; null when that has gone already, or came from where Tailscale never does. */
async function connectingAccount({
  remoteAddress,
  remotePort,
  localAddress,
  localPort,
}: Socket): Promise<number | null> {
  // Another of the loopback addresses could have the port of a connection of somebody else's.
  if (!isHost(remoteAddress) || !isHost(localAddress)) return null
  return accountIn(await readTables(), remotePort, localPort)
}

const isHost = (address: string | undefined) => /^(?:::ffff:)?127\.0\.0\.1$/i.test(address ?? '')

let reading: Promise<unknown> = Promise.resolve()
let nextReading: Promise<string> | undefined

/** Many may connect at once, and the tables are long then: whoever comes while they are read shares the next reading. */
function readTables(): Promise<string> {
  nextReading ??= reading.then(async () => {
    nextReading = undefined
    const tables = Promise.all(TABLES.map(table => readFile(table, 'latin1').catch(() => '')))
    reading = tables
    return (await tables).join('')
  })
  return nextReading
}

/** Finds the other end of a connection within this computer: what is remote for us is local there. */
export function accountIn(tables: string, remotePort = 0, localPort = 0): number | null {
  for (const host of HOSTS) {
    const end = (port: number) => `${host}:${port.toString(16).toUpperCase().padStart(4, '0')}`
    const row = `: ${end(remotePort)} ${end(localPort)} 01 `
    const start = tables.indexOf(row)
    if (start < 0) continue
    const after = start + row.length
    return Number(tables.slice(after, after + REST_OF_ROW).split(/ +/)[3])
  }
  return null
}

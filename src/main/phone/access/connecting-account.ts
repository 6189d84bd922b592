import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

/** With IPv6, a program may reach this server through either table. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6']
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

/** The account whose program connected; null when that has gone already. */
async function connectingAccount({ remotePort, localPort }: Socket): Promise<number | null> {
  for (const table of TABLES) {
    const rows = await readFile(table, 'utf8').catch(() => '')
    const account = accountIn(rows, remotePort, localPort)
    if (account !== null) return account
  }
  return null
}

/** Finds the other end of a connection within this computer: what is remote for us is local there. */
export function accountIn(table: string, remotePort = 0, localPort = 0): number | null {
  const port = (number: number) => number.toString(16).toUpperCase().padStart(4, '0')
  const row = new RegExp(
    `^ *\\d+: (?:[0-9A-F]{24})?0100007F:${port(remotePort)} (?:[0-9A-F]{24})?0100007F:${port(localPort)} 01 (?:\\S+ +){3}(\\d+) `,
    'm',
  ).exec(table)
  return row ? Number(row[1]) : null
}

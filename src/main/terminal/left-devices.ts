import { closeSync, fstatSync, readdirSync } from 'node:fs'

/**
 * Starts a terminal and closes what was left open for it besides its own descriptor. On macOS, node-pty leaves two of
 * them open for each terminal, and after some 500 no program of the whole Mac would get a terminal any more.
 */
export function closingLeftDevices<Pty extends { fd: number }>(start: () => Pty): Pty {
  const before = openDevices()
  let own: number | undefined
  try {
    const pty = start()
    own = pty.fd
    return pty
  } finally {
    for (const device of openDevices()) if (device !== own && !before.has(device)) closeSync(device)
  }
}

/** Terminals are character devices; files, pipes and connections are not. */
function openDevices(): Set<number> {
  return new Set(readdirSync('/dev/fd').map(Number).filter(isDevice))
}

function isDevice(descriptor: number): boolean {
  try {
    return fstatSync(descriptor).isCharacterDevice()
  } catch {
    // The listing names its own descriptor, too, which is closed by now.
    return false
  }
}

import { readlinkSync, rmdirSync, rmSync } from 'node:fs'
import { lutimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'

const EVERY_MS = 3_600_000

/**
 * Keeps what lies in the system's temporary folder and is still needed: macOS deletes there what nobody touched for three
 * days, and other systems do alike. Answers how to stop.
 */
export function keepTemporary(paths: () => Iterable<string>): () => void {
  const touch = () => {
    for (const path of paths()) void touchPath(path)
  }
  touch()
  const timer = setInterval(touch, EVERY_MS).unref()
  return () => clearInterval(timer)
}

async function touchPath(path: string): Promise<void> {
  const now = new Date()
  try {
    await lutimes(path, now, now)
  } catch (error) {
    // What is gone can't be kept; whoever needs it finds out.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.error('[temporary] Not kept:', error)
  }
}

/**
 * What a browser needs in the temporary folder to hear of the next window: a socket, and beside it a link by which both
 * sides know each other. Nothing where it has no such place.
 */
export function meetingPlace(profileFolder: string): string[] {
  try {
    const socket = readlinkSync(join(profileFolder, 'SingletonSocket'))
    return [socket, join(dirname(socket), 'SingletonCookie'), dirname(socket)]
  } catch {
    return []
  }
}

/** A browser that is killed leaves its meeting place behind. */
export function removeMeetingPlace(profileFolder: string): void {
  const [socket, cookie, folder] = meetingPlace(profileFolder)
  if (!socket || !cookie || !folder) return
  try {
    for (const file of [socket, cookie]) rmSync(file, { force: true })
    rmdirSync(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.error('[temporary] Not removed:', error)
  }
}

import { chmodSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { readFileSync, realpathSync, statSync } from './answering'

/** The file's text; null without one. Fails when it is no text, which would not survive being written again. */
export function readTextFile(path: string): string | null {
  let bytes: Buffer
  try {
    bytes = readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
  return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
}

/**
 * Writes a file of the person's whole or not at all. It keeps its mode, and a symbolic link to it stays one. `mode` is
 * for a new file.
 */
export function replaceFile(path: string, text: string, mode = 0o666): void {
  const existing = statSync(path, { throwIfNoEntry: false })
  if (!existing) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    writeFileSync(path, text, { mode })
    return
  }
  const target = realpathSync(path)
  const temporary = `${target}.${process.pid}.tmp`
  try {
    writeFileSync(temporary, text, { mode: 0o600 })
    chmodSync(temporary, existing.mode & 0o7777)
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

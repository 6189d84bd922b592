import { readdir } from 'node:fs/promises'
import { inTime } from '../../disk/in-time'

/** Folders seldom come, and a chat is read every second. */
const KNOWN_MS = 10_000

/** The folders such as `@types` in a session's folder. Everywhere else, an @ before a path mentions the file. */
export class AtFolders {
  private readonly known = new Map<string, { at: number; reading: Promise<string[]> }>()

  of(folder: string): Promise<string[]> {
    for (const [old, { at }] of this.known) if (Date.now() - at >= KNOWN_MS) this.known.delete(old)
    const known = this.known.get(folder)
    if (known) return known.reading
    const reading = inTime(folder, () => readdir(folder)).then(
      names => names?.filter(name => name.startsWith('@')) ?? [],
      () => [],
    )
    this.known.set(folder, { at: Date.now(), reading })
    return reading
  }
}

/*
 * Keeps a window's bounds in a JSON file, where `read` falls back to the first place if the file
 * is missing or unusable, and `keep` only logs a failed write.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'

const NUMBERS = ['left', 'top', 'width', 'height'] as const

/** Where a window last stood, and whether it was maximised. */
export class WindowPlace {
  private readonly file: string

  constructor(
    folder: string,
    name: string,
    /** Where it opens for the first time. */
    private readonly first: Protocol.Browser.Bounds,
  ) {
    this.file = join(folder, name)
  }

  read(): Protocol.Browser.Bounds {
    try {
      const place = JSON.parse(readFileSync(this.file, 'utf8'))
      // `left` and `top` may be negative, as on a screen to the left of the main one. For a file
      // with "null" the lookup throws, which ends in the same fallback.
      if (!NUMBERS.every(name => Number.isSafeInteger(place[name])) || !(place.width > 0 && place.height > 0))
        return this.first
      const { left, top, width, height, isMaximised } = place
      return { left, top, width, height, ...(isMaximised === true && { windowState: 'maximized' }) }
    } catch {
      return this.first
    }
  }

  keep({ windowState, ...rectangle }: Protocol.Browser.Bounds): void {
    const place = JSON.stringify({ ...rectangle, isMaximised: windowState === 'maximized' })
    try {
      // Written beside and then renamed, so an interrupted write leaves the previous place intact.
      writeFileSync(`${this.file}.new`, place)
      renameSync(`${this.file}.new`, this.file)
    } catch (error) {
      console.error("[window] A window's place was not kept:", error)
    }
  }
}

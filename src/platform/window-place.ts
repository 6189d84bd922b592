import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'

/** Where the first start puts it. */
const FIRST_PLACE: Protocol.Browser.Bounds = { width: 1200, height: 800 }
const NUMBERS = ['left', 'top', 'width', 'height'] as const

/** Where the main window stood when Orvane last ran, and whether it was maximised. */
export class WindowPlace {
  private readonly file: string

  constructor(folder: string) {
    this.file = join(folder, 'window.json')
  }

  read(): Protocol.Browser.Bounds {
    try {
      const place = JSON.parse(readFileSync(this.file, 'utf8'))
      if (!NUMBERS.every(name => Number.isSafeInteger(place[name])) || !(place.width > 0 && place.height > 0))
        return FIRST_PLACE
      const { left, top, width, height, isMaximised } = place
      return { left, top, width, height, ...(isMaximised === true && { windowState: 'maximized' }) }
    } catch {
      return FIRST_PLACE
    }
  }

  keep({ windowState, ...rectangle }: Protocol.Browser.Bounds): void {
    const place = JSON.stringify({ ...rectangle, isMaximised: windowState === 'maximized' })
    try {
      writeFileSync(`${this.file}.new`, place)
      renameSync(`${this.file}.new`, this.file)
    } catch (error) {
      console.error("[window] The main window's place was not kept:", error)
    }
  }
}

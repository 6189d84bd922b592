import { Console } from 'node:console'
import { closeSync, fstatSync, openSync, renameSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { Writable } from 'node:stream'

const MOST_BYTES = 5_000_000

/** What is said in the console from now on is for developers, and stands in a file of this folder. */
export function logToFile(folder: string): void {
  const file = new LogFile(join(folder, 'orvane.log'))
  const stream = new Writable({
    decodeStrings: false,
    write: (text, _encoding, done) => {
      file.write(text)
      done()
    },
  })
  globalThis.console = new Console(stream)
  // Node.js would print these itself.
  process.removeAllListeners('warning').on('warning', warning => console.warn(warning))
}

/** What was last said, each with its time. Beside it lies what was said before, up to as much again. */
export class LogFile {
  private file: number | undefined
  private size = 0

  constructor(
    private readonly path: string,
    private readonly mostBytes = MOST_BYTES,
  ) {}

  /** At once, or the last words before a crash would be missing. */
  write(text: string): void {
    try {
      if (this.file !== undefined && this.size > this.mostBytes) this.setAside(this.file)
      this.file ??= this.open()
      this.size += writeSync(this.file, `${new Date().toISOString()} ${text}`)
    } catch {
      // On a full disk there is nobody to tell.
    }
  }

  private open(): number {
    const file = openSync(this.path, 'a', 0o600)
    this.size = fstatSync(file).size
    return file
  }

  private setAside(file: number): void {
    this.file = undefined
    closeSync(file)
    renameSync(this.path, `${this.path}.before`)
  }
}

import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const DISCOVERY_FILE = 'control-api.json'

export interface Discovery {
  url: string
  mcpUrl: string
  token: string
}

/** Tells this person's scripts where the API listens, and its token. Nobody else may read it. */
export class DiscoveryFile {
  readonly path: string

  constructor(folder: string) {
    this.path = join(folder, DISCOVERY_FILE)
  }

  write({ url, mcpUrl, token }: Discovery): void {
    const text = `${JSON.stringify({ url, mcpUrl, token, pid: process.pid }, null, 2)}\n`
    const temporary = `${this.path}.${process.pid}.tmp`
    try {
      mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 })
      rmSync(temporary, { force: true })
      // A file that stands there already may be open to others: it must never hold the token.
      writeFileSync(temporary, text, { mode: 0o600, flag: 'wx' })
      renameSync(temporary, this.path)
    } catch (error) {
      rmSync(temporary, { force: true })
      console.error('[control-api] could not write discovery file:', error)
    }
  }

  /** Leaves the file of another Orvane that shares the folder. */
  remove(): void {
    try {
      if (JSON.parse(readFileSync(this.path, 'utf8')).pid === process.pid) rmSync(this.path)
    } catch {
      // There is none, or it isn't ours.
    }
  }
}

import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { systemReason } from '../../../platform/cannot-start'
import { readRecordFile } from '../../disk/regular-file'
import { replaceFile } from '../../disk/replace-file'

const DISCOVERY_FILE = 'control-api.json'
const HEADERS_SCRIPT = 'claude-headers'
const MAX_BYTES = 10_000

/** Once Orvane has ended, somebody else may listen on its port: they get no token. */
const PRINT_HEADERS = `#!/bin/sh
# Prints the headers with which Claude Code reaches Orvane, as long as that runs.
known() { sed -n 's/^ *"'"$1"'": "*\\([^",]*\\).*/\\1/p' "\${0%/*}/${DISCOVERY_FILE}"; }
kill -0 "$(known pid)" &&
  printf '{"Authorization": "Bearer %s", "X-Caller-Session": "%s"}\\n' "$(known token)" "$ORVANE_SESSION_ID"
`

export interface Discovery {
  url: string
  mcpUrl: string
  token: string
}

/** Tells this person's scripts where the API listens, and its token. Nobody else may read it. */
export class DiscoveryFile {
  readonly path: string
  readonly headersScript: string

  constructor(folder: string) {
    this.path = join(folder, DISCOVERY_FILE)
    this.headersScript = join(folder, HEADERS_SCRIPT)
  }

  /** Answers why it could not be written, if so. */
  write({ url, mcpUrl, token }: Discovery): string | undefined {
    const text = `${JSON.stringify({ url, mcpUrl, token, pid: process.pid }, null, 2)}\n`
    const temporary = `${this.path}.${process.pid}.tmp`
    try {
      mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 })
      rmSync(temporary, { force: true })
      // A file that stands there already may be open to others: it must never hold the token.
      writeFileSync(temporary, text, { mode: 0o600, flag: 'wx' })
      renameSync(temporary, this.path)
      replaceFile(this.headersScript, PRINT_HEADERS, 0o700)
      return undefined
    } catch (error) {
      console.error('[control-api] could not write discovery file:', error)
      return systemReason(error as Error)
    } finally {
      // Where the folder is no folder, there is nothing to remove either.
      if (existsSync(temporary)) rmSync(temporary)
    }
  }

  /** Leaves the file of another Orvane that shares the folder. */
  remove(): void {
    try {
      if (readRecordFile(this.path, MAX_BYTES)?.['pid'] === process.pid) rmSync(this.path)
    } catch (error) {
      console.error('[control-api] could not remove discovery file:', error)
    }
  }
}

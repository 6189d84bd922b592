import { statSync } from 'node:fs'
import type { TranscriptReadResult } from '../transcript-reading'
import { opencodeMeta } from './metadata'
import { readSession } from './store'
import { opencodeTurns } from './turns'

/** After this long without a write, another one can't bear the same time, however coarse the file system's clock. */
const SETTLED_MS = 1_000

/** What was read of one OpenCode session so far. */
export class OpencodeReading {
  readonly agent = 'opencode'
  private answer: TranscriptReadResult | null = null
  private signature: string | undefined
  /** The state of the store's files at the last read, once they had settled. */
  private files: string | null = null

  constructor(readonly id: string) {}

  read(store: string | null): TranscriptReadResult | null {
    // Asking the store itself takes milliseconds, more the longer the session is.
    const files = store === null ? null : settledFiles(store)
    if (this.answer && files !== null && files === this.files) return this.answer

    const session = readSession(store, this.id, this.signature)
    this.files = files
    if (session.kind === 'unchanged') return this.answer
    if (session.kind !== 'session') return null
    const { messages, end, signature } = session
    const turns = opencodeTurns(messages, end)
    const meta = opencodeMeta(messages, end)
    this.signature = signature
    this.answer = { turns, truncated: false, changed: false, meta }
    return { ...this.answer, changed: true }
  }
}

/** Tells one state of the store's files from another; null while they are being written. */
function settledFiles(store: string): string | null {
  // New records go to the log beside the store first.
  const files = [store, `${store}-wal`].map(path => statSync(path, { throwIfNoEntry: false }))
  const written = Math.max(...files.map(file => file?.mtimeMs ?? 0))
  if (Date.now() - written < SETTLED_MS) return null
  return files.map(file => file && `${file.ino}:${file.size}:${file.mtimeMs}`).join(' ')
}

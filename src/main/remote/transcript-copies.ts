import { constants } from 'node:fs'
import { mkdir, open, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { groupBy } from '../../shared/group-by'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { isValidRemoteHost } from '../../shared/remote/host-name'
import { isValidTmuxName, remoteTmuxSessionFor } from '../../shared/remote/tmux'
import type { KeptConnections } from './kept-connections'
import { readSyncFrames, type SyncFrame, type SyncRow, syncScript } from './sync-script'
import { newSentinel } from './tmux-sessions'

const TICK_MS = 1500
const RUN_TIMEOUT_MS = 20_000
/** So much of each conversation is asked for at once; less on a slow line. */
const MAX_CHUNK_BYTES = 4 * 1024 * 1024
const MIN_CHUNK_BYTES = 16 * 1024
/** A run that is quicker leaves room for more. */
const QUICK_RUN_MS = 5000
const MAX_ANSWER_CHUNKS = 64
const SESSION_ID = /^[A-Za-z0-9-]{1,64}$/

export interface RemoteSession {
  sessionId: string
  target: RemoteTarget
}

type Conversation = RemoteTarget['conversation'] | null

interface TranscriptCopiesDependencies {
  folder: string
  connections: Pick<KeptConnections, 'run'>
  /** Those that are connected. */
  sessions(): RemoteSession[]
  /** Another conversation runs in the session's pane, or none any more. */
  onConversation(sessionId: string, conversation: Conversation): void
  /** A host has answered what it was asked at that time. `silentSince`: it didn't for a while; 0 when it did. */
  onAnswer(host: string, askedAt: number, silentSince: number): void
  tickMs?: number
  runTimeoutMs?: number
}

interface Copy {
  conversation: string | null
  /** How much of the host's file it holds. */
  offset: number
}

interface Host {
  isBusy: boolean
  chunkBytes: number
  /** When it last failed to answer, the first time; 0 while it answers. */
  silentSince: number
}

/**
 * Copies the conversations of agents on other machines, so that they are read as those of this one. Each round asks every
 * host that has connected sessions for what is new.
 */
export class TranscriptCopies {
  private readonly copies = new Map<string, Copy>()
  private readonly hosts = new Map<string, Host>()
  /** By conversation, the session that it belongs to: every reading of a transcript asks. */
  private readonly owners = new Map<string, string>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly deps: TranscriptCopiesDependencies) {}

  start(stored: readonly RemoteSession[]): void {
    for (const { sessionId, target } of stored) this.remember(sessionId, target.conversation?.id)
    this.timer = setInterval(() => void this.tick(), this.deps.tickMs ?? TICK_MS)
    this.timer.unref()
  }

  stop(): void {
    clearInterval(this.timer)
  }

  /** Where a conversation is read, whether or not it is there yet; undefined for those of this machine. */
  readonly fileFor = (conversation: string): string | undefined => {
    const sessionId = this.owners.get(conversation)
    return sessionId && this.pathOf(sessionId)
  }

  /** The session was closed for good. */
  forget(sessionId: string): void {
    this.copies.delete(sessionId)
    this.remember(sessionId, undefined)
    rm(this.pathOf(sessionId), { force: true }).catch(error =>
      console.error('[remote] A copied conversation is left:', error),
    )
  }

  async tick(): Promise<void> {
    const byHost = groupBy(this.deps.sessions(), ({ target }) => target.host)
    await Promise.all([...byHost].map(([host, sessions]) => this.syncHost(host, sessions)))
  }

  private async syncHost(name: string, sessions: RemoteSession[]): Promise<void> {
    const host = this.hosts.get(name) ?? { isBusy: false, chunkBytes: MAX_CHUNK_BYTES, silentSince: 0 }
    this.hosts.set(name, host)
    if (host.isBusy || !isValidRemoteHost(name)) return
    host.isBusy = true
    try {
      await this.copyNews(name, host, sessions)
    } catch (error) {
      console.error(`[remote] The conversations on ${name} could not be copied:`, error)
    } finally {
      host.isBusy = false
    }
  }

  private async copyNews(name: string, host: Host, sessions: RemoteSession[]): Promise<void> {
    const rows = (await Promise.all(sessions.map(session => this.rowOf(session)))).filter(row => row !== null)
    if (rows.length === 0) return
    const sentinel = newSentinel('SYNC')
    const startedAt = Date.now()
    const answer = await this.deps.connections.run(name, syncScript(rows, sentinel, host.chunkBytes), {
      timeoutMs: this.deps.runTimeoutMs ?? RUN_TIMEOUT_MS,
      maxOutputBytes: MAX_ANSWER_CHUNKS * MAX_CHUNK_BYTES,
    })
    if (!answer.ok) {
      // All that came was thrown away, and would not come sooner the next time.
      if (answer.why === 'time') host.chunkBytes = Math.max(host.chunkBytes / 4, MIN_CHUNK_BYTES)
      if (answer.why === 'lost') host.silentSince ||= startedAt
      return
    }
    if (Date.now() - startedAt < QUICK_RUN_MS)
      host.chunkBytes = Math.min(host.chunkBytes * 2, MAX_CHUNK_BYTES)
    this.deps.onAnswer(name, startedAt, host.silentSince)
    host.silentSince = 0
    const wanted = new Set(rows.map(({ sessionId }) => sessionId))
    for (const frame of readSyncFrames(answer.output, sentinel, wanted)) {
      // It may have been closed meanwhile.
      if (this.copies.has(frame.sessionId)) await this.apply(frame)
    }
  }

  private async rowOf({ sessionId, target }: RemoteSession): Promise<SyncRow | null> {
    const tmux = remoteTmuxSessionFor(target, sessionId)
    if (!isValidTmuxName(tmux.name) || !SESSION_ID.test(sessionId)) return null
    const copy = this.copies.get(sessionId) ?? (await this.copyOnDisk(sessionId, target))
    this.copies.set(sessionId, copy)
    return { sessionId, tmux, known: copy.conversation, offset: copy.offset }
  }

  /** What an earlier run of Orvane has copied. */
  private async copyOnDisk(sessionId: string, { conversation }: RemoteTarget): Promise<Copy> {
    const file = conversation && (await stat(this.pathOf(sessionId)).catch(() => null))
    return { conversation: conversation?.id ?? null, offset: file ? file.size : 0 }
  }

  private async apply({ sessionId, conversation, offset, bytes }: SyncFrame): Promise<void> {
    const copy = this.copies.get(sessionId)!
    if (conversation !== copy.conversation) {
      await this.write(sessionId, 0, NOTHING)
      Object.assign(copy, { conversation, offset: 0 })
      this.remember(sessionId, conversation)
      this.deps.onConversation(
        sessionId,
        conversation === null ? null : { agent: 'claude', id: conversation },
      )
    }
    if (conversation === null || (offset !== copy.offset && offset !== 0)) return
    if (offset === copy.offset && bytes.length === 0) return
    await this.write(sessionId, offset, bytes)
    copy.offset = offset + bytes.length
  }

  private async write(sessionId: string, offset: number, bytes: Buffer): Promise<void> {
    const path = this.pathOf(sessionId)
    await mkdir(this.deps.folder, { recursive: true, mode: 0o700 })
    const file = await open(path, constants.O_RDWR | constants.O_CREAT, 0o600)
    try {
      await file.truncate(offset)
      // A disk that is nearly full takes a part first, and refuses only the rest.
      for (let done = 0; done < bytes.length; ) {
        done += (await file.write(bytes, done, bytes.length - done, offset + done)).bytesWritten
      }
    } finally {
      await file.close()
    }
    // It was closed while this was written.
    if (!this.copies.has(sessionId)) await rm(path, { force: true })
  }

  private remember(sessionId: string, conversation: string | null | undefined): void {
    for (const [known, owner] of this.owners) if (owner === sessionId) this.owners.delete(known)
    if (conversation) this.owners.set(conversation, sessionId)
  }

  private pathOf(sessionId: string): string {
    return join(this.deps.folder, `${sessionId.replace(/[^A-Za-z0-9-]/g, '')}.jsonl`)
  }
}

const NOTHING = Buffer.alloc(0)

import { constants, statSync } from 'node:fs'
import { mkdir, open, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { canResume } from '../../../shared/agents'
import { commandIn, isQuotable } from '../../../shared/commands/agent-folder'
import { withPreparationsOnly } from '../../../shared/commands/preparations'
import { resumeCommand } from '../../../shared/commands/resume-command'
import { startsAgent } from '../../../shared/commands/starts-agent'
import { groupBy } from '../../../shared/group-by'
import type { RemoteTarget } from '../../../shared/records/workspaces'
import { isValidRemoteHost } from '../../../shared/remote/host-name'
import { isValidTmuxName, remoteTmuxSessionFor } from '../../../shared/remote/tmux'
import { newSentinel } from '../ssh/host-script'
import type { KeptConnections } from '../ssh/kept-connections'
import { readSyncFrames, type SyncFrame, type SyncRow, syncScript } from './sync-script'

const TICK_MS = 1500
/** How often a host is asked on whose sessions nothing happens. Each time costs it a login shell. */
const IDLE_MS = 10_000
/** An agent that is only just starting is nowhere to be found for so long. */
const STARTING_MS = 5000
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

export interface ConnectedSession extends RemoteSession {
  /** The process that it runs below, where there is no tmux. */
  hostPid: number | null
  /** When it last printed anything, or something was typed there. */
  busyAt: number
}

type Conversation = NonNullable<RemoteTarget['conversation']>

interface TranscriptCopiesDependencies {
  folder: string
  connections: Pick<KeptConnections, 'run'>
  /** Those that are connected. */
  sessions(): ConnectedSession[]
  /** An agent that was started there at that time has this conversation. */
  onConversation(sessionId: string, conversation: Conversation, startedAt: number): void
  /** `startOf` answers something else for the session. */
  onStartChanged(sessionId: string): void
  /** A host has answered what it was asked at that time. `silentSince`: it didn't for a while; 0 when it did. */
  onAnswer(host: string, askedAt: number, silentSince: number): void
  tickMs?: number
  runTimeoutMs?: number
}

interface Copy {
  /** The one that the session's agent has, or had. */
  conversation: string | null
  /** The process of the session's latest agent, and when that was started; 0 before there was one. */
  pid: number
  startedAt: number
  /** How much of the host's file it holds. */
  offset: number
  /** Since when no agent is found there; 0 while there is one, or while that isn't known. */
  withoutAgentSince: number
}

interface Host {
  isBusy: boolean
  askedAt: number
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

  /** How the session begins, should it have to begin anew on its host: an agent goes on with its conversation. */
  startOf(sessionId: string, target: RemoteTarget): RemoteTarget {
    const { conversation, command = '' } = target
    const copy = this.copies.get(sessionId)
    const size = copy?.offset ?? statSync(this.pathOf(sessionId), { throwIfNoEntry: false })?.size ?? 0
    // Whoever ended an agent that they had started by hand doesn't need it again.
    const isWanted = !copy?.withoutAgentSince || startsAgent(command)
    if (!conversation || !canResume(conversation.agent, conversation.id) || size === 0 || !isWanted)
      return target
    return { ...target, command: commandToGoOn(conversation, conversation.command ?? command) }
  }

  /** The agent whose conversation the session has is gone. */
  hasAgentEnded(sessionId: string): boolean {
    const { conversation = null, withoutAgentSince = 0 } = this.copies.get(sessionId) ?? {}
    return conversation !== null && withoutAgentSince > 0 && Date.now() - withoutAgentSince >= STARTING_MS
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

  private async syncHost(name: string, sessions: ConnectedSession[]): Promise<void> {
    const host = this.hosts.get(name) ?? newHost()
    this.hosts.set(name, host)
    if (host.isBusy || !isValidRemoteHost(name) || !this.mayHaveNews(host, sessions)) return
    host.isBusy = true
    host.askedAt = Date.now()
    try {
      await this.copyNews(name, host, sessions)
    } catch (error) {
      console.error(`[remote] The conversations on ${name} could not be copied:`, error)
    } finally {
      host.isBusy = false
    }
  }

  private mayHaveNews({ askedAt, silentSince }: Host, sessions: readonly ConnectedSession[]): boolean {
    if (silentSince > 0 || Math.abs(Date.now() - askedAt) >= IDLE_MS) return true
    return sessions.some(({ sessionId, busyAt }) => {
      const copy = this.copies.get(sessionId)
      return (
        busyAt + STARTING_MS >= askedAt ||
        !copy ||
        (copy.conversation !== null && copy.withoutAgentSince === 0)
      )
    })
  }

  private async copyNews(name: string, host: Host, sessions: ConnectedSession[]): Promise<void> {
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

  private async rowOf({ sessionId, target, hostPid }: ConnectedSession): Promise<SyncRow | null> {
    const tmux = remoteTmuxSessionFor(target, sessionId)
    if (!isValidTmuxName(tmux.name) || !SESSION_ID.test(sessionId)) return null
    const copy = this.copies.get(sessionId) ?? (await this.copyOnDisk(sessionId, target))
    this.copies.set(sessionId, copy)
    return { sessionId, place: hostPid ?? tmux, known: copy.conversation, offset: copy.offset }
  }

  /** What an earlier run of Orvane has copied. */
  private async copyOnDisk(sessionId: string, { conversation }: RemoteTarget): Promise<Copy> {
    const file = conversation && (await stat(this.pathOf(sessionId)).catch(() => null))
    return {
      conversation: conversation?.id ?? null,
      pid: 0,
      startedAt: 0,
      offset: file ? file.size : 0,
      withoutAgentSince: 0,
    }
  }

  private async apply({
    sessionId,
    conversation,
    folder,
    pid,
    age,
    offset,
    bytes,
  }: SyncFrame): Promise<void> {
    const copy = this.copies.get(sessionId)!
    const before = startingFrom(copy)
    if (conversation === null) {
      copy.withoutAgentSince ||= Date.now()
    } else {
      copy.withoutAgentSince = 0
      const isOtherAgent = pid !== copy.pid
      if (isOtherAgent) Object.assign(copy, { pid, startedAt: Date.now() - age * 1000 })
      const isOther = conversation !== copy.conversation
      if (isOther) await this.begin(sessionId, copy, conversation)
      const found = { agent: 'claude' as const, id: conversation, ...(folder && { folder }) }
      if (isOther || isOtherAgent) this.deps.onConversation(sessionId, found, copy.startedAt)
      if (offset === copy.offset ? bytes.length > 0 : offset === 0) {
        await this.write(sessionId, offset, bytes)
        copy.offset = offset + bytes.length
      }
    }
    if (startingFrom(copy) !== before) this.deps.onStartChanged(sessionId)
  }

  private async begin(sessionId: string, copy: Copy, conversation: string): Promise<void> {
    await this.write(sessionId, 0, NOTHING)
    Object.assign(copy, { conversation, offset: 0 })
    this.remember(sessionId, conversation)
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

const newHost = (): Host => ({ isBusy: false, askedAt: 0, chunkBytes: MAX_CHUNK_BYTES, silentSince: 0 })

/** What brings a host's agent back with its conversation, by the command that the session began with. */
function commandToGoOn({ agent, id, folder = '' }: Conversation, command: string): string {
  const resume = withPreparationsOnly(resumeCommand(agent, id, command))
  return isQuotable(folder) ? commandIn(folder, resume) : resume
}

/** All that decides how a session begins anew. */
const startingFrom = ({ conversation, pid, offset, withoutAgentSince }: Copy) =>
  `${conversation} ${pid} ${offset > 0} ${withoutAgentSince > 0}`

/*
 * Turns the files that hook scripts leave in a folder into typed events. A directory watcher and a
 * timer both call `drain`, which lists the files by age, takes each one out of the folder and
 * passes its content to `dispatch`. That picks the reading by the envelope's source and emits the
 * result synchronously. One flag, `draining`, keeps two drains from working on the same files at
 * once.
 */
import { EventEmitter } from 'node:events'
import { type FSWatcher, mkdirSync, watch } from 'node:fs'
import { lstat, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, parseRecord } from '../../disk/json-record'
import type { AgentHookEvent, AgentHookEventKind } from './agent-hook-event'

/**
 * The sweep also runs while the watcher works: it comes back for files that were unfinished, were
 * beyond the limit of a drain, or arrived while another drain was running.
 */
const SWEEP_INTERVAL_MS = 1_000
/**
 * Counts the files that were taken, whether or not an event came of them; empty and unfinished
 * ones don't count.
 */
const MAX_FILES_PER_DRAIN = 200
/** A script has written its file whole by then, or never will. */
const UNFINISHED_MS = 5_000
/**
 * Cuts only the answers of Codex; the details from Claude Code are passed on at full length.
 */
const DETAIL_MAX = 200

const CLAUDE_EVENT_MAP: Readonly<Record<string, AgentHookEventKind>> = {
  SessionStart: 'session-start',
  UserPromptSubmit: 'turn-start',
  Stop: 'turn-end',
  PermissionRequest: 'permission',
  Notification: 'notification',
  SessionEnd: 'session-end',
}

interface AgentHookBridgeEvents {
  'agent-event': [event: AgentHookEvent]
  'claude-statusline': [payload: JsonRecord]
}

interface SpoolFile {
  path: string
  modified: number
}

/** Hears what the hook scripts leave in the spool. Each file is deleted before it is told, so nothing is told twice. */
export class AgentHookBridge extends EventEmitter<AgentHookBridgeEvents> {
  private watcher: FSWatcher | undefined
  private timer: NodeJS.Timeout | undefined
  private draining = false

  constructor(
    private readonly spoolDir: string,
    private readonly now: () => number = Date.now,
  ) {
    super()
  }

  start(): void {
    try {
      mkdirSync(this.spoolDir, { recursive: true, mode: 0o700 })
    } catch (error) {
      console.error('[AgentHookBridge] Cannot create spool directory:', error)
      // Without the folder there is nothing to watch or sweep, so neither is set up.
      return
    }
    try {
      this.watcher = watch(this.spoolDir, () => void this.drain())
      // `watch` can throw at once or emit "error" later, and both end in `watchFailed`. An "error"
      // without a listener would be thrown.
      this.watcher.on('error', this.watchFailed)
    } catch (error) {
      this.watchFailed(error)
    }
    this.timer = setInterval(() => void this.drain(), SWEEP_INTERVAL_MS)
    // Takes what was left before the start, for which the watcher reports nothing.
    void this.drain()
  }

  /**
   * Ends the triggers only; a drain that is under way runs to its end and may still emit.
   */
  stop(): void {
    this.watcher?.close()
    clearInterval(this.timer)
  }

  /** Tells what is in the spool now, the oldest first. */
  async drain(): Promise<void> {
    // The second caller returns at once, so its promise doesn't mean that the spool has been read.
    if (this.draining) return
    this.draining = true
    try {
      let told = 0
      for (const file of await this.files()) {
        const envelope = await this.take(file)
        if (envelope === undefined) continue
        this.dispatch(envelope)
        // The rest keeps its place by age and is told by later drains.
        if (++told === MAX_FILES_PER_DRAIN) break
      }
    } catch (error) {
      console.error('[AgentHookBridge] Drain failed:', error)
    } finally {
      this.draining = false
    }
  }

  /**
   * An arrow function, because it is handed to the watcher as a bare callback and needs `this`.
   * The timer is left alone and goes on draining.
   */
  private readonly watchFailed = (error: unknown) => {
    console.error('[AgentHookBridge] Directory watch unavailable, falling back to polling:', error)
    this.watcher?.close()
  }

  private async files(): Promise<SpoolFile[]> {
    const names = await readdir(this.spoolDir).catch(error => {
      // A missing folder counts as empty; other errors end in the `catch` of `drain`.
      if (error.code === 'ENOENT') return []
      throw error
    })
    const files = names
      .filter(name => name.startsWith('ev-'))
      .map(async name => {
        const path = join(this.spoolDir, name)
        // A file can vanish after it was listed, which gives null here. `lstat` doesn't follow
        // links, so a symbolic link is no file either.
        const status = await lstat(path).catch(() => null)
        // Whoever reads a named pipe waits for ever.
        return status?.isFile() ? [{ path, modified: status.mtimeMs }] : []
      })
    return (await Promise.all(files)).flat().sort((one, other) => one.modified - other.modified)
  }

  /** The file's content, which is gone from the spool then; undefined while there is none to tell. */
  private async take({ path, modified }: SpoolFile): Promise<unknown> {
    const text = await readFile(path, 'utf8').catch(() => '')
    // An empty file stays, however old it is; a script may have made it and not written yet. One
    // that can't be read is treated likewise.
    if (text === '') return undefined
    let envelope: unknown
    try {
      envelope = JSON.parse(text)
    } catch {
      // JSON that doesn't parse is taken for half written. At an age of exactly 5000 ms it still
      // stays, beyond that it is deleted untold.
      if (this.now() - modified > UNFINISHED_MS) await remove(path)
      return undefined
    }
    // If the file can't be deleted its content is withheld, otherwise each sweep would tell it
    // once more.
    return (await remove(path)) ? envelope : undefined
  }

  private dispatch(envelope: unknown): void {
    try {
      // By now the file is gone, so content of another shape is dropped for good.
      if (!isRecord(envelope) || !isRecord(envelope['orvane']) || !isRecord(envelope['payload'])) return
      const { payload } = envelope
      const { source, session } = envelope['orvane']
      if (source === 'claude-statusline') this.emit('claude-statusline', payload)
      const event =
        source === 'claude-hook'
          ? claudeEvent(payload)
          : source === 'codex-notify'
            ? codexEvent(payload)
            : null
      // Without a session the key is left out altogether. `at` below is the time of reading, not
      // that of the file.
      const startedIn = session ? text('startedIn', session) : {}
      if (event) this.emit('agent-event', { ...event, ...startedIn, at: this.now() })
    } catch (error) {
      // Listeners run inside `emit`, so what they throw lands here and the drain goes on with the
      // next file.
      console.error('[AgentHookBridge] Failed to dispatch event:', error)
    }
  }
}

type Told = Omit<AgentHookEvent, 'at'>

function claudeEvent(payload: JsonRecord): Told | null {
  const name = payload['hook_event_name']
  // `hasOwn` keeps inherited names out: "constructor" would otherwise yield a function, which is
  // truthy.
  const kind = typeof name === 'string' && Object.hasOwn(CLAUDE_EVENT_MAP, name) && CLAUDE_EVENT_MAP[name]
  if (!kind) return null
  return {
    tool: 'claude',
    kind,
    ...text('cliSessionId', payload['session_id']),
    ...text('cwd', payload['cwd']),
    ...text('beganBy', payload['source']),
    ...text('detail', payload[kind === 'permission' ? 'tool_name' : 'message']),
  }
}

function codexEvent(payload: JsonRecord): Told | null {
  // A payload without a type counts as a finished turn.
  if ((payload['type'] ?? 'agent-turn-complete') !== 'agent-turn-complete') return null
  const answer = payload['last-assistant-message']
  if (isTitle(answer)) return null
  return {
    tool: 'codex',
    kind: 'turn-end',
    ...text('cliSessionId', payload['thread-id']),
    ...text('cwd', payload['cwd']),
    ...text('detail', typeof answer === 'string' ? answer.slice(0, DETAIL_MAX) : undefined),
  }
}

/** Codex names each conversation in another one, which nobody sees, and tells of that, too. */
function isTitle(answer: unknown): boolean {
  const record = typeof answer === 'string' ? parseRecord(answer) : null
  // Only a sole key counts: `{"title": "Mend it"}` is dropped, while a second key makes the joined
  // text differ and the answer is told.
  return record !== null && Object.keys(record).join() === 'title'
}

/**
 * Gives an object to spread, so that a value which is no string leaves no key behind, not even an
 * undefined one.
 */
function text<Name extends string>(name: Name, value: unknown): Partial<Record<Name, string>> {
  return typeof value === 'string' ? ({ [name]: value } as Record<Name, string>) : {}
}

/** What stays would be told again each time. */
function remove(path: string): Promise<boolean> {
  // With `force`, a file that is already gone counts as removed.
  return rm(path, { force: true }).then(
    () => true,
    () => false,
  )
}

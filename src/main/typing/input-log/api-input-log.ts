import { SafeFile } from '../../../platform/safe-file'
import { foldWords } from '../../../shared/conversation/own-words'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { isRecord } from '../../disk/json-record'
import { type ApiInput, inputHash, markApiTurns, type NameOf } from './mark-api-turns'

const MAX_PER_SESSION = 200
const SAVE_DELAY_MS = 500
const MAX_NAME_CHARACTERS = 120
const MAX_CLIENT_CHARACTERS = 60

interface InputOrigin {
  /** The session that it came from. */
  callerId?: string | undefined
  callerName?: string | undefined
  client?: string | undefined
}

/** Tells that a text was typed and sent, by whom, and when the typing began. */
export type NoteApiInput = (
  sessionId: string,
  text: string,
  origin: { caller?: string | undefined; client?: string | undefined },
  at: number,
) => void

/**
 * Remembers what was typed into each session by others than the person, so that the chat can tell it apart. Of the texts
 * it keeps only a hash.
 */
export class ApiInputLog {
  private readonly sessions = new Map<string, ApiInput[]>()
  private readonly file: SafeFile | null
  private saveTimer: NodeJS.Timeout | undefined

  /** Without a path, nothing outlasts the application. */
  constructor(
    path: string | null,
    private readonly now: () => number = Date.now,
  ) {
    this.file = path === null ? null : new SafeFile(path)
    for (const [id, inputs] of readSessions(this.file)) this.sessions.set(id, inputs)
  }

  note(sessionId: string, text: string, origin: InputOrigin, at = this.now()): void {
    if (foldWords(text) === '') return
    const { callerId, callerName, client } = origin
    const isOther = callerId !== sessionId
    const input: ApiInput = {
      h: inputHash(text),
      at,
      ...(callerId && isOther && { from: callerId }),
      ...(callerName && isOther && { fromName: callerName.slice(0, MAX_NAME_CHARACTERS) }),
      ...(client && { client: client.slice(0, MAX_CLIENT_CHARACTERS) }),
    }
    this.sessions.set(sessionId, [...this.entries(sessionId), input].slice(-MAX_PER_SESSION))
    this.scheduleSave()
  }

  entries(sessionId: string): readonly ApiInput[] {
    return this.sessions.get(sessionId) ?? []
  }

  /** The turns of the session's conversation, those marked that were typed so. */
  mark(sessionId: string, turns: readonly ConversationTurn[], nameOf: NameOf): readonly ConversationTurn[] {
    return markApiTurns(turns, this.entries(sessionId), nameOf)
  }

  forget(sessionId: string): void {
    if (this.sessions.delete(sessionId)) this.scheduleSave()
  }

  /** Drops what belongs to sessions that no longer exist. */
  prune(existing: ReadonlySet<string>): void {
    for (const id of this.sessions.keys()) if (!existing.has(id)) this.forget(id)
  }

  /** Writes at once what is not written yet. */
  flush(): void {
    clearTimeout(this.saveTimer)
    this.saveTimer = undefined
    try {
      this.file?.write(JSON.stringify({ version: 1, sessions: Object.fromEntries(this.sessions) }))
    } catch (error) {
      console.error('[api-inputs] save failed', error)
    }
  }

  private scheduleSave(): void {
    if (this.file) this.saveTimer ??= setTimeout(() => this.flush(), SAVE_DELAY_MS).unref()
  }
}

/** What can't be read is left out: without it, turns are merely not marked. */
function readSessions(file: SafeFile | null): [string, ApiInput[]][] {
  let document: unknown
  try {
    document = JSON.parse(file?.read() ?? 'null')
  } catch {
    return []
  }
  if (!isRecord(document) || document.version !== 1 || !isRecord(document.sessions)) return []
  return Object.entries(document.sessions).flatMap(([id, inputs]) => {
    const usable = Array.isArray(inputs) ? inputs.filter(isApiInput).slice(-MAX_PER_SESSION) : []
    return usable.length > 0 ? [[id, usable]] : []
  })
}

function isApiInput(value: unknown): value is ApiInput {
  if (!isRecord(value)) return false
  const { h, at, from, fromName, client } = value
  const isOptionalText = (field: unknown) => field === undefined || typeof field === 'string'
  return typeof h === 'string' && Number.isFinite(at) && [from, fromName, client].every(isOptionalText)
}

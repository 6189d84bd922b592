import { OPENCODE_SESSION_ID } from '../../../shared/conversation-ids'
import { finish, type Steps } from '../../disk/steps'
import { type OpencodeStore, withStore, withStoreInSteps } from './database'
import { Layout1Session } from './layout-1'
import { Layout2Session } from './layout-2'
import { type InlinePicture, type OpencodeMessage, opencodeImages, opencodeToolText } from './message'
import { KnownMessages, type OpencodePrompt, type SessionRead } from './session-read'
import { type FoundSession, sessionRows, sessionVersion } from './sessions'
import { storeStamp } from './store-files'
import { opencodeTerminalTitle, opencodeTitleStart } from './titles'

/*
 * OpenCode's conversations, read from its SQLite store and never written. Every call opens the store and closes
 * it again; a store that is damaged, or locked for too long, fails the call.
 */

const MESSAGE_ID = 'msg_[A-Za-z0-9]{1,64}(?:_[0-9]{1,12}){0,8}'
/** A tool part: its message and its index among all parts there. */
const OPENCODE_TOOL_REF = new RegExp(`^(${MESSAGE_ID}):([0-9]{1,4})$`)
/** A picture: its message and its index among the pictures there. */
const OPENCODE_IMAGE_REF = new RegExp(`^opencode:(${MESSAGE_ID}):([0-9]{1,3})$`)

export function hasSession(path: string | null, id: string): boolean {
  if (!OPENCODE_SESSION_ID.test(id)) return false
  return withStore(path, false, store => sessionVersion(store, id) !== null)
}

/** The signature that each session had while its store's files looked a certain way. */
const lastReads = new Map<string, { stamp: string; signature: string }>()

/** Reads a session; `known` is the signature of the caller's last read, with which an unchanged one costs little. */
export function readSession(path: string | null, id: string, known?: string): SessionRead {
  return finish(readSessionInSteps(path, id, known))
}

/** As `readSession`; with the messages of the caller's earlier reads only those that changed are read. */
export function* readSessionInSteps(
  path: string | null,
  id: string,
  known?: string,
  knownMessages = new KnownMessages(),
): Steps<SessionRead> {
  const missing: SessionRead = { kind: 'missing' }
  if (path === null || !OPENCODE_SESSION_ID.test(id)) return missing

  // Even the queries for a signature take milliseconds, and a conversation on screen is asked for all the time.
  const key = `${path}\0${id}`
  const last = lastReads.get(key)
  const stamp = storeStamp(path)
  if (last && last.signature === known && last.stamp === stamp) return { kind: 'unchanged', signature: known }

  const read = yield* withStoreInSteps(path, missing, function* (store) {
    const session = sessionIn(store, id)
    return session ? yield* session.read(known, knownMessages) : missing
  })
  if (stamp !== null && 'signature' in read) lastReads.set(key, { stamp, signature: read.signature })
  else lastReads.delete(key)
  return read
}

/** The whole output of the tool call that a turn's `output_ref` names. */
export function toolOutput(path: string | null, id: string, ref: string): string | null {
  const [message, index] = referred(path, id, OPENCODE_TOOL_REF.exec(ref))
  const part = message?.parts[index]
  return part?.type === 'tool' ? opencodeToolText(part) : null
}

/** The picture that a turn's `PictureRef` names. */
export function image(path: string | null, id: string, ref: string): InlinePicture | null {
  const [message, index] = referred(path, id, OPENCODE_IMAGE_REF.exec(ref))
  return (message && opencodeImages(message)[index]) ?? null
}

function referred(
  path: string | null,
  id: string,
  ref: RegExpExecArray | null,
): [message: OpencodeMessage | null, index: number] {
  if (!ref || !OPENCODE_SESSION_ID.test(id)) return [null, 0]
  const [, messageId, index] = ref
  return [withStore(path, null, store => sessionIn(store, id)?.message(messageId!) ?? null), Number(index)]
}

function sessionIn(store: OpencodeStore, id: string): Layout1Session | Layout2Session | null {
  const version = sessionVersion(store, id)
  if (version === 2) return new Layout2Session(store, id)
  return version === 1 ? new Layout1Session(store.db, id) : null
}

/** The sessions for which OpenCode shows this terminal title. */
export function sessionsTitled(path: string | null, terminalTitle: string): string[] {
  const start = opencodeTitleStart(terminalTitle)
  if (start === null) return []
  return withStore(path, [], store => {
    const rows = store.db
      .prepare(`SELECT id, title FROM ${sessionRows(store)} WHERE substr(title, 1, length(@start)) = @start`)
      .all({ start }) as { id: string; title: string }[]
    return rows.filter(row => opencodeTerminalTitle(row.title) === terminalTitle).map(row => row.id)
  })
}

/** The sessions that a person started in one of the folders, newest first: those among `ids`, or changed since a time. */
export function sessionsIn(
  path: string | null,
  folders: readonly string[],
  which: readonly string[] | number,
): FoundSession[] {
  const [ids, since] = typeof which === 'number' ? [null, which] : [which, 0]
  if (folders.length === 0 || ids?.length === 0) return []
  return withStore(path, [], store => {
    const rows = store.db
      .prepare(`
        SELECT id, title, time_updated AS updated FROM ${sessionRows(store)}
        WHERE parent_id IS NULL
          AND directory IN (SELECT value FROM json_each(@folders))
          AND (@ids IS NULL OR id IN (SELECT value FROM json_each(@ids)))
          AND (@since = 0 OR time_updated >= @since)
        ORDER BY time_updated DESC`)
      .all({
        folders: JSON.stringify(folders),
        ids: ids && JSON.stringify(ids),
        since,
      }) as (FoundSession & { title: unknown })[]
    return rows.map(row => ({ ...row, title: typeof row.title === 'string' ? row.title : '' }))
  })
}

/** The latest messages of a session's person, the last one last. */
export function latestPrompts(path: string | null, id: string): OpencodePrompt[] {
  return withStore(path, [], store => sessionIn(store, id)?.latestPrompts() ?? [])
}

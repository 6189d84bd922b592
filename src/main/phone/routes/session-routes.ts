/*
 * Builds the routes that list sessions, show what is related to one, and rename, end, pin or move
 * it. A change runs through the same steps: check the input, let the service act, then write to
 * the session's log or tell the windows, and answer. The service reports an unknown session by
 * throwing a `Refusal`, which `orRefusal` turns into an answer, or, for pinning, by a falsy
 * result. Role and body size are left to whoever follows the routes, by way of `drivesTo` and
 * `maxBytes`.
 */
import { PHONE_API } from '../../../shared/phone/api'
import type { ControlApiService } from '../../control-api/control-api-service'
import { Refusal } from '../../refusal'
import type { FullAccess } from '../access/access'
import { failure, type Reply, UNKNOWN_SESSION } from '../server/exchange'
import type { PhoneSessions } from '../sessions/phone-sessions'
import { ok, type Route } from './route'

export interface SessionRouteDependencies {
  sessions: PhoneSessions
  service: Pick<ControlApiService, 'edits' | 'folders' | 'closeSession'>
  folderExists(id: string): boolean
  /** Notes in a session's log what a phone did. */
  record(sessionId: string, detail: string): void
  /** Tells the windows. */
  onEnded(sessionId: string, name: string, by: string): void
}

/** The list of sessions, and what phones change in it. */
export function sessionRoutes(deps: SessionRouteDependencies): Route[] {
  const { sessions, service, folderExists, record, onEnded } = deps
  return [
    { method: 'GET', path: PHONE_API.sessions, answer: () => ok(sessions.list()) },
    {
      method: 'GET',
      path: PHONE_API.related,
      ofSession: true,
      answer: ({ sessionId }) => {
        const related = sessions.related(sessionId)
        return related ? ok(related) : UNKNOWN_SESSION
      },
    },
    {
      method: 'POST',
      path: PHONE_API.rename,
      ofSession: true,
      drivesTo: 'rename',
      answer: ({ sessionId, body }) => {
        // The body may be null, which then counts as a missing name.
        const wanted = body?.['name']
        // Used twice: for a name that is no text, and for one the service turns down. An empty
        // string passes the check below, so judging it is up to the service.
        const noName = failure(400, 'empty_name', 'A session needs a name.')
        if (typeof wanted !== 'string') return noName
        return orRefusal({ bad_request: noName, not_found: UNKNOWN_SESSION }, () => {
          // The phone is told the name that the service returns, which needn't be the one it asked
          // for.
          const { name } = service.edits.renameSession(sessionId, wanted)
          // Not reached when renaming throws, so the log holds only what was done.
          record(sessionId, 'renamed the session')
          return ok({ name })
        })
      },
    },
    {
      method: 'POST',
      path: PHONE_API.end,
      ofSession: true,
      drivesTo: 'end a session',
      answer: ({ sessionId, access }) => {
        // Taken before the session is closed, because `onEnded` needs the name afterwards.
        const name = sessions.find(sessionId)?.name
        if (name === undefined) return UNKNOWN_SESSION
        return orRefusal({ not_found: UNKNOWN_SESSION }, () => {
          service.closeSession(sessionId, undefined, true)
          onEnded(sessionId, name, nameOf(access))
          return ok({ status: 'ended' })
        })
      },
    },
    {
      method: 'POST',
      path: PHONE_API.pin,
      ofSession: true,
      drivesTo: 'pin',
      answer: ({ sessionId, body }) => {
        const pinned = body?.['pinned']
        // Only real booleans count: 'true', 1 and a missing field are all refused.
        if (typeof pinned !== 'boolean') return failure(400, 'bad_request', 'pinned must be true or false.')
        if (!service.edits.setSessionPinned(sessionId, pinned)) return UNKNOWN_SESSION
        record(sessionId, pinned ? 'pinned the session' : 'unpinned the session')
        return ok({ pinned })
      },
    },
    {
      method: 'POST',
      path: PHONE_API.folder,
      ofSession: true,
      drivesTo: 'move a session',
      answer: ({ sessionId, body }) => {
        const folderId = body?.['folderId']
        // Null is a valid wish, to be in no folder, but a missing field isn't: {} gives undefined,
        // which is neither null nor text, and so a 400.
        if (folderId !== null && (typeof folderId !== 'string' || folderId === '')) {
          return failure(400, 'bad_request', 'folderId must be a session folder id, or null for No folder.')
        }
        // Has its own error, so the phone can tell a folder that is gone from a session that is
        // gone.
        if (folderId !== null && !folderExists(folderId)) return failure(404, 'unknown_folder')
        return orRefusal({ not_found: UNKNOWN_SESSION }, () => {
          service.folders.moveSessionToFolder(sessionId, folderId)
          const isOut = folderId === null
          record(sessionId, isOut ? 'took the session out of its folder' : 'moved the session to a folder')
          return ok({ sessionFolderId: folderId })
        })
      },
    },
  ]
}

/**
 * Only access by way of a device has a label; the other kind goes by its login.
 */
const nameOf = (access: FullAccess) => (access.via === 'device' ? access.deviceLabel : access.login)

/** What the service refuses in its own words, in those that a phone knows. */
function orRefusal(refusals: Readonly<Record<string, Reply>>, act: () => Reply): Reply {
  // Catches only what `act` throws while it runs. A promise that fails later would get past this,
  // so `act` has to be synchronous.
  try {
    return act()
  } catch (error) {
    // A code that isn't listed gives undefined, and the error is thrown on like any other.
    const refusal = error instanceof Refusal && refusals[error.code]
    if (refusal) return refusal
    throw error
  }
}

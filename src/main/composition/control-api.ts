import { DEFAULT_CONTROL_API } from '../../shared/records/settings'
import { ControlApiServer } from '../control-api/control-api-server'
import { ControlApiService } from '../control-api/control-api-service'
import { peekSessions } from '../control-api/session-peeks'
import { storedSessionIds, storedSettings } from '../records/store'
import type { Services } from './services'

export interface ControlApi {
  service: ControlApiService
  server: ControlApiServer
  /** Listens if the settings say so. */
  start(): Promise<void>
}

type ControlApiNeeds = Pick<
  Services,
  'store' | 'messages' | 'agents' | 'terminals' | 'status' | 'sessionSyncs' | 'organisation' | 'phone'
>

export function composeControlApi(services: ControlApiNeeds): ControlApi {
  const { store, messages, terminals, status } = services
  const server = new ControlApiServer()
  messages.handle('peekSessions', (_, ids) => {
    const stored = storedSessionIds(store)
    return peekSessions(
      ids.filter(id => stored.has(id)),
      {
        screens: terminals.mirror,
        hasTerminal: id => terminals.host.hasTerminal(id),
        activity: id => status.activities.read(id),
      },
    )
  })
  return {
    service: new ControlApiService({
      mirror: terminals.mirror,
      onSessionForgotten: id => forgetSession(services, id),
    }),
    server,
    start: async () => {
      const { error } = await server.apply({ ...DEFAULT_CONTROL_API, ...storedSettings(store).controlApi })
      if (error) console.error('[control-api]', error)
    },
  }
}

/** Drops everything that is kept of a session beside its record, which is still stored when this is called. */
function forgetSession(services: ControlApiNeeds, id: string): void {
  const { terminals, status, organisation, agents, sessionSyncs, phone } = services
  terminals.scrollback.forget(id)
  terminals.eventLog.forget(id)
  status.activities.forget(id)
  organisation.forgetSession(id)
  agents.captures.stopCodexCapture(id)
  agents.restores.pendingSessionRestores.delete(id)
  sessionSyncs.forget(id)
  phone.forgetSession(id)
}

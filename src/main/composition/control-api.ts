import { DEFAULT_CONTROL_API } from '../../shared/records/settings'
import { ControlApiServer } from '../control-api/control-api-server'
import { ControlApiService } from '../control-api/control-api-service'
import { storedSettings } from '../records/store'
import type { Services } from './services'
import { forgetSession } from './session-clean-up'

export interface ControlApi {
  service: ControlApiService
  server: ControlApiServer
  /** Listens if the settings say so. */
  start(): Promise<void>
}

export function composeControlApi(services: Services): ControlApi {
  const { store, terminals } = services
  const server = new ControlApiServer()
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

/*
 * Connects the window's requests to the control API server and the stored settings. A change is
 * stored first and then applied, unless the server already stands as asked. All three requests
 * answer with the server's state.
 */
import type { WindowRequests } from '../../../bridge/types'
import type { ControlApiState } from '../../../shared/control-api/state'
import { type ControlApiSettings, DEFAULT_CONTROL_API } from '../../../shared/records/settings'
import { type RecordStore, storedSettings } from '../../records/store'
import type { ControlApiServer } from './control-api-server'

export const controlApiSettings = (store: RecordStore): ControlApiSettings => ({
  ...DEFAULT_CONTROL_API,
  ...storedSettings(store).controlApi,
})

/** Lets people turn the control API on and off. */
export function registerServerRequests(
  requests: WindowRequests,
  server: ControlApiServer,
  store: RecordStore,
): void {
  const change = async (changed: ControlApiSettings): Promise<ControlApiState> => {
    // Must be read before the store is changed: afterwards both ports would be equal, and a new
    // port would never reach apply.
    const before = controlApiSettings(store)
    const controlApi = { ...DEFAULT_CONTROL_API, ...changed }
    // Stored even if the server then can't start; apply reports that in the state it returns.
    store.set('settings', { ...storedSettings(store), controlApi })
    const { enabled, port } = controlApi
    // Asked again, a server that could not start tries once more.
    const stands = enabled === before.enabled && port === before.port && enabled === server.state().running
    return stands ? server.state() : server.apply(controlApi)
  }
  requests.handle('getControlApiState', () => server.state())
  requests.handle('setControlApi', (_, settings) => change(settings))
  requests.handle('regenerateControlApiToken', () => server.regenerateToken())
}

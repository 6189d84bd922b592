import type { WindowRequests } from '../../bridge/types'
import type { PhoneState } from '../../shared/phone/state'
import { DEFAULT_PHONE, type PhoneSettings } from '../../shared/records/settings'
import { type RecordStore, storedSettings } from '../records/store'
import type { PhonePush } from './alerts/phone-push'
import type { PhoneDevices } from './devices/phone-devices'
import type { PhoneServer } from './server/phone-server'

interface PhoneRequestDependencies {
  store: RecordStore
  server: PhoneServer
  devices: PhoneDevices
  push: PhonePush
  /** Drops what phones have left to be sent. */
  dropAllQueued(): void
}

export const phoneSettings = (store: RecordStore): PhoneSettings => ({
  ...DEFAULT_PHONE,
  ...storedSettings(store).phone,
})

/** Lets the person turn phones on and off, pair and disconnect them. */
export function registerPhoneRequests(requests: WindowRequests, deps: PhoneRequestDependencies): void {
  const { store, server, devices, push, dropAllQueued } = deps
  const revoke = (disconnect: () => void): PhoneState => {
    try {
      disconnect()
      return server.state()
    } catch (error) {
      return { ...server.state(), error: `Not disconnected — ${(error as Error).message}` }
    }
  }
  requests.handle('getPhoneState', () => server.refresh())
  requests.handle('setPhoneEnabled', async (_, enabled) => {
    const settings = storedSettings(store)
    const phone = { ...settings.phone, enabled: enabled === true }
    // Stored first: a server that can't start now is tried again at the next start.
    store.set('settings', { ...settings, phone })
    const state = await server.apply(phone)
    if (!phone.enabled) dropAllQueued()
    return state
  })
  requests.handle('startPhonePairing', (_, role) => {
    devices.startPairing(role === 'watch' ? 'watch' : 'drive')
    return server.state()
  })
  requests.handle('cancelPhonePairing', () => {
    devices.cancelPairing()
    return server.state()
  })
  requests.handle('revokePhoneDevice', (_, id: unknown) =>
    revoke(() => typeof id === 'string' && devices.revoke(id)),
  )
  requests.handle('revokeAllPhoneDevices', () => revoke(() => devices.revokeAll()))
  requests.handle('testPhonePush', () => push.test())
}

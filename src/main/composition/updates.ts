/*
 * Builds the updater and the object that works with it for the application, then passes that
 * object on when the application's requests are registered. The updater itself goes back to the
 * caller.
 */
import { dirname } from 'node:path'
import { Updater } from '../../platform/updater'
import { registerApplicationRequests } from '../application/requests'
import { Updates } from '../application/updates'
import { storedSettings } from '../records/store'
import type { Services } from './services'

/** `updateKey` is what the build's updates are signed for. */
export function composeUpdates(
  services: Pick<Services, 'app' | 'desktop' | 'store' | 'messages' | 'terminals' | 'windows'>,
  updateKey: string | undefined,
): Updater {
  const { app, desktop, store, messages, terminals, windows } = services
  const { version, isPackaged, resourcesFolder } = app.identity
  const updater = new Updater({
    version,
    // Read from the settings each time it is called, so a changed address needs no new updater.
    feedAddress: () => storedSettings(store).updateFeed,
    publicKey: updateKey,
    installation: dirname(resourcesFolder),
    quit: () => app.quit(),
    notify: (title, body) => desktop.notifications.show({ title, body }),
  })
  const updates = new Updates({
    updater,
    version,
    isPackaged,
    broadcast: messages.broadcast,
    quitting: windows.quitting,
    // Called through the host when needed; nothing is ended while this is put together.
    killAllTerminals: () => terminals.host.killAll(),
  })
  registerApplicationRequests(messages, { version, isMac: app.isMac, windows: windows.application, updates })
  return updater
}

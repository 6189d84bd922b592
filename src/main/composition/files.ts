import { readLogo } from '../application/logo'
import { registerFileRequests } from '../files/requests'
import { storedSettings } from '../records/store'
import type { Services } from './services'

/** Files, and the system's own dialogs and programs. */
export function composeFiles({
  app,
  desktop,
  store,
  messages,
}: Pick<Services, 'app' | 'desktop' | 'store' | 'messages'>): void {
  registerFileRequests(messages, {
    homeFolder: app.paths.home,
    settings: () => storedSettings(store),
    dialogs: desktop.dialogs,
    openers: desktop.openers,
    logo: () => readLogo(app.paths.resources),
  })
}

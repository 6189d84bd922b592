import { readLogo } from '../application/logo'
import { registerFileRequests } from '../files/requests'
import { storedSettings } from '../records/store'
import { registerGitRequests } from '../source-control/git-requests'
import { registerGithubRequests } from '../source-control/github-requests'
import type { Services } from './services'

/** Files, source control, and the system's own dialogs and programs. */
export function composeFiles(services: Services): void {
  const { app, store, messages } = services
  registerFileRequests(messages, {
    homeFolder: app.paths.home,
    settings: () => storedSettings(store),
    dialogs: () => services.desktop.dialogs,
    openers: () => services.desktop.openers,
    logo: () => readLogo(app.paths.resources),
  })
  registerGitRequests(messages)
  registerGithubRequests(messages)
}

import { readLogo } from '../application/logo'
import { registerFileRequests } from '../files/requests'
import { storedSettings } from '../records/store'
import { registerGitRequests } from '../source-control/git-requests'
import { registerGithubRequests } from '../source-control/github-requests'
import type { Services } from './services'

/** Files, source control, and the system's own dialogs and programs. */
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
  registerGitRequests(messages)
  registerGithubRequests(messages)
}

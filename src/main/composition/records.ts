import { templateOpensInChat } from '../../shared/commands/agent-command'
import { registerRecordRequests } from '../records/requests'
import type { Services } from './services'

export function composeRecords(services: Services): void {
  const { app, store, messages, agents } = services
  registerRecordRequests(messages, {
    store,
    homeFolder: app.paths.home,
    downloadsFolder: app.paths.downloads,
    pickFolder: () => services.desktop.dialogs.pickFolder({ title: 'Add a folder', buttonLabel: 'Add' }),
    sessionRemoval: { forgetSession: () => {}, removeIfSpentEphemeral: () => {} },
    checklists: { forgetWorkspace: () => {} },
    remoteHosts: {
      resolve: () => ({ ok: false, error: 'unknown_host' }),
      normalizeTarget: () => null,
      tmuxHeld: () => [],
      claudeAccountFor: async () => undefined,
    },
    startCommands: {
      aliasesLoaded: agents.ensureShellAliases,
      opensInChat: template => templateOpensInChat(template, agents.tracker.resolveAlias),
    },
    applySessionStatusSetting: () => {},
  })
}

/*
 * Wires the store, agent services, terminal host and window messages together, and returns the
 * function that brings them to life. Building happens first, without a desktop; request handlers,
 * window listeners and the first window follow once the desktop is handed in. Terminal output
 * flows from the host through `messages` to the windows.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Application } from '../platform/application'
import type { Desktop } from '../platform/desktop'
import { createAgentServices } from './agents/agent-services'
import { registerAgentRequests } from './agents/requests'
import { registerRecordRequests } from './records/requests'
import { openStore } from './records/store'
import { TerminalManager } from './terminal/terminal-manager'
import { registerTerminalRequests } from './terminal/terminal-requests'
import { WindowMessages } from './window-messages'

/** Builds every service, and answers what starts them once the desktop is there. */
export function compose(app: Application): (desktop: Desktop) => Promise<void> {
  // Stays null until the returned function runs. `messages` asks for it through a function, so it
  // finds the windows later without being rebuilt.
  let desktop: Desktop | null = null
  const messages = new WindowMessages(() => desktop?.windows ?? null)
  const store = openStore(join(app.paths.userData, 'config.json'), app.paths.downloads)

  const agents = createAgentServices({
    store,
    broadcast: messages.broadcast,
    codexHome: process.env.CODEX_HOME || join(homedir(), '.codex'),
    // `host` is declared further down and itself needs `agents.tracker`. The arrow functions put
    // off reading it; a read while the agents are being created would throw.
    listPtyPids: () => host.listPtyPids(),
    foregroundAgent: id => host.foregroundAgent(id),
    connect: async () => {
      throw new Error('Conversations cannot be linked by hand yet')
    },
    noteCliSession: () => {},
  })
  const host: TerminalManager = new TerminalManager(
    {
      terminalData: (id, text, taken) => messages.deliver('terminalData', [id, text], taken),
      terminalClear: id => messages.broadcast('terminalClear', id),
    },
    agents.tracker,
  )

  return async ready => {
    desktop = ready
    messages.handle('getAppVersion', () => app.identity.version)
    registerTerminalRequests(messages, host)
    registerAgentRequests(messages, agents)
    registerRecordRequests(messages, {
      store,
      homeFolder: app.paths.home,
      downloadsFolder: app.paths.downloads,
      pickFolder: () => ready.dialogs.pickFolder({ title: 'Add a folder', buttonLabel: 'Add' }),
      sessionRemoval: { forgetSession: () => {}, removeIfSpentEphemeral: () => {} },
      checklists: { forgetWorkspace: () => {} },
      remoteHosts: {
        resolve: () => ({ ok: false, error: 'unknown_host' }),
        normalizeTarget: () => null,
        tmuxHeld: () => [],
        claudeAccountFor: async () => undefined,
      },
      startCommands: { aliasesLoaded: agents.ensureShellAliases, opensInChat: () => false },
      applySessionStatusSetting: () => {},
    })
    // Must be attached before the `open` below, or the first window would not be attended and its
    // page would get no answers.
    ready.windows.on('opened', window => messages.attend(window))
    ready.windows.on('all-closed', () => app.quit())
    app.on('will-quit', () => host.killAll())
    await ready.windows.open('/index.html', { width: 1200, height: 800 })
  }
}

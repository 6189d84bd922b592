/*
 * Builds the control API with a real store, terminals and services, for measurements that need no
 * application window. One store, one terminal host and one mirror are shared by the parts, so what
 * a caller types into a terminal shows in what the service lists. It makes records only: the
 * caller creates the terminals under the returned ids, starts the server if it needs one, and
 * afterwards kills the terminals, disposes of the mirror and deletes the folder.
 */
import { join } from 'node:path'
import type { AgentConversations } from '../src/main/agent-links/conversations/agent-conversations'
import { chatSession } from '../src/main/composition/chats'
import { ControlApiService } from '../src/main/control-api/control-api-service'
import { ControlApiServer } from '../src/main/control-api/server/control-api-server'
import { ControlApiToken } from '../src/main/control-api/server/token'
import { Hands } from '../src/main/new-sessions/hands'
import { ChecklistStore } from '../src/main/organisation/checklist-store'
import { InboxStore } from '../src/main/organisation/inbox-store'
import { SessionFolders } from '../src/main/organisation/session-folders'
import { SessionRelations } from '../src/main/organisation/session-relations'
import { openStore } from '../src/main/records/store'
import { AgentActivities } from '../src/main/status/agent-activities'
import { TerminalMirror } from '../src/main/terminal/mirror/terminal-mirror'
import { TerminalManager } from '../src/main/terminal/terminal-manager'

/** The control API over terminals of its own, with a record for each session. */
export function startControlApi(folder: string, count: number) {
  const host = new TerminalManager({ terminalData: (_id, _texts, taken) => taken(), terminalClear() {} })
  const mirror = new TerminalMirror(host)
  const store = openStore(join(folder, 'config.json'), folder)
  const ids = Array.from({ length: count }, (_, index) => `session-${index}`)
  const sessions = ids.map(id => ({ id, name: id, cwd: folder, type: 'regular' as const }))
  store.set('workspaces', [{ id: 'w', name: 'Project', path: folder, createdAt: 0, sessions }])
  // The method is added to the mirror itself, so screens and mirror are the same object from here
  // on.
  const screens = Object.assign(mirror, { typedAt: (id: string) => host.typedAt(id) })
  // The other sources of an activity all answer that they know nothing, which leaves the
  // terminals.
  const activities = new AgentActivities({
    screens: () => screens,
    ownState: () => null,
    told: () => null,
    isShellInFront: () => false,
    lastTurnError: () => null,
    subAgentsWork: () => false,
  })
  const shared = {
    store,
    broadcast() {},
    terminals: host,
    mirror,
    relations: new SessionRelations(store),
    sessionFolders: new SessionFolders(store),
  }
  const hands = new Hands({
    ...shared,
    startCommands: { aliasesLoaded: async () => {}, opensInChat: () => false, startsAgent: () => false },
    watchCodexStart() {},
    restsSince: id => activities.restsSince(id),
    pendingInput: () => ({ text: '', uncertain: false }),
    noteApiInput() {},
  })
  const service = new ControlApiService({
    ...shared,
    hands,
    activities,
    inbox: new InboxStore(store),
    checklists: new ChecklistStore(store),
    conversations: {} as AgentConversations,
    usage: () => ({}),
    forgetSession() {},
  })
  // The cast hides the gaps: if chatSession comes to read another field, it finds undefined here
  // and the type check says nothing.
  const known = {
    store,
    agents: { pending: { agentIn: () => undefined }, links: { lost: new Map() } },
    status: { agentIn: () => null },
  } as unknown as Parameters<typeof chatSession>[0]
  // Only made here. The caller starts it with apply and then has to stop it.
  const server = new ControlApiServer({
    service,
    token: new ControlApiToken(store),
    appVersion: '',
    discoveryFolder: folder,
  })
  /** As the chats of the whole application answer it. */
  const agentOf = (id: string) => chatSession(known, id)?.cliToolName ?? null
  return { store, host, mirror, activities, hands, service, server, ids, agentOf }
}

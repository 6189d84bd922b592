import { join } from 'node:path'
import { ControlApiService } from '../control-api/control-api-service'
import { registerControlApiRequests } from '../control-api/requests'
import { ControlApiServer } from '../control-api/server/control-api-server'
import { controlApiSettings, registerServerRequests } from '../control-api/server/requests'
import { ControlApiToken } from '../control-api/server/token'
import type { ConversationService } from '../conversation/conversation-service'
import { orvaneFolder } from '../disk/orvane-folder'
import { storedSession } from '../records/store'
import type { CronService } from '../schedule/cron-service'
import { ApiInputLog } from '../typing/input-log/api-input-log'
import { startCommandReader } from './agents'
import type { Phone } from './phone'
import type { Services } from './services'

export interface ControlApi {
  service: ControlApiService
  server: ControlApiServer
  /** What was typed into sessions through the service. */
  inputs: ApiInputLog
  /** Listens if the settings say so. */
  start(): Promise<void>
}

interface ControlApiNeeds
  extends Pick<
    Services,
    | 'app'
    | 'store'
    | 'messages'
    | 'agents'
    | 'terminals'
    | 'remote'
    | 'status'
    | 'usage'
    | 'monitor'
    | 'sessionSyncs'
    | 'agentConversations'
    | 'organisation'
    | 'loops'
  > {
  chats(): ConversationService
  crons(): CronService
  phone(): Phone
}

export function composeControlApi(services: ControlApiNeeds): ControlApi {
  const { remote } = services
  const { app, store, messages, agents, terminals, status, usage, organisation, agentConversations } =
    services
  const inputs = new ApiInputLog(join(app.paths.userData, 'api-inputs.json'))
  const nameOf = (id: string | undefined) => id && storedSession(store, id)?.name
  const service = new ControlApiService({
    store,
    broadcast: messages.broadcast,
    terminals: terminals.host,
    mirror: terminals.mirror,
    activities: status.activities,
    relations: organisation.relations,
    sessionFolders: organisation.folders,
    inbox: organisation.inbox,
    checklists: organisation.checklists,
    conversations: agentConversations,
    usage: () => usage.getSnapshot(),
    loops: () => services.loops.getState(),
    startCommands: startCommandReader(agents),
    watchCodexStart: agents.captures.startCodexCapture,
    pendingInput: id => agents.tracker.getPendingInput(id),
    noteApiInput: (id, text, { caller, client }, at) => {
      inputs.note(id, text, { callerId: caller, callerName: nameOf(caller), client }, at)
      services.chats().marksChanged(id)
    },
    conversationSnapshot: (id, limit) => services.chats().getConversation(id, limit),
    forkConversation: async (id, request, aiClient) => {
      await agents.ensureShellAliases()
      return services.chats().fork(id, request, undefined, { aiClient })
    },
    remoteHosts: remote.savedHosts,
    newSessionHosts: remote.newSessionHosts,
    inputRefusal: remote.inputRefusal,
    reachesHost: remote.reachesHost,
    runElsewhere: remote.runElsewhere,
    onSessionForgotten: id => {
      forgetSession(services, id)
      inputs.forget(id)
    },
  })
  const { crons } = services
  const server = new ControlApiServer({
    service,
    crons: {
      state: () => crons().state(),
      get: ref => crons().get(ref),
      create: (...job) => crons().create(...job),
      update: (...change) => crons().update(...change),
      remove: ref => crons().remove(ref),
      runs: ref => crons().runs(ref),
      runNow: ref => crons().runNow(ref),
    },
    queues: services.monitor.queues,
    token: new ControlApiToken(store),
    appVersion: app.identity.version,
    discoveryFolder: orvaneFolder(process.env, app.paths.home),
    obstacle: obstacleIn(process.env),
  })
  registerControlApiRequests(messages, service)
  registerServerRequests(messages, server, store)
  return {
    service,
    server,
    inputs,
    start: async () => {
      const { error } = await server.apply(controlApiSettings(store))
      if (error) console.error('[control-api]', error)
    },
  }
}

/** A test would take the place of the person's own Orvane, where scripts look for it. */
function obstacleIn(env: NodeJS.ProcessEnv): string | undefined {
  const isShared = env['ORVANE_TEST_USERDATA'] && !env['ORVANE_HOME']
  return isShared ? 'Disabled in test mode without ORVANE_HOME' : undefined
}

/** Drops everything that is kept of a session beside its record, which is still stored when this is called. */
function forgetSession(services: ControlApiNeeds, id: string): void {
  const { terminals, remote, status, organisation, agents, sessionSyncs, phone, chats } = services
  remote.forgetSession(id)
  terminals.forgetSession(id)
  status.activities.forget(id)
  status.reported.forget(id)
  organisation.forgetSession(id)
  agents.captures.stopCodexCapture(id)
  agents.restores.pendingSessionRestores.delete(id)
  sessionSyncs.forget(id)
  phone().forgetSession(id)
  chats().forget(id)
}

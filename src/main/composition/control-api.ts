/*
 * Builds the interface through which scripts control the app: a service that carries out what is
 * asked, and a server that offers it to the outside. The same service also answers requests from
 * the pages, so both ways act on the same state. Chats and scheduled jobs are built later than
 * this and are reached through functions. Nothing listens until `start` applies the stored
 * settings.
 */
import { ControlApiService } from '../control-api/control-api-service'
import { registerControlApiRequests } from '../control-api/requests'
import { ControlApiServer } from '../control-api/server/control-api-server'
import { controlApiSettings, registerServerRequests } from '../control-api/server/requests'
import { ControlApiToken } from '../control-api/server/token'
import type { ConversationService } from '../conversation/conversation-service'
import { orvaneFolder } from '../disk/orvane-folder'
import type { CronService } from '../schedule/cron-service'
import type { Services } from './services'

export interface ControlApi {
  service: ControlApiService
  server: ControlApiServer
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
    | 'agentConversations'
    | 'organisation'
    | 'hands'
    | 'loops'
  > {
  /**
   * Both must not be called before `composeControlApi` has returned, since what they look up
   * doesn't exist yet.
   */
  chats(): ConversationService
  crons(): CronService
  forgetSession(sessionId: string): void
}

export function composeControlApi(services: ControlApiNeeds): ControlApi {
  const { remote } = services
  const { app, store, messages, agents, terminals, status, usage, organisation, agentConversations } =
    services
  const service = new ControlApiService({
    hands: services.hands,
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
    // Usage and loops are passed as functions, so each question gets the state of that moment.
    usage: () => usage.getSnapshot(),
    loops: () => services.loops.getState(),
    conversationSnapshot: (id, limit) => services.chats().getConversation(id, limit),
    // The aliases are awaited first: if that fails, the error reaches the caller and no fork has
    // begun.
    forkConversation: async (id, request, aiClient) => {
      await agents.ensureShellAliases()
      return services.chats().fork(id, request, undefined, { aiClient })
    },
    remoteHosts: remote.savedHosts,
    forgetSession: services.forgetSession,
  })
  // Still the function, not the service. Each entry below calls it anew, which puts the lookup off
  // until a request comes in.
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
    // A failure to listen comes back as a value and is only logged, so the rest of the start-up
    // goes on without the control API.
    start: async () => {
      const { error } = await server.apply(controlApiSettings(store))
      if (error) console.error('[control-api]', error)
    },
  }
}

/** A test would take the place of the person's own Orvane, where scripts look for it. */
function obstacleIn(env: NodeJS.ProcessEnv): string | undefined {
  // With ORVANE_TEST_USERDATA set and no ORVANE_HOME, the text below is returned. With both set,
  // or without the first, the result is undefined. An empty variable counts as not set.
  const isShared = env['ORVANE_TEST_USERDATA'] && !env['ORVANE_HOME']
  return isShared ? 'Disabled in test mode without ORVANE_HOME' : undefined
}

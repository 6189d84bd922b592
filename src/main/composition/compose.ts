/*
 * Builds each area of the main process once, in an order where whatever an area takes directly
 * already exists, and gathers the results in one `services` object. Start-up, shut-down and the
 * dropping of an ended session work on that object. Areas that need something built further down
 * get a function instead of the thing itself, so the order of the calls below and the choice
 * between a value and a function belong together. The caller gets three functions and decides when
 * the process starts and ends.
 */
import { join } from 'node:path'
import type { Application } from '../../platform/application'
import type { BuildFacts } from '../../platform/build-facts'
import type { Desktop } from '../../platform/desktop'
import { openStore } from '../records/store'
import { WindowMessages } from '../window-messages'
import { composeAgentConversations, composeAgents, composeFirstCommands, composeSessionSyncs } from './agents'
import { composeChats } from './chats'
import { composeControlApi } from './control-api'
import { composeDictation } from './dictation'
import { composeDrafts } from './drafts'
import { forgetSession } from './ended-sessions'
import { composeFeedback } from './feedback'
import { composeFiles } from './files'
import { composeGettingStarted } from './getting-started'
import { composeHands } from './hands'
import { composeHooks } from './hooks'
import { composeMonitor } from './monitor'
import { composeOrganisation } from './organisation'
import { setupPhone } from './phone'
import { composePlugins } from './plugins'
import { composeRecords } from './records'
import { composeRemote } from './remote'
import { composeCrons, composeLoops } from './schedule'
import type { Services } from './services'
import { shutDown } from './shut-down'
import { composeSourceControl } from './source-control'
import { startUp } from './start-up'
import { composeStatus } from './status'
import { composeTerminals } from './terminals'
import { composeUpdates } from './updates'
import { composeUsage } from './usage'
import { composeWindows } from './windows'

export interface MainProcess {
  start(): Promise<void>
  /** Nothing stops it any more. */
  isQuitting(): boolean
  /** The last step of quitting. */
  end(): Promise<void>
}

/**
 * Builds every service and registers what they answer to the pages, before there is one. Each area is handed what it
 * needs, so the type checker keeps them in order. Where two need each other, the first looks the second up when it is
 * called, and must not call while it is built.
 */
export function compose(
  app: Application,
  desktop: Desktop,
  build: Pick<BuildFacts, 'updateKey' | 'feedback'>,
): MainProcess {
  // macOS has one that everybody uses; elsewhere it may be there and not be set up.
  const ownShell = app.isMac ? undefined : process.env.SHELL
  // Comes before the areas because nearly all of them read or write it. `ownShell` is undefined on
  // a Mac, and also elsewhere when SHELL isn't set.
  const store = openStore(join(app.paths.userData, 'config.json'), app.paths.downloads, ownShell)
  const messages = new WindowMessages(desktop.windows)
  const drafts = composeDrafts({ app, store, messages })
  const hooks = composeHooks({ app, store, messages })
  const status = composeStatus({
    app,
    desktop,
    store,
    messages,
    hooks,
    // These four constants are declared further down. Reading one before its line has run throws a
    // ReferenceError, so `composeStatus` may keep the functions but not call them while it builds.
    terminals: () => terminals,
    windows: () => windows,
    phone: () => phone,
    chats: () => chats,
  })

  const agents = composeAgents({
    app,
    store,
    messages,
    terminals: () => terminals,
    loops: () => loops,
    // `agentConversations` is itself built from `agents`. The arrow function breaks that circle:
    // it looks the object up at each call and passes all arguments on.
    connect: (...link) => agentConversations.connect(...link),
  })
  const terminals = composeTerminals({ app, store, messages, agents, status })
  const remote = composeRemote({ app, desktop, store, messages, agents, terminals, windows: () => windows })
  // Two results with different reach: `loops` becomes one of the services, while `loopPage` is
  // only handed on to `composeCrons`.
  const { loops, loopPage } = composeLoops({
    app,
    store,
    messages,
    agents,
    terminals,
    hands: () => hands,
    windows: () => windows,
  })
  const usage = composeUsage({ app, desktop, store, messages, hooks })
  const monitor = composeMonitor({ store, messages, status, desktop })
  const sessionSyncs = composeSessionSyncs({ app, store, agents, terminals, hooks })
  const agentConversations = composeAgentConversations({
    app,
    store,
    messages,
    agents,
    terminals,
    sessionSyncs,
  })

  const organisation = composeOrganisation({
    desktop,
    store,
    messages,
    terminals,
    status,
    // The control API is built from `organisation`, so its service can only be reached through a
    // function here.
    revealSession: id => controlApi.service.revealSession(id),
    conversations: {
      // Chats take `organisation` directly, so the way back to them has to wait until a thread is
      // really read.
      threadReplies: (...thread) => chats.threadReplies(...thread),
      replyQuote: (...reply) => chats.replyQuote(...reply),
    },
  })
  const { hands, apiInputs } = composeHands({
    app,
    store,
    messages,
    agents,
    terminals,
    remote,
    status,
    organisation,
    chats: () => chats,
  })
  // `services` is declared at the very end, so this works only after `compose` has got that far.
  // The control API and the records get the same function, and a session that ends through either
  // is dropped from the same places.
  const forget = (id: string) => forgetSession(services, id)
  const controlApi = composeControlApi({
    app,
    store,
    messages,
    agents,
    terminals,
    remote,
    status,
    usage,
    monitor,
    agentConversations,
    organisation,
    hands,
    loops,
    chats: () => chats,
    crons: () => crons,
    forgetSession: forget,
  })
  // Returns nothing that is kept. It needs `hands`, so it can't move up to the other parts of the
  // agents.
  composeFirstCommands({ store, agents, terminals, status, hands })
  const chats = composeChats({
    app,
    desktop,
    store,
    messages,
    drafts,
    agents,
    terminals,
    remote,
    status,
    organisation,
    hands,
    apiInputs,
    phone: () => phone,
  })
  const dictation = composeDictation({ app, desktop, store, messages })
  composeGettingStarted({ app, desktop, store, messages, agents, terminals, controlApi, chats })
  const windows = composeWindows({
    app,
    desktop,
    store,
    messages,
    terminals,
    sessionSyncs,
    status,
    chats,
    crons: () => crons,
  })
  // Closes the circle with the windows: `crons` takes `windows` itself, which is why the windows
  // got `crons` as a function.
  const crons = composeCrons({
    app,
    desktop,
    store,
    messages,
    agents,
    terminals,
    status,
    organisation,
    hands,
    controlApi,
    chats,
    windows,
    loops,
    loopPage,
  })
  // Not one of the services: only the phone gets it.
  const feedback = composeFeedback({ desktop, messages }, build.feedback)
  const phone = setupPhone({
    app,
    desktop,
    store,
    messages,
    agents,
    terminals,
    remote,
    status,
    usage,
    organisation,
    hands,
    controlApi,
    chats,
    feedback,
  })
  const updater = composeUpdates({ app, desktop, store, messages, terminals, windows }, build.updateKey)
  composeRecords({
    app,
    desktop,
    store,
    messages,
    agents,
    terminals,
    remote,
    controlApi,
    organisation,
    status,
    forgetSession: forget,
  })
  composeFiles({ app, desktop, store, messages, terminals })
  composeSourceControl({ store, messages, hands })
  const plugins = composePlugins({ app, desktop, store, messages })
  // Stands after every compose call, when all that they register on `messages` has been
  // registered. A new area belongs above this line.
  messages.checkComplete()

  // The type makes the compiler refuse this object when an area is left out. From here on `forget`
  // can be called.
  const services: Services = {
    app,
    desktop,
    store,
    messages,
    drafts,
    crons,
    loops,
    phone,
    hooks,
    status,
    agents,
    terminals,
    remote,
    usage,
    monitor,
    sessionSyncs,
    agentConversations,
    organisation,
    hands,
    apiInputs,
    controlApi,
    chats,
    dictation,
    plugins,
    windows,
    updater,
  }
  return {
    start: () => startUp(services),
    // Reads the flag at each call, so the caller sees the present state and not the one at
    // building time.
    isQuitting: () => windows.quitting.isQuitting,
    end: () => shutDown(services),
  }
}

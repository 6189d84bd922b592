/*
 * Builds what the phones' page needs and wires it to the app's services. `setupPhone` first makes
 * the parts that know sessions, push, dock, files, documents and routes, then hands them to one
 * `PhoneServer` as answers, socket handlers and callbacks. `start` applies the stored settings to
 * that server. State changes from push and from the server share one delayed broadcast to the
 * windows. Chat sockets listen through `ConversationListeners`, which is also returned so that the
 * rest of the app can announce changed conversations.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { maskInSteps, maskSecretLines } from '../../shared/mask-secrets'
import { memoPagesOf } from '../../shared/memo'
import type { PhoneUsageResponse } from '../../shared/phone/api'
import { sessionFolder } from '../../shared/records/lists'
import { chatAttachmentRoot } from '../conversation/files/attachments'
import { finishGently } from '../disk/steps'
import { temporaryFolders } from '../disk/temporary-folders'
import { execAsync } from '../login-shell/run-command'
import { maskOptions } from '../mask-options'
import { isDeviceOwner } from '../phone/access/access'
import { TailscaleStatus } from '../phone/access/tailscale-status'
import { PhonePush } from '../phone/alerts/phone-push'
import { PushKeys } from '../phone/alerts/push-keys'
import { PhoneDevices } from '../phone/devices/phone-devices'
import { dockLocation } from '../phone/dock/open-in-dock'
import { dockIsInstalled, PhoneDock } from '../phone/dock/phone-dock'
import { PhoneDocuments } from '../phone/documents/phone-documents'
import { phoneFileNames } from '../phone/files/file-names'
import { PhoneFiles } from '../phone/files/phone-files'
import { ProtectedPlaces } from '../phone/files/protected-places'
import { serveChatSocket } from '../phone/live/chat-socket'
import { ConversationListeners } from '../phone/live/conversation-listeners'
import { PhoneKeyboard } from '../phone/live/phone-keyboard'
import { serveTerminalSocket } from '../phone/live/terminal-socket'
import { PhoneMemos } from '../phone/memo/phone-memo'
import { phoneSettings, registerPhoneRequests } from '../phone/requests'
import { PhoneRoutes } from '../phone/routes/phone-routes'
import { ActedRequests } from '../phone/server/acted-requests'
import { Held } from '../phone/server/held'
import { PageFiles } from '../phone/server/page-files'
import { PhoneServer } from '../phone/server/phone-server'
import type { SocketHandlers } from '../phone/server/phone-sockets'
import { PhoneSessions } from '../phone/sessions/phone-sessions'
import { storedEntry, storedSession, storedSettings } from '../records/store'
import { personAtDesk } from '../status/unseen-done'
import { buildFeedbackTerminalContext } from '../terminal/feedback-context'
import { OstrelReader, runOstrelInLoginShell } from '../usage/account-switcher'
import { appUsageForPhone } from '../usage/app-usage'
import type { Feedback } from './feedback'
import type { Services } from './services'

/**
 * Milliseconds between the first state change and the broadcast that covers it and whatever else
 * changes in that time.
 */
const STATE_PUSH_MS = 100

export interface Phone {
  server: PhoneServer
  /** Tells phones of conversations that changed. */
  conversations: ConversationListeners
  /** Listens if the settings say so. */
  start(): Promise<void>
  /**
   * Reaches `PhonePush` alone; the other parts made here aren't told of it.
   */
  forgetSession(sessionId: string): void
}

/**
 * `remote`, `hands` and `usage` aren't taken apart in `setupPhone`; they are reached through
 * `services` or by the helpers below, so they must stay in this list.
 */
type PhoneNeeds = Pick<
  Services,
  | 'app'
  | 'desktop'
  | 'store'
  | 'messages'
  | 'agents'
  | 'terminals'
  | 'remote'
  | 'status'
  | 'usage'
  | 'organisation'
  | 'hands'
  | 'controlApi'
  | 'chats'
>

/** Everything behind the phones' page. */
export function setupPhone(services: PhoneNeeds & { feedback: Feedback }): Phone {
  const {
    app,
    desktop,
    store,
    messages,
    agents,
    terminals,
    status,
    organisation,
    controlApi,
    chats,
    feedback,
  } = services
  const { home, userData, resources } = app.paths
  const { host, mirror, eventLog } = terminals
  const { env } = process
  const mask = maskOptions(home)
  // Wraps one text as a list of one line and takes the first masked line back; an empty result
  // gives an empty string.
  const maskLine = (text: string) => maskSecretLines([text], mask).lines[0] ?? ''
  // Input from phones has its own kind in the event log, apart from the `phone-file` entries that
  // `PhoneFiles` makes.
  const record = (sessionId: string, detail: string) => eventLog.record(sessionId, 'phone-input', detail)

  const folder = join(userData, 'phone')
  const devices = new PhoneDevices(join(folder, 'devices.json'))
  const acted = new ActedRequests(join(folder, 'acted.json'))
  const tailscale = new TailscaleStatus()
  // The last order of session ids that was reported, held in memory only. Null means that no
  // report has come yet, which is not the same as an empty list.
  const sidebar = { order: null as string[] | null }
  messages.listen('reportSidebarSessionOrder', (_, ids: unknown) => {
    // The message arrives untyped. Anything but an array leaves the last order in place, and
    // entries that aren't strings are dropped: `['a', 1, 'b']` is kept as `['a', 'b']`.
    if (Array.isArray(ids)) sidebar.order = ids.filter(id => typeof id === 'string')
  })
  const sessions = new PhoneSessions({
    store,
    // These are functions and not values, so that every look at the sessions reads the lists and
    // states as they are then, not as they were when the app started.
    relations: () => organisation.relations.list(),
    sessionFolders: () => organisation.folders.list(),
    recentSessions: () => organisation.recentSessions.list(),
    sidebarOrder: () => sidebar.order,
    statuses: () => status.poller.snapshot().changes,
    hasTerminal: id => host.hasTerminal(id),
    hasExited: id => mirror.hasExited(id),
    remoteState: id => services.remote.sessions.state(id),
    agentOf: id => chats.agentOf(id),
    maskLine,
  })
  // Files and sockets ask the same list that the phone shows, so they agree with it on which
  // sessions there are.
  const sessionExists = (id: string) => sessions.find(id) !== null
  const push = new PhonePush({
    keys: new PushKeys(join(folder, 'vapid.json')),
    subscriptionsPath: join(folder, 'push.json'),
    contact: () => phoneSettings(store).pushContact,
    // Both halves must hold. A focused window on a Mac that nobody has touched for a while doesn't
    // count as in use, and neither does a person who works in another app.
    macInUse: () =>
      desktop.windows.all().some(window => window.isVisible && window.isFocused) &&
      personAtDesk(desktop.power.idleSeconds()),
    session: id => sessions.find(id),
  })

  // Made before `files` and `routes`, which both look into it. A session that the phone's list
  // doesn't find has the name null here.
  const dock = composeDock(services, id => sessions.find(id)?.name ?? null, maskLine)
  // One instance for `files`, `documents` and the server, so that what one of them puts in can be
  // found by another. Separate instances would cut that link.
  const downloads = new Held()
  const protectedPlaces = new ProtectedPlaces(home, userData, env)
  const attachmentRoot = () => chatAttachmentRoot(userData)
  // Files and documents get the same roots and the same protected places; a change made for one of
  // them alone would let the two disagree on what a phone may reach.
  const roots = [home, ...temporaryFolders()]
  const files = new PhoneFiles({
    roots,
    protectedPlaces,
    sessionExists,
    mentionedPaths: id => chats.mentionedPaths(id),
    recentMentionedPaths: id => chats.recentMentionedPaths(id),
    // Only a dock document of kind `file` is given out. Another kind, like a key without a
    // document, gives null.
    dockFile: key => {
      const document = dock.documentAt(key)
      return document?.kind === 'file' ? document : null
    },
    attachmentRoot,
    // `joinLines: false` comes after the spread, so it wins over whatever `mask` says of joining
    // lines. `finishGently` runs the masking steps to their end.
    maskLines: lines => finishGently(maskInSteps(lines, { ...mask, joinLines: false })),
    record: (sessionId, detail) => eventLog.record(sessionId, 'phone-file', detail),
    downloads,
  })
  const documents = new PhoneDocuments({
    home,
    roots,
    protectedPlaces,
    files,
    findSession: id => sessions.find(id),
    // `server` is declared further down and itself needs `documents`, so this must stay a function
    // that reads it late. Called before the server is made, it would throw.
    stillAllowed: access => server.stillAllowed(access),
    downloads,
    bridge: readFileSync(join(resources, 'platform', 'phone-document.js'), 'utf8'),
  })
  // Push and the server get this same function, so changes from both fall under one wait. `server`
  // is read only when the timer fires, and by then `setupPhone` has returned.
  const onStateChange = pushState(() => messages.broadcast('phoneStateChanged', server.state()))
  const routes = new PhoneRoutes({
    sessions,
    service: controlApi.service,
    folderExists: id => organisation.folders.list().some(folder => folder.id === id),
    record,
    onEnded: (sessionId, name, by) => messages.broadcast('phoneEndedSession', { sessionId, name, by }),
    chats,
    threads: id => organisation.threads.of(id),
    // The names come from a folder on this machine, so a session on another host gets an empty
    // list, as an unknown session does. Its path would mean something else here.
    fileNames: async (sessionId, query) => {
      const found = storedEntry(store, sessionId)
      return found && !found.session.remote
        ? phoneFileNames(sessionFolder(found), query, protectedPlaces)
        : []
    },
    files,
    attachmentRoot,
    aliasesLoaded: agents.ensureShellAliases,
    maskLine,
    push,
    dock,
    usage: usageReader(services),
    memos: new PhoneMemos({
      // Read from the store on each call. An unknown session gives null; a known one passes both
      // its memo and its pages to `memoPagesOf`.
      read: id => {
        const session = storedSession(store, id)
        return session ? memoPagesOf(session.memo, session.memoPages) : null
      },
      write: controlApi.service.edits.setSessionMemo,
      mask: lines => maskInSteps(lines, { ...mask, joinLines: false }),
      record,
    }),
    documents,
    feedback: {
      enabled: feedback.isOn,
      isAllowedUrl: address => feedback.relay.isAllowedUrl(address),
      relay: request => feedback.relay.send(request),
      terminalContext: id =>
        buildFeedbackTerminalContext(id, {
          terminals: host,
          mirror,
          log: eventLog,
          agentStatus: id => status.resolver.getStatus(id)?.status ?? null,
          mask,
        }),
    },
    onPushChange: onStateChange,
  })
  const conversations = new ConversationListeners()
  const server: PhoneServer = new PhoneServer({
    devices,
    acted,
    push,
    tailscale,
    page: new PageFiles(join(resources, 'renderer')),
    documentTokens: documents.tokens,
    downloads,
    answers: {
      routes,
      documents,
      chatPreferences: () => storedSettings(store).chat ?? {},
      dockIsInstalled: () => dock.isInstalled(),
      // Null unless feedback is on and has an endpoint, so the phone's page gets the address and
      // the app's version together or not at all.
      feedback: () =>
        feedback.isOn() && feedback.endpoint
          ? { appVersion: app.identity.version, endpoint: feedback.endpoint }
          : null,
    },
    sockets: socketHandlers(services, { conversations, sessionExists, record }),
    // Switches the status service first and reads the snapshot after, so the changes handed back
    // are those that stand once the switch is made.
    followStatus: isOn => {
      status.setPhoneOn(isOn)
      return status.poller.snapshot().changes
    },
    // Only what the revoked device queued is dropped; messages queued by other devices or at the
    // desk stay.
    onDeviceRevoked: deviceId => chats.dropQueuedFrom(origin => isDeviceOwner(origin, deviceId)),
    onStateChange,
    maskLine,
  })
  registerPhoneRequests(messages, {
    store,
    server,
    devices,
    push,
    // Every queued message with an origin goes, whichever device sent it. Those without one stay
    // in the queue.
    dropAllQueued: () => chats.dropQueuedFrom(origin => origin !== undefined),
  })
  return {
    server,
    conversations,
    start: async () => {
      // A failure comes back as a value and is logged, not thrown, so whoever awaits `start`
      // carries on without the phones' server.
      const { error } = await server.apply(phoneSettings(store))
      if (error) console.error('[phone]', error)
    },
    forgetSession: id => push.forgetSession(id),
  }
}

/**
 * The socket's path is worked out once, from the environment at the start. Whether the dock is
 * installed and which link hosts the settings name are read on each call, so changes to them need
 * no restart.
 */
function composeDock(
  { app, store }: PhoneNeeds,
  sessionName: (id: string) => string | null,
  maskLine: (text: string) => string,
): PhoneDock {
  const { home } = app.paths
  const { env } = process
  const socketPath = dockLocation(env, app.system, home)
  return new PhoneDock({
    socketPath,
    isInstalled: () => dockIsInstalled(socketPath, env, home),
    sessionName,
    maskLine,
    linkHosts: () => phoneSettings(store).dockLinkHosts,
  })
}

interface SocketNeeds extends Pick<SocketHandlers, 'sessionExists'> {
  conversations: ConversationListeners
  record(sessionId: string, detail: string): void
}

/** What phones show as it happens. */
function socketHandlers(
  { terminals, status, chats, organisation, hands, remote }: PhoneNeeds,
  { conversations, sessionExists, record }: SocketNeeds,
): SocketHandlers {
  const { host, mirror } = terminals
  // Each call makes one subscription and one listener, and the function it returns undoes both in
  // reverse order. The caller must run that function once when it stops watching, or the chat
  // stays subscribed with nobody listening.
  const watchConversation = (id: string, onChange: (revision: number) => void) => {
    chats.subscribe(id)
    const release = conversations.add(id, onChange)
    return () => {
      release()
      chats.unsubscribe(id)
    }
  }
  const watchThreads = (id: string, onChange: () => void) => organisation.threadWatch.listen(id, onChange)
  // Made once, outside the `terminal` handler, so all terminal sockets share one keyboard and
  // through it the same typing lane as the rest of the app.
  const keyboard = new PhoneKeyboard({
    terminals: host,
    mirror,
    typing: hands.typing,
    inFront: hands.inFront.read,
    inputRefusal: remote.inputRefusal,
  })
  return {
    sessionExists,
    terminal: (socket, visit) =>
      serveTerminalSocket(socket, visit, {
        terminals: host,
        mirror,
        agentIn: status.agentIn,
        keyboard,
        record,
      }),
    chat: (socket, { sessionId }) => serveChatSocket(socket, sessionId, { watchConversation, watchThreads }),
  }
}

/** Many changes at once are told of once. */
function pushState(push: () => void): () => void {
  // True from the first call until its timer fires; calls in between return at once. With changes
  // at 0, 30 and 90 ms, `push` runs once at about 100 ms, and a change at 120 ms starts a new
  // wait.
  let isWaiting = false
  return () => {
    if (isWaiting) return
    isWaiting = true
    setTimeout(() => {
      // Cleared before `push` runs, so that a change during the push starts a new wait and isn't
      // lost, and a push that throws doesn't block later ones.
      isWaiting = false
      push()
    }, STATE_PUSH_MS)
  }
}

function usageReader({ usage }: Pick<PhoneNeeds, 'usage'>): () => Promise<PhoneUsageResponse> {
  // The switcher's reader is made once and kept for all calls. In each call the app's own snapshot
  // is taken first, before the wait for the switcher.
  const switcher = new OstrelReader(switcherCommand(process.env))
  return async () => ({ app: appUsageForPhone(usage.getSnapshot()), ostrel: await switcher.read() })
}

/** Tests bring an account switcher of their own, or have none. */
function switcherCommand(env: NodeJS.ProcessEnv): () => Promise<string> {
  // Without the test variable, this returns the function that runs the real command. With it, that
  // command is never run, so tests don't depend on the accounts of the machine.
  if (!env['ORVANE_TEST_USERDATA']) return runOstrelInLoginShell()
  const standIn = env['ORVANE_OSTREL_FAKE'] ?? 'exit 127'
  return async () => (await execAsync(standIn)).stdout
}

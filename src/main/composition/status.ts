/*
 * Wires up the reading of what agents are doing and passes it on to windows, phones and desktop
 * alerts. Hook events go into the resolver, and the activities join its answers with the screens,
 * the programs in front and the transcripts. The poller works on these activities and publishes
 * changes, while one shared set of reasons decides whether it runs. Terminals, windows, phone and
 * chats come as functions and are called only inside callbacks, because composeTerminals in turn
 * takes the finished status: calling one while composing would ask for something that isn't built
 * yet.
 */
import { basename } from 'node:path'
import type { AgentStatusUpdate } from '../../shared/agent-status'
import { type AgentKind, can } from '../../shared/agents'
import type { AppSettings } from '../../shared/records/settings'
import { readFrontPrograms } from '../agent-programs/front-programs'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { cutQuestionLine } from '../agent-programs/screen/question'
import type { ScreenStatus } from '../agent-programs/screen/screen-status'
import type { ConversationService } from '../conversation/conversation-service'
import { readPrompt } from '../conversation/prompts/read-prompt'
import { storedEntry, storedSettings, storedWorkspaces } from '../records/store'
import { AgentActivities, type Screens } from '../status/agent-activities'
import { AgentStatusResolver, type TerminalEntry } from '../status/agent-status-resolver'
import { CodexSubAgents } from '../status/codex-sub-agents'
import { FileTails } from '../status/file-tails'
import { LastTurnApiErrors } from '../status/last-turn-api-errors'
import { lastTurnError } from '../status/last-turn-error'
import { LinkedConversations } from '../status/linked-conversations'
import { ProgramsInFront } from '../status/programs-in-front'
import { ReportedStatuses } from '../status/reported-statuses'
import { registerStatusRequests } from '../status/requests'
import { SessionScreenStatusPoller } from '../status/session-screen-status-poller'
import { StatusPollerReasons } from '../status/status-poller-reasons'
import { personAtDesk, UnseenDone } from '../status/unseen-done'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { TranscriptReader } from '../transcript/transcript-reader'
import type { Phone } from './phone'
import type { Services } from './services'
import type { Terminals } from './terminals'
import type { Windows } from './windows'

export interface Status {
  resolver: AgentStatusResolver
  /** What every agent does: for whoever shows it, counts it or waits for it. */
  activities: AgentActivities
  /** The agent that runs in a terminal now, whatever the session's record says. */
  agentIn(terminalId: string): AgentKind | null
  reported: ReportedStatuses
  poller: SessionScreenStatusPoller
  /** The agent's question was answered from a chat. */
  noteAnswered(id: string): void
  /**
   * Decides together with the open page tabs and the phone whether the poller runs. At start-up it
   * is called after the stored records have been read.
   */
  applySessionStatusSetting(settings: AppSettings): void
  /** The main window shows no page any more. */
  clearPageTabs(): void
  /** Phones can reach this computer, or no longer. */
  setPhoneOn(isOn: boolean): void
}

interface StatusNeeds extends Pick<Services, 'app' | 'desktop' | 'store' | 'messages' | 'hooks'> {
  terminals(): Terminals
  windows(): Windows
  phone(): Phone
  chats(): ConversationService
}

/** What the agents are doing, as hooks, screens, transcripts and the windows tell. */
export function composeStatus(services: StatusNeeds): Status {
  const { desktop, store, messages, hooks, terminals, windows } = services
  const resolver = new AgentStatusResolver(
    () => terminalEntries(store),
    id => terminals().host.typedAt(id),
  )
  hooks.bridge.on('agent-event', event => resolver.applyEvent(event))
  // The listener uses unseenDone, a constant declared further down, so the resolver must not emit
  // a status before composeStatus has got there.
  resolver.on('status', update => {
    if (update.awaitingInput && !unseenDone.isLookedAt(update.terminalId)) notify(services, update)
  })

  const programsInFront = new ProgramsInFront({
    read: () => readFrontPrograms(terminals().host.listPtyPids()),
    lastOutputAt: id => terminals().mirror.lastOutputAt(id),
    title: id => terminals().mirror.title(id),
    onChanged: () => poller.nudge(),
  })
  let nextLook: NodeJS.Timeout | undefined
  // One timer serves all requests: while it is pending, later ones are dropped, even shorter ones.
  // After lookAfter(500), a lookAfter(100) changes nothing, and the nudge comes when the 500 ms
  // are over. The timer is unreferenced, so it doesn't keep the process alive.
  const lookAfter = (milliseconds: number) => {
    if (nextLook) return
    nextLook = setTimeout(() => {
      nextLook = undefined
      poller.nudge()
    }, milliseconds).unref()
  }
  const activities = createActivities(services, resolver, programsInFront, lookAfter)
  // Detection counts as on while its setting is absent. The setting is read from the store at each
  // call, so a change needs no new start.
  const reported = new ReportedStatuses(
    resolver,
    activities,
    () => storedSettings(store).hooks?.claudeCode?.detectRunning ?? true,
    update => messages.broadcast('agentStatusUpdate', update),
  )
  // Gives the id of the focused window, or null when none has the focus or the person is away,
  // since a window left in front doesn't mean that somebody looks at it.
  const unseenDone = new UnseenDone(() =>
    personAtDesk(desktop.power.idleSeconds()) ? (desktop.windows.focused()?.id ?? null) : null,
  )
  const poller = new SessionScreenStatusPoller({
    screens: {
      ids: () => terminals().mirror.ids(),
      hasExited: id => terminals().mirror.hasExited(id),
    },
    activities,
    unseenDone,
    // Windows get the whole message, phones only its changes.
    publish: message => {
      messages.broadcast('sessionScreenStatus', message)
      services.phone().server.statusChanged(message.changes)
    },
    ...(process.env['ORVANE_TERM_DEBUG'] === '1' ? { onTick: logTick } : {}),
  })

  const reasons = new StatusPollerReasons()
  // The phone and the settings call this even when nothing has changed, so start and stop can
  // reach a poller that is already in that state.
  const applyReasons = () => {
    poller.setSidebarShown(reasons.sidebarShown)
    if (reasons.running) poller.start()
    else poller.stop()
  }
  registerStatusRequests(messages, {
    resolver,
    reported,
    poller,
    isMainPage: caller => windows().application.isMainPage(caller),
    setPageTabOpen: (tab, open) => {
      if (reasons.setTab(tab, open)) applyReasons()
    },
    setOnScreen: (page, ids) => unseenDone.setOnScreen(page, ids),
  })

  return {
    resolver,
    activities,
    agentIn: id => programsInFront.agentIn(id),
    reported,
    poller,
    noteAnswered: id => unseenDone.noteAnswered(id),
    applySessionStatusSetting: ({ showSessionStatus }) => {
      // An absent setting counts as not shown.
      reasons.setSidebar(showSessionStatus === true)
      applyReasons()
    },
    clearPageTabs: () => {
      if (reasons.clearTabs()) applyReasons()
    },
    setPhoneOn: isOn => {
      reasons.phoneIsOn = isOn
      applyReasons()
    },
  }
}

/**
 * Builds the one reader of agent activity from its sources. The mirror, the host and the chats are
 * reached when a callback runs, not while this is built. For onPause, composeStatus passes
 * lookAfter, so the poller looks again once the given milliseconds are over.
 */
function createActivities(
  { app, store, terminals, chats }: StatusNeeds,
  resolver: AgentStatusResolver,
  programsInFront: ProgramsInFront,
  onPause: (left: number) => void,
): AgentActivities {
  const transcripts = new TranscriptReader({
    data: agent => AGENT_PROGRAMS[agent].dataPath(process.env, app.paths.home),
  })
  const conversations = new LinkedConversations(store)
  const tails = new FileTails(lastTurnError)
  const errors = new LastTurnApiErrors({
    conversations,
    locate: (...conversation) => transcripts.locate(...conversation),
    readError: file => tails.read(file),
    lastOutputAt: id => terminals().mirror.lastOutputAt(id),
    isShellInFront: id => programsInFront.isShell(id),
  })
  const subAgents = new CodexSubAgents({
    conversations,
    locate: id => transcripts.locate('codex', id),
    isInFront: id => programsInFront.agentIn(id) === 'codex',
  })
  const screens: Screens = {
    ids: () => terminals().mirror.ids(),
    has: id => terminals().mirror.has(id),
    hasExited: id => terminals().mirror.hasExited(id),
    lastOutputAt: id => terminals().mirror.lastOutputAt(id),
    typedAt: id => terminals().host.typedAt(id),
    takesPastesSince: id => terminals().mirror.takesPastesSince(id),
    awaitsMessage: id => terminals().mirror.awaitsMessage(id),
    screenStatus: id => inWordsOfCard(terminals().mirror, id, id => chats().agentOf(id)),
  }
  return new AgentActivities({
    screens: () => screens,
    ownState: id => programsInFront.ownState(id),
    told: id => resolver.getStatus(id),
    // Only a plain true counts; whatever else comes back is taken as no shell in front.
    isShellInFront: id => programsInFront.isShell(id) === true,
    lastTurnError: errors.lastTurnApiError,
    subAgentsWork: subAgents.areAtWork,
    onPause,
  })
}

/** What a screen tells of its agent. Rows, counts and alerts say what it asks as the chat's card does. */
export function inWordsOfCard(
  mirror: TerminalMirror,
  id: string,
  agentOf: (id: string) => AgentKind | null,
): ScreenStatus {
  const status = mirror.screenStatus(id)
  // Most ask nothing, and to look the agent up takes as long as the rest.
  if (status.question === null) return status
  // A session whose agent isn't known is read as one of Claude.
  const agent = agentOf(id) ?? 'claude'
  // The card is read only for agents that can show one. If it is found, it replaces just the
  // question and leaves the other fields of the status; otherwise the screen's own words stay.
  const card = can(agent, 'showCards') && readPrompt(mirror.screen(id), agent)
  return card ? { ...status, question: cutQuestionLine(card.question) } : status
}

/**
 * Flattens the sessions of all workspaces into one list, with the session's id as terminalId. It
 * is built anew from the store at each call.
 */
function terminalEntries(store: Services['store']): TerminalEntry[] {
  return storedWorkspaces(store).flatMap(({ sessions }) =>
    sessions.map(({ id, cwd, cliSessionId, cliToolName }) => ({
      terminalId: id,
      cwd,
      cliSessionId,
      cliToolName,
    })),
  )
}

/** The tools of Claude Code that ask the person something, and do nothing else. */
const OWN_QUESTIONS = ['AskUserQuestion', 'ExitPlanMode']

/** Tells the person that an agent needs them, unless they want to hear of nothing. */
function notify(
  { desktop, store, messages }: Pick<Services, 'desktop' | 'store' | 'messages'>,
  { terminalId, detail }: AgentStatusUpdate,
): void {
  // Absent settings count as wanting alerts; only a stored false silences them.
  if (!desktop.notifications.isSupported || storedSettings(store).notifications?.enabled === false) return
  // A terminal without a stored session gives an empty folder, and that leaves place empty too. A
  // cwd of /work/shop ends the general sentence with "in shop"; without a folder it ends after
  // "input".
  const folder = basename(terminalEntries(store).find(entry => entry.terminalId === terminalId)?.cwd ?? '')
  const place = folder && ` in ${folder}`
  // A detail of Bash gives "Waiting for approval: Bash". AskUserQuestion wants an answer and no
  // approval, so it gets the general sentence, as a missing detail does.
  const body =
    detail && !OWN_QUESTIONS.includes(detail)
      ? `Waiting for approval: ${detail}`
      : `An agent is waiting for your input${place}`
  const onPress = () => {
    // Looked up when the alert is pressed and not when it is shown, because the session may be
    // gone by then; in that case the press does nothing.
    const workspaceId = storedEntry(store, terminalId)?.workspace.id
    if (workspaceId === undefined) return
    const place = { workspaceId, sessionId: terminalId, isAskedFor: true }
    messages.broadcast('controlApiSession', { type: 'focus', ...place })
  }
  desktop.notifications.show({ title: 'Agent needs you', body, onPress })
}

/**
 * Used only when ORVANE_TERM_DEBUG is exactly 1.
 */
function logTick(milliseconds: number, sessionCount: number): void {
  console.log(`[session-screen-status] ${sessionCount} sessions in ${milliseconds.toFixed(1)} ms`)
}

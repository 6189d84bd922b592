/*
 * Sets up two kinds of work that run without a person: agents that repeat a task in terminals of
 * their own, and prompts that start at their times. `composeLoops` has to run first, because
 * `composeCrons` takes its manager and its page. Timed prompts open hidden sessions, whose state
 * is read through `backgroundState`; their questions go to the inbox, and a conversation can be
 * resumed in a new session in view. What they open and ask carries the same client mark, by which
 * their questions are found again.
 */
import { can } from '../../shared/agents'
import { CONVERSATION_ID } from '../../shared/conversation-ids'
import type { RunConversation } from '../../shared/schedule/jobs'
import { ConversationFiles } from '../agent-links/conversations/conversation-files'
import { claudeConfigDir } from '../agent-programs/claude/files'
import { allRollouts, codexHome, rolloutsOf } from '../agent-programs/codex/rollouts'
import { readOpenFiles } from '../agent-programs/processes/open-files'
import { screenBackground } from '../agent-programs/screen/status-rows'
import { readShellsInFront } from '../agent-programs/shells/shell-in-front'
import { controlApiSettings } from '../control-api/server/requests'
import { isFolderInTime } from '../disk/paths'
import { finish } from '../disk/steps'
import type { Hands } from '../new-sessions/hands'
import { storedSession, storedSettings } from '../records/store'
import type { BackgroundState } from '../schedule/background-sweep'
import { CronService } from '../schedule/cron-service'
import { CronStore } from '../schedule/cron-store'
import { freeShell } from '../schedule/free-shell'
import { LoopManager } from '../schedule/loop-manager'
import { LoopPage } from '../schedule/loop-page'
import { registerCronRequests, registerLoopRequests } from '../schedule/requests'
import { FileTails } from '../status/file-tails'
import { lastCodexError } from '../status/last-turn-error'
import type { Services } from './services'
import type { Terminals } from './terminals'
import type { Windows } from './windows'

/** Marks what scheduled prompts do in sessions. */
const CLIENT = 'autocron'

interface LoopNeeds extends Pick<Services, 'app' | 'store' | 'messages' | 'agents' | 'terminals'> {
  /**
   * Both are functions that are called only on use, so the loops can be composed before the hands
   * and the windows are there.
   */
  hands(): Hands
  windows(): Windows
}

/** The agents that repeat a task, each in a terminal of its own, and the page that shows them. */
export function composeLoops({ app, store, messages, agents, terminals, hands, windows }: LoopNeeds): {
  loops: LoopManager
  loopPage: LoopPage
} {
  const loopPage = new LoopPage(messages, () => windows().application)
  const shells = {
    terminals: terminals.host,
    mirror: terminals.mirror,
    // `shellInFront` also has an answer for "can't be told". Only a sure yes counts here, so an
    // unknown program in front is treated as not being a shell.
    isShellInFront: async (id: string) => (await shellInFront(terminals, id)) === true,
    shell: () => storedSettings(store).defaultShell,
  }
  const conversations = new ConversationFiles({
    claudeConfigDir: () => claudeConfigDir(process.env, app.paths.home),
    codexHome: () => codexHome(process.env, app.paths.home),
  })
  const loops = new LoopManager({
    store,
    terminals: terminals.host,
    rewriteCommand: command => agents.tracker.rewriteCommand(command),
    conversationFolder: async (id, projectFolder) => {
      // Null if the conversation isn't found, names no folder, or names one that `isFolderInTime`
      // doesn't confirm.
      const folder = (await conversations.find('claude', id, projectFolder))?.cwd
      return folder && (await isFolderInTime(folder)) ? folder : null
    },
    shellFolder: async id => {
      // The list goes from process id to terminal id, so the terminal is searched for by value.
      // Without a process the answer is null; otherwise it is the folder in which the process is
      // now, which may differ from where it started.
      const pid = [...terminals.host.listPtyPids()].find(([, terminal]) => terminal === id)?.[0]
      return pid === undefined ? null : (await readOpenFiles(pid)).cwd
    },
    freeShell: (id, folder) => freeShell(shells, id, folder),
    inTypingLane: (id, work) => hands().typing.inTypingLane(id, work),
    push: update => loopPage.send('loopUpdate', update),
  })
  registerLoopRequests(messages, loops, loopPage)
  return { loops, loopPage }
}

interface CronNeeds
  extends Pick<
    Services,
    | 'app'
    | 'desktop'
    | 'store'
    | 'messages'
    | 'agents'
    | 'terminals'
    | 'status'
    | 'organisation'
    | 'hands'
    | 'controlApi'
    | 'chats'
    | 'windows'
    | 'loops'
  > {
  loopPage: LoopPage
}

/** The prompts that start at their times. */
export function composeCrons(services: CronNeeds): CronService {
  const { app, desktop, store, messages, agents, terminals, organisation, hands, chats, loops, loopPage } =
    services
  const { service } = services.controlApi
  const { application } = services.windows
  // Uses `crons`, which is assigned further down, so it may run only once the service is built.
  // While the page isn't active nothing is sent.
  const tellPage = () => {
    if (loopPage.isActive) loopPage.send('cronState', crons.state())
  }
  const codexErrors = new FileTails(lastCodexError)
  /** Codex says of an error only in its conversation that its turn ended there. */
  const codexError = (sessionId: string) => {
    // A session without a conversation that can be resumed gives an empty object, so the check on
    // the next line covers it together with the other agents.
    const { agent, id } = resumableConversation(store, sessionId) ?? {}
    if (agent !== 'codex' || !id) return null
    const rollouts = finish(allRollouts(codexHome(process.env, app.paths.home)))
    // The last file of this conversation is the one that is read. If there is none, `at(-1)` is
    // undefined and no error is reported.
    const file = rolloutsOf(rollouts, id).at(-1)
    return file === undefined ? null : codexErrors.read(file)
  }
  // Filtered by the client mark, so that `withdrawQuestions` can't mark as read what someone else
  // put in the inbox.
  const questions = () =>
    organisation.inbox.list({ unreadOnly: true }).filter(({ client }) => client === CLIENT)
  const crons = new CronService({
    store: new CronStore(store, app.paths.home, tellPage),
    // `hidden` and `client` follow the spread, so the input can't override them. The answer is cut
    // to the named fields, and an empty note is left out altogether.
    openSession: async input => {
      const { sessionId, terminalStarted, promptSent, note } = await hands.opener.openSession({
        ...input,
        hidden: true,
        client: CLIENT,
      })
      return { sessionId, terminalStarted, promptSent, ...(note && { note }) }
    },
    background: {
      hiddenSessionIds: () => service.hiddenSessionIds(),
      state: id => backgroundState(services, id, codexError),
      isShown: id => chats.isShown(id),
      reveal: id => service.revealSession(id),
      conversation: id => resumableConversation(store, id),
      close: id => service.closeSession(id),
      askPerson: (sessionId, text) =>
        organisation.inbox.add({ sessionId, kind: 'question', text, client: CLIENT }),
      withdrawQuestions: id => {
        for (const question of questions())
          if (question.sessionId === id) organisation.inbox.markRead(question.id)
      },
      resume: async ({ agent, id, cwd, name, command }) => {
        // The window has to be there before a session opens with focus in it. It is brought
        // forward last, when there is a session to show.
        await application.ensureMainWindowForCron()
        const resume = await agents.restores.agentResumeCommand(agent, id, command)
        const { sessionId } = await hands.opener.openSession({
          path: cwd,
          command: resume,
          name,
          focus: true,
          client: CLIENT,
        })
        await application.bringMainWindowForward()
        return sessionId
      },
    },
    timing: testTiming(),
    loops: () => loops.getState(),
    hasTerminal: id => terminals.host.hasTerminal(id),
    typeIntoLoop: hands.typing.typeIntoLoop,
    ensureMainWindow: () => application.ensureMainWindowForCron(),
    apiOn: () => controlApiSettings(store).enabled,
    notify: (title, body) => {
      if (desktop.notifications.isSupported) desktop.notifications.show({ title, body })
    },
    focusSession: async (sessionId, terminal) => {
      // Loops are looked up first, by their terminal, since their own page shows them. After them
      // come stored sessions; an id that is neither gives false, and no window is brought forward.
      const isLoop = loops.getState().sessions.some(({ terminalId }) => terminalId === sessionId)
      if (isLoop) return loopPage.show(sessionId)
      if (!storedSession(store, sessionId)) return false
      service.focusSession(sessionId, { client: CLIENT, ...(terminal && { terminal }) })
      await application.bringMainWindowForward()
      return true
    },
  })
  registerCronRequests(messages, crons)
  // Jobs made over the API wait while it is off.
  let wasOn = controlApiSettings(store).enabled
  store.on('changed', key => {
    if (key !== 'settings') return
    const isOn = controlApiSettings(store).enabled
    // Any change of the settings gets this far, so the comparison limits the message to the moment
    // when the API is switched on or off.
    if (isOn !== wasOn) tellPage()
    wasOn = isOn
  })
  return crons
}

function backgroundState(
  { terminals: { host, mirror }, status }: Pick<Services, 'terminals' | 'status'>,
  id: string,
  codexError: (id: string) => string | null,
): BackgroundState {
  // The order of these checks decides. Without a terminal there is nothing to read. An exited
  // program is idle whatever its last activity was, so a session that ended while `waiting`
  // doesn't count as a question.
  if (!host.hasTerminal(id)) return { kind: 'gone' }
  const since = status.activities.restsSince(id)
  if (mirror.hasExited(id)) return { kind: 'idle', since }
  const { state, question, error } = status.activities.read(id)
  if (state === 'working') return { kind: 'working' }
  if (state === 'waiting') return { kind: 'question', question: question ?? 'it asks something' }
  // The activity says that the agent rests, but its screen can still show work in the background.
  // Without this check such a session would pass for idle and could be closed too early.
  if (screenBackground(mirror.screen(id))) return { kind: 'working' }
  // An error known from the activity comes first; `codexError` is asked only if there is none.
  // Both `idle` and `failed` carry the time since which the session rests.
  const failure = error ?? codexError(id)
  return failure === null ? { kind: 'idle', since } : { kind: 'failed', since, error: failure }
}

/** Only Claude Code and Codex go on with a conversation by its id. */
function resumableConversation(store: Services['store'], sessionId: string): RunConversation | null {
  const session = storedSession(store, sessionId)
  // The id is handed on to build a resume command, so one that doesn't have the form of a
  // conversation id is turned away here, as is a missing one.
  if (!session?.cliSessionId || !CONVERSATION_ID.test(session.cliSessionId)) return null
  const { cliToolName: agent, cliSessionId: id, cliCommand: command, cwd, name } = session
  if (!can(agent, 'keepFlags')) return null
  return { agent, id, cwd, name, ...(command && { command }) }
}

/** Whether a shell takes what is typed, if that can be told. */
async function shellInFront({ host }: Terminals, id: string): Promise<boolean | undefined> {
  // True or false if the terminal is in the result; undefined if nothing could be read or the
  // terminal has no entry.
  return (await readShellsInFront(host.listPtyPids()))?.get(id)
}

/** Tests can't wait as long as people. */
function testTiming(): { tickMs?: number; idleCloseMs?: number } {
  const { ORVANE_TEST_USERDATA: isTest, ORVANE_TEST_CRON_TIMING: timing } = process.env
  if (!isTest || !timing) return {}
  // `50,200` gives a tick of 50 and a close after 200. With `50` alone, the second value stays
  // NaN, fails `>= 0` and is left out. `0,0` keeps only `idleCloseMs`, since a tick must be above
  // zero. A part that isn't a number becomes NaN and is left out too.
  const [tickMs = 0, idleCloseMs = Number.NaN] = timing.split(',').map(Number)
  return { ...(tickMs > 0 && { tickMs }), ...(idleCloseMs >= 0 && { idleCloseMs }) }
}

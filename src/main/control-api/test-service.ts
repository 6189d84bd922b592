import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { PATH_WITH_STAND_INS } from '../../../test/stand-ins'
import { startsAgent } from '../../shared/commands/starts-agent'
import type { ControlApiSessionEvent } from '../../shared/control-api/session-event'
import type { TerminalSession } from '../../shared/records/workspaces'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import { CLISessionTracker } from '../agent-links/typed-input/cli-session-tracker'
import { readFrontPrograms } from '../agent-programs/front-programs'
import { Hands, type HandsDependencies } from '../new-sessions/hands'
import { ChecklistStore } from '../organisation/checklist-store'
import { InboxStore } from '../organisation/inbox-store'
import { SessionFolders } from '../organisation/session-folders'
import { SessionRelations } from '../organisation/session-relations'
import { openStore } from '../records/store'
import { AgentActivities } from '../status/agent-activities'
import { ProgramsInFront } from '../status/programs-in-front'
import { startHost } from '../terminal/test-terminals'
import { ApiInputLog } from '../typing/input-log/api-input-log'
import { ControlApiService, type ControlApiServiceDependencies } from './control-api-service'

/** Nobody waits as long for the stand-ins as for the agents, which take longer over Escape, too. */
export const PACE = 0.3
/**
 * The fixed prompt is what the code below looks for to tell that a shell is ready.
 */
const PROFILE = `PS1='$ '; ${PATH_WITH_STAND_INS}; export ORVANE_AGENT_ESCAPE_MS=60\n`

/** The service with real terminals, in which stand-ins for the agents run, and a main window that starts them. */
export function startService(dependencies: Partial<ControlApiServiceDependencies & HandsDependencies> = {}) {
  // Has to be there before the first shell starts, because bash reads its profile only then.
  writeFileSync(join(homedir(), '.bash_profile'), PROFILE)
  const folder = mkdtempSync(join(homedir(), 'service-'))
  const store = openStore(join(folder, 'config.json'), folder)
  // The workspace "w" is the one in which `openShell` opens its sessions.
  store.set('workspaces', [{ id: 'w', name: 'Project', path: folder, createdAt: 0, sessions: [] }])
  const tracker = new CLISessionTracker({ isAtPrompt: async () => false })
  const { host, mirror } = startHost(tracker)
  const events: ControlApiSessionEvent[] = []
  const inputs = new ApiInputLog(null)
  const relations = new SessionRelations(store)
  const sessionFolders = new SessionFolders(store)

  // Plays the main window's part: attaches a view, which starts the shell, and types the initial
  // command once the prompt shows.
  const startTerminal = async ({ id, cwd, initialCommand }: TerminalSession) => {
    const { attachToken } = await host.attachView(id, cwd, 100, 30, 'bash')
    host.releaseHold(id, attachToken)
    if (!initialCommand) return
    // The test may be over before the shell has begun.
    await eventually(() => expect(mirror.screen(id).includes('$') || !host.hasTerminal(id)).toBe(true))
    // The carriage return is the Enter key; without it the command would stay on the prompt line.
    host.writeInput(id, `${initialCommand}\r`)
  }
  // An object and not a plain variable, so that a test can set `isOpen` to false and have sessions
  // open without a terminal.
  const window = { isOpen: true }
  const programsInFront = new ProgramsInFront({
    read: () => readFrontPrograms(host.listPtyPids()),
    lastOutputAt: id => mirror.lastOutputAt(id),
    title: id => mirror.title(id),
    onChanged: () => {},
  })
  // Adds `typedAt` to the mirror itself, which stays the same object. A spread would copy only own
  // properties and lose methods that come from a class.
  const screens = Object.assign(mirror, { typedAt: (id: string) => host.typedAt(id) })
  const activities = new AgentActivities({
    screens: () => screens,
    ownState: id => programsInFront.ownState(id),
    told: () => null,
    isShellInFront: id => programsInFront.isShell(id) === true,
    lastTurnError: () => null,
    subAgentsWork: () => false,
  })
  const shared = {
    store,
    // Called for every broadcast, but only session notices are kept. They are recorded even while
    // the window is closed; just the terminal is missing then.
    broadcast: (event, ...args) => {
      if (event !== 'controlApiSession') return
      const notice = args[0] as ControlApiSessionEvent
      events.push(notice)
      // Not awaited: the notice returns at once while the shell is still starting, so whoever
      // needs the prompt has to wait for it.
      if (notice.type === 'opened' && window.isOpen) void startTerminal(notice.session)
    },
    terminals: host,
    mirror,
    relations,
    sessionFolders,
  } satisfies Partial<HandsDependencies>
  // `dependencies` is spread last here and in the service below, so a test can replace any part.
  // The replacement reaches only these two; the terminals and activities above keep what they were
  // built with.
  const hands = new Hands({
    ...shared,
    startCommands: {
      aliasesLoaded: async () => {},
      opensInChat: ({ openIn }) => openIn === 'chat',
      startsAgent,
    },
    watchCodexStart: vi.fn(),
    // Asks the activities anew at each call, as the rest time changes with every output.
    restsSince: id => activities.restsSince(id),
    pendingInput: id => tracker.getPendingInput(id),
    noteApiInput: (id, text, { caller, client }, at) =>
      inputs.note(id, text, { callerId: caller, client }, at),
    pace: PACE,
    ...dependencies,
  })
  // `conversations` is an empty object, so a test that lists or connects agents' conversations has
  // to pass its own.
  const service = new ControlApiService({
    ...shared,
    hands,
    activities,
    inbox: new InboxStore(store),
    checklists: new ChecklistStore(store),
    conversations: {} as AgentConversations,
    usage: () => ({}),
    forgetSession: id => mirror.detach(id),
    ...dependencies,
  })

  /**
   * The command that starts an agent by a script, and what that agent hears from then on. Where the script waits for
   * `told()`, it goes on once the test calls `tell`.
   */
  const agentCommand = (agent: string, script = '') => {
    // Each command gets a folder of its own, so two agents in one test never read each other's
    // script or messages.
    const name = join(mkdtempSync(join(folder, 'agent-')), 'heard')
    // Created empty, so that `heard` can be called before the agent has received anything.
    writeFileSync(name, '')
    // The script runs first; then the agent loops for good, noting each message and answering
    // "Done" if its work gives a true value. The doubled backslash leaves `\n` for the written
    // module to interpret.
    writeFileSync(
      `${name}.mjs`,
      `import { appendFileSync, existsSync, rmSync } from 'node:fs'
      import { setTimeout as sleep } from 'node:timers/promises'
      const told = async () => {
        while (!existsSync('${name}.told')) await sleep(20)
        rmSync('${name}.told')
      }
      const hear = text => appendFileSync('${name}', JSON.stringify(text) + '\\n')
      export default async agent => {
        ${script}
        for (;;) {
          hear(await agent.message())
          if (await agent.work(50)) agent.answer('Done')
        }
      }`,
    )
    // Each message is one line of JSON, in which line breaks are escaped: "a\nb" stays on one line
    // and comes back whole. The filter drops the empty piece after the last line break.
    const heard = () =>
      readFileSync(name, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map(line => JSON.parse(line))
    // The file is the signal: `told` looks for it every 20 ms and removes it, so one `tell`
    // releases one wait. Two calls before the script looks count as one.
    const tell = () => writeFileSync(`${name}.told`, '')
    // The variable is set for this one command only, so the same shell can later run another agent
    // with another script.
    return { command: `ORVANE_AGENT_SCRIPT=${name}.mjs ${agent}`, heard, tell }
  }

  /** Opens a session in which only a shell runs. */
  const openShell = async (): Promise<string> => {
    const { session } = await service.work.openSession({ workspaceId: 'w', client: 'test' })
    // The screen is a list of lines, so this waits for a line that is just the prompt's `$`.
    await eventually(() => expect(mirror.screen(session.id)).toContain('$'))
    return session.id
  }

  /** Opens a session with an agent that is ready for a message. */
  const openAgent = async (agent: string, script?: string) => {
    const { command, heard, tell } = agentCommand(agent, script)
    const id = await openShell()
    // Typed into a shell that is already open, as a person would start an agent, rather than given
    // as the session's initial command.
    host.writeInput(id, `${command}\r`)
    // Any one of the hints in `READY` will do, since each agent shows its own. It is declared
    // below, which works because this runs only after the module has loaded.
    await eventually(() => expect(mirror.screen(id).join('\n')).toMatch(READY))
    /** As a person stops it. OpenCode asks whether that was meant. */
    const stop = async () => {
      // `\x1b` is the Escape key. For agents other than OpenCode, one press is all.
      host.writeInput(id, '\x1b')
      if (agent !== 'opencode') return
      // The second Escape has to wait for the question; sent earlier, it might not be taken as the
      // answer to it.
      await eventually(() => expect(mirror.screen(id).join('\n')).toContain('esc again to interrupt'))
      host.writeInput(id, '\x1b')
    }
    return { id, heard, tell, stop }
  }
  return {
    folder,
    store,
    host,
    mirror,
    events,
    inputs,
    relations,
    sessionFolders,
    activities,
    window,
    hands,
    service,
    agentCommand,
    openShell,
    openAgent,
  }
}

/** What the agents' input boxes show below them. */
const READY = /\? for shortcuts|context left|ctrl\+p commands/

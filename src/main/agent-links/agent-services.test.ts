import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { PATH_WITH_STAND_INS } from '../../../test/stand-ins'
import type { Broadcast, WindowRequests } from '../../bridge/types'
import { unknownAgentCliStatuses } from '../../shared/agent-links'
import { findSession } from '../../shared/records/lists'
import type { TerminalSession } from '../../shared/records/workspaces'
import { heldCodexRollouts } from '../agent-programs/codex/open-conversation'
import { findCodexProcess } from '../agent-programs/foreground-agent'
import { isAlive, readAgentProcesses } from '../agent-programs/processes/process-table'
import { openStore, type RecordStore } from '../records/store'
import { startHost } from '../terminal/test-terminals'
import { type AgentServices, createAgentServices } from './agent-services'
import { registerAgentRequests } from './requests'

/**
 * Set as PS1 by the profile below, so its appearance means that bash has read the profile and
 * waits for a command.
 */
const PROMPT = 'READY$'
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

let folder: string
let project: string
let store: RecordStore
let services: AgentServices
/**
 * Each broadcast with all its arguments, the event's name first, in the order sent.
 */
let events: unknown[][]
let terminals: ReturnType<typeof startHost>
let ask: (name: string, ...args: unknown[]) => Promise<unknown>

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  // The temporary folder can lie behind a symbolic link, as on macOS, while a process reports its
  // resolved working folder. Tests compare the two as text.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'agents-')))
  project = join(folder, 'project')
  mkdirSync(project)
  vi.stubEnv('HOME', folder)
  vi.stubEnv('CLAUDE_CONFIG_DIR', join(folder, 'claude'))
  vi.stubEnv('CODEX_HOME', join(folder, 'codex'))
  writeFileSync(join(folder, '.bash_profile'), `PS1='${PROMPT}'; ${PATH_WITH_STAND_INS}\n`)
  store = openStore(join(folder, 'config.json'), folder)
  const session = (id: string): TerminalSession => ({ id, name: id, cwd: project, type: 'regular' })
  const sessions = [session('a'), session('b')]
  store.set('workspaces', [{ id: 'w', name: 'w', path: project, createdAt: 0, sessions }])
  store.set('settings', { ...store.get('settings')!, defaultShell: 'bash' })

  events = []
  services = createAgentServices({
    store,
    broadcast: ((...event: unknown[]) => events.push(event)) as Broadcast,
    codexHome: () => join(folder, 'codex'),
    isClaudeNew: () => false,
    // This and the callbacks below read `terminals` when called: the host is started further down,
    // because it needs the tracker that is being built here.
    listPtyPids: () => terminals.host.listPtyPids(),
    screens: () => terminals.mirror,
    foregroundAgent: id => terminals.host.foregroundAgent(id),
    frontProgram: id => terminals.host.frontProgram(id),
    // Stores the link at once, with the command from the hooks. Whether and when a typed resume is
    // linked then depends on the resume check alone.
    connect: async (terminalId, { agent, id }, { baseCommand }) =>
      services.links.persistDetectedSession({
        terminalId,
        cliToolName: agent,
        cliSessionId: id,
        baseCommand,
      }),
    noteCliSession: () => {},
  })
  terminals = startHost(services.tracker)
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  const requests: WindowRequests = {
    handle: (name, handler) => void handlers.set(name, handler as never),
    listen: () => {},
  }
  registerAgentRequests(requests, services, { get: async () => unknownAgentCliStatuses() })
  // Calls a registered handler as a page with id 1 would. Being async, it turns an error thrown by
  // the handler into a rejection.
  ask = async (name, ...args) => handlers.get(name)!({ pageId: 1 }, ...args)
})

afterEach(async () => {
  const shells = terminals.host.listPtyPids()
  // The map leads from process ids to terminal ids, and captures are kept by terminal id.
  for (const id of shells.values()) services.captures.stopCodexCapture(id)
  const rows = (await readAgentProcesses()) ?? []
  // Noted before the kill, since a process whose parent has died gets another parent id and could
  // no longer be traced to its shell.
  const running = rows.filter(({ pid, ppid }) => shells.has(pid) || shells.has(ppid))
  await terminals.host.killAll()
  // A process that is still ending could write into the folder while it is being removed.
  await eventually(() => expect(running.filter(({ pid }) => isAlive(pid))).toEqual([]))
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, maxRetries: 5 })
})

/** A terminal with a shell at its prompt, the stand-ins on its PATH. */
async function openTerminal(id: string): Promise<void> {
  const { attachToken } = await terminals.host.attachView(id, project, 100, 30, 'bash')
  terminals.host.releaseHold(id, attachToken)
  await shows(id, PROMPT)
}

const shows = (id: string, text: string) =>
  eventually(() => expect(terminals.mirror.screen(id).join('\n')).toContain(text))
const send = (id: string, ...chunks: string[]) => {
  for (const chunk of chunks) terminals.host.writeInput(id, chunk)
}
/**
 * Spreading the text sends every character as a write of its own, like single key presses, whereas
 * `send` keeps a chunk whole, as a paste arrives.
 */
const type = (id: string, text: string) => send(id, ...text)
const stored = (id: string) => findSession(store.get('workspaces')!, id)!.session

/** What the running Claude Code says about itself. */
async function runningClaude(): Promise<{ pid: number; sessionId: string; cwd: string }> {
  const registry = join(folder, 'claude', 'sessions')
  // With no registry or an empty one `name` is undefined and `join` throws, and a half-written
  // file fails to parse. Each failure just leads to another try.
  return eventually(() => {
    const [name] = existsSync(registry) ? readdirSync(registry) : []
    return JSON.parse(readFileSync(join(registry, name!), 'utf8'))
  })
}

test('a typed Claude Code start runs under the conversation id that its session shows', async () => {
  await openTerminal('a')
  type('a', 'claude\r')
  const running = await runningClaude()
  expect(running.sessionId).toMatch(UUID)
  expect(stored('a')).toMatchObject({
    cliToolName: 'claude',
    cliSessionId: running.sessionId,
    cliCommand: 'claude',
  })
  expect(events).toEqual([
    ['cliSessionDetected', expect.objectContaining({ sessionId: 'a', cliSessionId: running.sessionId })],
  ])
  const row = (await readAgentProcesses())!.find(({ pid }) => pid === running.pid)
  // The person typed only `claude`; the id was added to the line that ran. The stored `cliCommand`
  // above stays as typed, without the id.
  expect(row?.argv).toBe(`claude --session-id ${running.sessionId}`)

  // To the agent the same word is a message.
  await shows('a', '? for shortcuts')
  type('a', 'claude\r')
  await shows('a', 'You said: claude')
  expect(stored('a').cliSessionId).toBe(running.sessionId)
})

test('what a session was linked to holds again when the agent that was started never comes', async () => {
  await openTerminal('a')
  const before = { cliToolName: 'claude', cliSessionId: 'x', cliCommand: 'claude --verbose' } as const
  services.links.relink('a', before)
  // With nothing but /bin on the PATH the shell finds no claude, and the changed PATH also holds
  // for the `codex` typed later.
  type('a', 'PATH=/bin; claude\r')
  await shows('a', 'claude: command not found')
  await eventually(() => expect(terminals.mirror.screen('a').findLast(Boolean)).toContain(PROMPT))
  const awaited = services.captures.codexAwaitingFirstMessage
  // The wait for a first message can be over before the set is looked at, so the call itself is
  // recorded. The spy still lets it through.
  const add = vi.spyOn(awaited, 'add')
  type('a', 'codex\r')
  await eventually(() => expect(add).toHaveBeenCalledWith('a'))
  await eventually(() => expect([stored('a'), awaited.size]).toMatchObject([before, 0]))
  expect(events[1]).toEqual(['cliSessionDetected', expect.objectContaining({ cliToolName: 'claude' })])
  // The last broadcast carries the earlier link, command included, so listeners end up with the
  // same state as the store.
  expect(events.at(-1)).toEqual(['cliSessionDetected', { workspaceId: 'w', sessionId: 'a', ...before }])
})

test("text that merely begins with an agent's name reaches its reader unchanged", async () => {
  await openTerminal('a')
  // Each command leaves the shell or `read` waiting for text: an open here document, an open quote
  // and two reads. `shown` is what the last line ends with by then, and `end` closes what is still
  // open. The plain `read` prints nothing, so there the wait ends at the typed command's own
  // `out`.
  const cases: [command: string, shown: string, end: string][] = [
    ['cat <<END > out', '>', 'END\r'],
    ["printf '%s' '", '>', "' > out\r"],
    ['read name; echo "$name" > out', 'out', ''],
    ['read -p "Agent: " name; echo "$name" > out', 'Agent:', ''],
  ]
  for (const [command, shown, end] of cases) {
    type('a', `${command}\r`)
    await eventually(() => expect(terminals.mirror.screen('a').at(-1)).toMatch(new RegExp(`${shown}$`)))
    type('a', `claude\r${end}`)
    // An id added to the word would show up here. The open quote, for example, writes a newline,
    // `claude` and another newline, which trims to `claude`.
    await eventually(() => expect(readFileSync(join(project, 'out'), 'utf8').trim()).toBe('claude'))
    // Otherwise the next case could pass on the file that this one left.
    rmSync(join(project, 'out'))
  }
  expect(stored('a').cliSessionId).toBeUndefined()
})

test('a start typed behind a pasted command runs just as the line shows it', async () => {
  await openTerminal('a')
  mkdirSync(join(folder, 'elsewhere'))
  // The escape sequences are the marks that a terminal puts around pasted text.
  send('a', `\x1b[200~cd ${folder}/elsewhere && \x1b[201~`)
  type('a', 'claude\r')
  expect(await runningClaude()).toMatchObject({ cwd: join(folder, 'elsewhere') })
  // The start isn't first on its line, so no id is added and no link made. The session syncs,
  // which link such an agent by what it shows, aren't started in these tests.
  expect(stored('a').cliSessionId).toBeUndefined()
})

test('two Codex starts in one folder are linked, each to the conversation that it writes', async () => {
  await openTerminal('a')
  await openTerminal('b')
  type('a', 'codex --no-daemon -m o3\r')
  await shows('a', 'context left')
  type('b', 'codex --no-daemon\r')
  await shows('b', 'context left')
  await services.locator.poll()
  // Neither has been sent a message, so the poll finds nothing to link and both go on waiting.
  expect([...services.captures.codexAwaitingFirstMessage]).toEqual(['a', 'b'])
  expect(events).toEqual([
    ['agentPending', { sessionId: 'a', agent: 'codex' }],
    ['agentPending', { sessionId: 'b', agent: 'codex' }],
  ])

  // The one that started last speaks first, so pairing conversations with terminals by the order
  // of their starts would swap them.
  type('b', 'hello from b\r')
  type('a', 'hello from a\r')
  await shows('a', 'You said: hello from a')
  await shows('b', 'You said: hello from b')
  await services.locator.poll()
  expect(services.captures.codexAwaitingFirstMessage.size).toBe(0)
  expect(stored('a')).toMatchObject({ cliToolName: 'codex', cliCommand: 'codex --no-daemon -m o3' })
  for (const id of ['a', 'b']) {
    const pid = terminals.host.shellPid(id)!
    const codex = (await findCodexProcess(pid))!
    // The check goes by the process: the rollout that this terminal's own Codex holds open must
    // carry the linked id and this terminal's message.
    const [file] = (await heldCodexRollouts(codex.pid))!
    expect(file).toContain(stored(id).cliSessionId)
    expect(readFileSync(file!, 'utf8')).toContain(`hello from ${id}`)
  }

  // After a restart of Orvane.
  services.restores.markLinkedSessions()
  expect([...services.restores.pendingSessionRestores]).toEqual(['a', 'b'])
  const resume = await services.restores.getSessionResumeCommand('a')
  expect(resume).toBe(`codex --no-daemon -m o3 resume ${stored('a').cliSessionId}`)
})

test('a typed Codex resume is linked once that Codex runs', async () => {
  await openTerminal('a')
  type('a', 'codex --no-daemon\r')
  await shows('a', 'context left')
  type('a', 'hello\r')
  await shows('a', 'You said: hello')
  await services.locator.poll()
  const id = stored('a').cliSessionId
  type('a', '/quit\r')
  // Drops the link, so the id expected further down can come only from the resume.
  await ask('clearSessionCliInfo', 'w', 'a')
  // Until the shell is in front again, the resume would reach the old Codex as a message.
  await eventually(async () =>
    expect(await terminals.host.foregroundAgent('a')).toMatchObject({ kind: 'shell' }),
  )

  type('a', `codex --yolo resume ${id}\r`)
  await eventually(() => expect(stored('a').cliSessionId).toBe(id))
  // The command is kept without `resume` and the id, ready for a later resume to add them again.
  expect(stored('a')).toMatchObject({ cliToolName: 'codex', cliCommand: 'codex --yolo' })
})

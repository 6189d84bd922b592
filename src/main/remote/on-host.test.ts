/*
 * Runs the code for remote hosts against an ssh server that SshHost starts, and skips that group
 * where hasSshHost is false. Its tests share one host with its home folder, and one set of kept
 * connections, so whatever a test stops or changes there is met by the next. The last two tests
 * need no host: one reads an answer that was cut short, the other counts calls to a fake
 * connection.
 */
import { randomUUID } from 'node:crypto'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { hasSshHost, SshHost, until } from '../../../test/ssh-host'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { HostCommands } from './agents/host-commands'
import { TranscriptCopies } from './agents/transcript-copies'
import { listTmuxSessions, RemoteEnds } from './connection/tmux-sessions'
import { checkRemoteHost, readFindings } from './hosts/host-check'
import { KeptConnections } from './ssh/kept-connections'

describe.runIf(hasSshHost)('on a host', () => {
  let host: SshHost
  let ssh: string
  let connections: KeptConnections
  beforeAll(async () => {
    host = await SshHost.start()
    ssh = `${host.bin}/ssh`
    connections = new KeptConnections(ssh)
  })
  afterAll(async () => {
    // Kept connections go first, while their server is still there.
    connections.drop(['build-box'])
    await host.dispose()
  })
  // Paths are relative to the host's home; the ".." names the folder that holds the file, which is
  // made if need be.
  const write = (path: string, text: string) => {
    mkdirSync(join(host.home, path, '..'), { recursive: true })
    writeFileSync(join(host.home, path), text)
  }

  test('a check finds the programs, the login and the tokens, and never the secrets', async () => {
    // This claude says that it is logged in unless its token is "old". So "night" comes out as
    // logged out, while "work" and the login without a token come out as logged in.
    write(
      'bin/claude',
      `#!/bin/sh
case $1 in --version) echo "2.1.0 (Claude Code)" ;; *)
  [ "$CLAUDE_CODE_OAUTH_TOKEN" != old ] && is=true || is=false
  echo "{ \\"loggedIn\\": $is, \\"authMethod\\": \\"oauth_token\\" }" ;; esac`,
    )
    // The carriage return inside the version must be gone from the result, "codex-cli 1.0".
    write('bin/codex', "#!/bin/sh\nprintf 'codex-cli\\r 1.0\\n'")
    // $HOME is filled in as the line is written, the escaped $PATH only at login. "Welcome" gives
    // the check a greeting that it has to skip.
    host.run('chmod +x bin/*; echo "PATH=$HOME/bin:\\$PATH; echo Welcome" >>.profile')
    // The name "a.b" and the folder "token-folder" are missing from the expected tokens, so
    // neither may be listed.
    for (const [name, token] of ['work secret', 'night old', 'a.b x'].map(line => line.split(' '))) {
      write(`.config/orvane-tokens/token-${name}`, token!)
    }
    mkdirSync(join(host.home, '.config/orvane-tokens/token-folder'))
    const check = await checkRemoteHost('build-box', { ssh, home: host.home })
    // The whole result is compared, so a token's text in an additional field would fail the test.
    expect(check).toEqual({
      connected: true,
      tookMs: expect.any(Number),
      tmux: expect.stringMatching(/^tmux \d/),
      claude: '2.1.0 (Claude Code)',
      codex: 'codex-cli 1.0',
      claudeLogin: 'logged-in',
      claudeAuthMethod: 'oauth_token',
      claudeTokens: [
        { name: 'night', loggedIn: false },
        { name: 'work', loggedIn: true },
      ],
    })
    host.run("sed -i 's/; echo Welcome//' .profile")
    // As where an installer has added its folder in a file of interactive shells.
    const profile = readFileSync(join(host.home, '.profile'), 'utf8')
    // PATH is reset, and bin is added only where $- contains "i". Claude can then be found only if
    // an interactive shell is asked too.
    const late = 'PATH=/usr/bin:/bin; case $- in *i*) echo Welcome; PATH=$PATH:$HOME/bin ;; esac\n'
    appendFileSync(join(host.home, '.profile'), late)
    expect(await checkRemoteHost('build-box', { ssh, home: host.home })).toMatchObject({
      claude: '2.1.0 (Claude Code)',
      claudeLogin: 'logged-in',
    })
    write('.profile', profile)
    expect(await checkRemoteHost('nowhere.invalid', { ssh, home: host.home })).toMatchObject({
      connected: false,
      error: expect.stringContaining('nowhere.invalid'),
    })
    // Something that ssh would take for an option is answered with no time spent.
    expect(await checkRemoteHost('-x', { ssh, home: host.home })).toMatchObject({ tookMs: 0 })
  })

  test('its skills and commands are listed, with what they are for', async () => {
    // The name in the header, "ship", wins over the folder's name "release", and the host's home
    // is shortened to "~".
    write(
      '.claude/skills/release/SKILL.md',
      `---\nname: ship\ndescription: Ships from ${host.home}/app\n---\nText`,
    )
    write('.claude/skills/hidden/SKILL.md', '---\nuser-invocable: off\n---\nText')
    write('.claude/skills/Synced/SKILL.md', 'Text')
    // Has the same name as the skill above, which is the one that must be listed.
    write('.claude/commands/ship.md', 'Another')
    // The description starts after the empty line. Its 480 characters are cut to 300: "Moves
    // data." has 11, then come 288 more and the ellipsis.
    write('.claude/commands/db/migrate.md', `\n${'Moves data. '.repeat(40)}`)
    write('.claude/commands/a/b/c/d/deep.md', 'Too deep')
    const commands = new HostCommands(connections, '/home/me')
    const [list, again] = await Promise.all([commands.forHost('build-box'), commands.forHost('build-box')])
    // toBe asks for the very same object, so two requests at the same time must share one answer.
    expect(again).toBe(list)
    expect(list.commands).toEqual([
      { name: 'ship', description: 'Ships from ~/app', source: 'skill' },
      { name: 'db:migrate', description: expect.stringMatching(/^Moves data\..{288}…$/), source: 'command' },
    ])
    expect(commands.peek('build-box')).toEqual(list.commands)
  })

  test('a conversation is copied as it grows, and closing the session leaves nothing', async () => {
    const target: RemoteTarget = { host: 'build-box' }
    // The session's name in tmux comes from the id's part before the hyphen: "orva-12345678".
    const [sessionId, conversation] = ['12345678-9', randomUUID()]
    const heard = vi.fn()
    const copies = new TranscriptCopies({
      folder: join(host.folder, 'copies'),
      connections,
      // A fresh busyAt in each answer keeps the session from counting as idle, so the ticks go on
      // asking the host.
      sessions: () => [{ sessionId, target, hostPid: null, busyAt: Date.now() }],
      onConversation: heard,
      onStartChanged() {},
      onAnswer() {},
    })
    // Another session's name begins with that of this one.
    host.run('tmux -L orvane new-session -d -s orva-123456789x "exec sleep 600"')
    await copies.tick()
    expect(heard).not.toHaveBeenCalled()

    // The pane's shell has a child in the agent's place. When that child is killed, the shell goes
    // on to its own sleep, so the session outlives its agent.
    host.run('tmux -L orvane new-session -d -s orva-12345678 "sh -c \'sleep 600; :\'; exec sleep 600"')
    const pane = "$(tmux -L orvane list-panes -t =orva-12345678: -F '#{pane_pid}')"
    const child = `ps -A -o pid= -o ppid= | awk -v pane="${pane}" '$2 == pane { print $1 }'`
    await until(() => host.run(child) !== '', 'the program in the pane')
    const folder = `${host.home}/my app`
    // The file is named after the child's process number, while the pid inside is another one, so
    // the name has to do.
    const tell = (startedAt: number) =>
      write(
        `.claude/sessions/${host.run(child)}.json`,
        `{"pid": 1,\n "sessionId": "${conversation}", "cwd":"${folder}","startedAt":${startedAt}}`,
      )
    // Left behind by another process, which was killed and had the same number.
    tell(Date.now() - 60_000)
    await copies.tick()
    expect(heard).not.toHaveBeenCalled()
    tell(Date.now())
    const transcript = `.claude/projects/-home/${conversation}.jsonl`
    // These are 14 characters but 15 bytes. A copy that went on from the number of characters
    // would fetch the last byte twice, and the comparison below would fail.
    write(transcript, '{"first":"é"}\n')
    await copies.tick()
    const found = { agent: 'claude', id: conversation, folder }
    expect(heard).toHaveBeenLastCalledWith(sessionId, found, expect.any(Number))
    expect(Math.abs(Date.now() - heard.mock.lastCall![2])).toBeLessThan(20_000)
    const file = copies.fileFor(conversation)!
    expect(readFileSync(file, 'utf8')).toBe('{"first":"é"}\n')
    // Five MiB may take more than one round, hence two ticks before the comparison.
    appendFileSync(join(host.home, transcript), 'x'.repeat(5 * 1024 * 1024))
    await copies.tick()
    await copies.tick()
    expect(readFileSync(file).equals(readFileSync(join(host.home, transcript)))).toBe(true)
    // The file is now shorter than its copy, which must be started over and not added to.
    write(transcript, 'new\n')
    await copies.tick()
    expect(readFileSync(file, 'utf8')).toBe('new\n')

    const linked: RemoteTarget = { ...target, conversation: { agent: 'claude', id: conversation, folder } }
    const startsWith = (command?: string) =>
      copies.startOf(sessionId, { ...linked, ...(command && { command }) }).command
    const goesOn = `cd '${folder}'; claude --resume ${conversation}`
    expect(startsWith()).toBe(goesOn)
    // Neither the loss of the transcript nor the end of the agent may empty the copy or make
    // fileFor forget it.
    host.run(`rm ${transcript}`)
    await copies.tick()
    host.run(`kill ${host.run(child)}`)
    await copies.tick()
    expect([readFileSync(file, 'utf8'), copies.fileFor(conversation)]).toEqual(['new\n', file])
    expect([startsWith(), startsWith('git pull && claude "Hi"')]).toEqual([undefined, goesOn])

    const names = async () => (await listTmuxSessions(ssh, 'build-box', [])).sessions.map(({ name }) => name)
    expect(await names()).toEqual(['orva-12345678', 'orva-123456789x'])
    copies.forget(sessionId)
    const left = vi.fn()
    const ends = new RemoteEnds(ssh, left)
    ends.end(sessionId, 'Logs', target, true)
    // One of two has to remain: the session whose longer name begins in the same way.
    await until(async () => (await names()).length === 1, 'the end of the session')
    await until(() => !existsSync(file), 'the end of the copy')
    expect([copies.fileFor(conversation), left.mock.calls]).toEqual([undefined, []])

    await host.stopServer()
    ends.end(sessionId, 'Logs', target, true)
    ends.end('other', 'Tests', target, true)
    ends.end('new', 'Never there', target, false)
    await eventually(() => expect(left).toHaveBeenCalled())
    // Both failures arrive in a single call. "Never there", whose last argument was false, isn't
    // reported.
    expect(left.mock.calls[0]![0].names.sort()).toEqual(['Logs', 'Tests'])
    // The next test needs the server again.
    await host.startServer()
  })

  test('a host that refuses the login isn’t asked again, until the person has got in', async () => {
    const key = readFileSync(join(host.folder, 'login.pub'), 'utf8')
    // A connection that is still open would let commands through without a new login, so it is
    // dropped and given half a second to close.
    connections.drop(['build-box'])
    await new Promise(resolve => setTimeout(resolve, 500))
    // With this file empty the login is refused; its text was kept above to be put back.
    writeFileSync(join(host.folder, 'login.pub'), '')
    const run = () => connections.run('build-box', 'echo in', { timeoutMs: 9000, maxOutputBytes: 1000 })
    expect(await run()).toEqual({ ok: false, why: 'login' })
    const left = vi.fn()
    const ends = new RemoteEnds(ssh, left)
    ends.end('12345678-9', 'Logs', { host: 'build-box' }, true)
    await eventually(() =>
      expect(left).toHaveBeenCalledWith({
        host: 'build-box',
        names: ['Logs'],
        command: 'ssh -t build-box tmux -L orvane kill-session -t orva-12345678',
      }),
    )
    writeFileSync(join(host.folder, 'login.pub'), key)
    // The key is back, yet the answer stays the same: the refusal is remembered until noteLogin
    // clears it.
    expect(await run()).toEqual({ ok: false, why: 'login' })
    connections.noteLogin('build-box')
    expect(await run()).toMatchObject({ ok: true })
  })
})

test('an answer that was cut short counts as far as it came', () => {
  // What comes before the marker doesn't count. "-" reads as null and an empty claudeLogin as
  // 'unknown', while programs that weren't reached have no key at all.
  expect(readFindings('Welcome\n__ORVA_HOST_CHECK__\r\ntmux=-\r\nclaudeLogin=\r\n')).toEqual({
    tmux: null,
    claudeLogin: 'unknown',
  })
  // Without the marker even a line that looks like a finding is no answer.
  expect(readFindings('tmux=tmux 3')).toBeNull()
})

test('a host is left in peace while nothing happens in its sessions', async () => {
  let conversation = '-'
  let busyAt = 0
  // The fake host repeats the sentinel that it finds in the script, then reports session "a" with
  // the current conversation.
  const run = vi.fn(async (_host: string, script: string) => {
    const [sentinel] = /__ORVA_SYNC_\w+__/.exec(script)!
    return { ok: true as const, output: Buffer.from(`${sentinel}\n@@ a ${conversation} 0 0 0 0 \n`) }
  })
  const folder = mkdtempSync(join(tmpdir(), 'copies-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const copies = new TranscriptCopies({
    folder,
    connections: { run },
    sessions: () => [{ sessionId: 'a', target: { host: 'build-box' }, hostPid: null, busyAt }],
    onConversation() {},
    onStartChanged() {},
    onAnswer() {},
  })
  // Counts how many of three ticks reach the host; the calls of earlier rounds are cleared first.
  const ask = async () => {
    run.mockClear()
    for (let time = 0; time < 3; time++) await copies.tick()
    return run.mock.calls.length
  }
  // An idle session without a conversation is asked about once, and then no more in the next three
  // ticks.
  expect([await ask(), await ask()]).toEqual([1, 0])
  busyAt = Date.now()
  conversation = randomUUID()
  expect(await ask()).toBe(3)
  // An agent that waits may be given work elsewhere.
  busyAt = 0
  expect(await ask()).toBe(3)
})

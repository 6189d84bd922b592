/*
 * Checks how the program in front of a terminal is told, and that a text goes to an agent or an
 * empty prompt and nowhere else. Agents are scripted and started in several shells and in tmux,
 * where the terminal itself runs only tmux and the screen has to tell the rest. hands.inFront.read
 * gives the verdict, and chats.send and sendInput show what follows from it. The tests wait for
 * words on the screen before they write, since a key sent too early would reach another program.
 */
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { isInstalled } from '../../../test/is-installed'
import { PASTE_SHELL } from '../../../test/paste-shell'
import { AGENT_KINDS, type AgentKind } from '../../shared/agents'
import { startChats } from '../conversation/test-chat'

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  writeFileSync(join(homedir(), '.zshrc'), "PS1='%~ %# '\n")
  // An unset START makes this do nothing, so the file matters just for the start that sets it.
  writeFileSync(join(homedir(), '.bashrc'), 'eval "$START"\n')
})

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/**
 * Words that agents draw once they are ready; one of them is enough.
 */
const READY = /\? for shortcuts|context left|ctrl\+p commands/

/** Ways in which people start an agent, so that a shell takes its place when it ends. */
const STARTS: readonly [string, (command: string, name: string) => string[]][] = [
  ['the session’s shell', command => [command]],
  ['a second shell', command => ['bash --login', command]],
  ['a command that leaves a shell', command => [`sh -c "${command}; exec bash"`]],
  ['zsh', command => ['zsh', command]],
  ['tmux', (command, name) => [`tmux -L ${name} -f /dev/null new bash`, command]],
  [
    'a start file’s tmux',
    (command, name) => [`START='tmux -L ${name} -f /dev/null new "bash --norc"' bash`, command],
  ],
]

test('a text for an agent reaches it, wherever it was started, and nobody else once it has ended', async () => {
  const { chats, service, hands, host, mirror, openShell, agentCommand, link } = startChats()
  const run = async (agent: AgentKind, [where, start]: (typeof STARTS)[number]) => {
    const what = `${agent} in ${where}`
    const id = await openShell()
    const { command, heard } = agentCommand(agent)
    // The name of a tmux server of its own, so that runs side by side don't meet in one and each
    // can end its own.
    const name = id.slice(0, 8)
    for (const line of start(command, name)) {
      // Each line may start the shell that is to read the next one, which needs time to come up.
      await pause(500)
      host.writeInput(id, `${line}\r`)
    }
    await eventually(() => expect(mirror.screen(id).join('\n'), what).toMatch(READY))
    link(id, { cliToolName: agent })
    expect(await chats.send(id, 'One'), what).toEqual({ status: 'sent' })
    await service.work.sendInput(id, { text: 'Two' })
    await eventually(() => expect(heard(), what).toEqual(['One', 'Two']))

    host.writeInput(id, '/exit\r')
    await eventually(async () => expect((await hands.inFront.read(id)).agent, what).toBeNull())
    // A shell would print 'oops' for this. The chat answers with a reason, while sendInput rejects
    // with a code, so both ways are tried.
    expect(await chats.send(id, 'echo oops'), what).toMatchObject({ reason: 'no_agent' })
    await expect(service.work.sendInput(id, { text: 'echo oops' }), what).rejects.toMatchObject({
      code: 'agent_ended',
    })
    // Now cat reads the terminal and would put any text into the file. That the agent is gone must
    // still be known when no prompt shows it.
    host.writeInput(id, 'cat > notes\r')
    await eventually(() => expect(mirror.screen(id).join('\n'), what).toContain('cat > notes'))
    expect(await chats.send(id, 'echo oops'), what).toMatchObject({ reason: 'no_agent' })
    await expect(service.work.sendInput(id, { text: 'echo oops' }), what).rejects.toMatchObject({
      code: 'agent_ended',
    })
    expect(mirror.screen(id).join('\n'), what).not.toContain('oops')
    // A tmux server outlives the terminal that started it.
    if (where.includes('tmux')) spawnSync('tmux', ['-L', name, 'kill-server'])
  }
  const missing = ['zsh', 'tmux'].filter(program => !isInstalled(program))
  // A start is left out when its label names a program that isn't installed, so the label has to
  // name what it needs.
  const starts = STARTS.filter(([where]) => !missing.some(program => where.includes(program)))
  await Promise.all(starts.flatMap(start => AGENT_KINDS.map(agent => run(agent, start))))
})

test.runIf(isInstalled('tmux'))(
  'an agent of which only the screen tells is there while it is drawn anew',
  async () => {
    const { service, hands, host, mirror, openShell, agentCommand, link } = startChats()
    const run = async (known: 'seen' | 'recorded') => {
      const id = await openShell()
      const script = `agent.refresh(); await told(); agent.show(() => ''); await sleep(1000)`
      const { command, heard, tell } = agentCommand('claude', script)
      const name = id.slice(0, 8)
      host.writeInput(id, `tmux -L ${name} -f /dev/null new "${command}"\r`)
      await eventually(() => expect(mirror.screen(id).join('\n'), known).toMatch(READY))
      // The runs differ in how the agent is known: from a link, or from one look at the screen
      // while its words are still there.
      if (known === 'recorded') link(id, { cliToolName: 'claude' })
      else expect((await hands.inFront.read(id)).agent).toBe('claude')
      tell()
      await eventually(() => expect(mirror.screen(id).join('\n'), known).not.toMatch(READY))
      // The screen no longer shows an agent, yet that alone must not count as its end, or the text
      // below would be refused.
      expect(await hands.inFront.read(id), known).toMatchObject({ agent: 'claude', hasAgentEnded: false })
      await service.work.sendInput(id, { text: 'One' })
      await eventually(() => expect(heard(), known).toEqual(['One']))
      spawnSync('tmux', ['-L', name, 'kill-server'])
    }
    await Promise.all([run('seen'), run('recorded')])
  },
)

test.runIf(isInstalled('tmux'))(
  'what waits for an agent comes back when it was killed at work in tmux',
  async () => {
    const { chats, host, mirror, openShell, agentCommand, link } = startChats()
    const id = await openShell()
    const name = id.slice(0, 8)
    host.writeInput(id, `tmux -L ${name} -f /dev/null new "PS1='tmux $ ' ${PASTE_SHELL}"\r`)
    // The prompt differs from the outer shell's, so this row shows that the shell inside tmux is
    // reading.
    await eventually(() => expect(mirror.screen(id)[0]).toBe('tmux $'))
    // SIGKILL can't be caught, so the agent gets to draw nothing more. It would work for a minute,
    // which leaves time to queue a second message before it is killed.
    const script = `void told().then(() => process.kill(process.pid, 'SIGKILL'))
      await agent.message(); await agent.work(60_000)`
    const { command, tell } = agentCommand('claude', script)
    host.writeInput(id, `${command}\r`)
    await eventually(() => expect(mirror.screen(id).join('\n')).toMatch(READY))
    link(id, { cliToolName: 'claude' })
    expect(await chats.send(id, 'One')).toEqual({ status: 'sent' })
    await eventually(async () => expect(await chats.getConversation(id)).toMatchObject({ working: true }))
    expect(await chats.send(id, 'Two')).toEqual({ status: 'queued' })
    tell()
    // The waiting message is neither lost nor typed into the shell: it moves from queued to
    // unsent, with the reason.
    await eventually(async () =>
      expect(await chats.getConversation(id)).toMatchObject({
        working: false,
        queued: [],
        unsent: [{ text: 'Two', reason: 'no_agent' }],
      }),
    )
    spawnSync('tmux', ['-L', name, 'kill-server'])
  },
)

test.runIf(isInstalled('tmux'))(
  'an Escape makes no commands of what is left for a shell in tmux',
  async () => {
    const { hands, host, mirror, openShell } = startChats()
    const id = await openShell()
    const name = id.slice(0, 8)
    host.writeInput(id, `tmux -L ${name} -f /dev/null new "PS1='tmux $ ' ${PASTE_SHELL}"\r`)
    await eventually(() => expect(mirror.screen(id)[0]).toBe('tmux $'))
    // A bracketed paste begins with an Escape, too. Right after a lone one, the shell could
    // misread that beginning and take the lines as typed, each break being an Enter.
    host.writeInput(id, '\x1b')
    // Not awaited yet, since the right outcome depends on what the mirror knows: null means that
    // it can't tell whether the shell takes pastes.
    const left = hands.typing.leaveComment(id, 'echo one\necho two')
    // Since version 3.4, tmux doesn't tell what its shell takes.
    if (mirror.bracketedPaste(id) === null) await expect(left).rejects.toMatchObject({ code: 'no_paste' })
    else {
      await left
      // If the first line had been run, its output 'one' would stand between the two.
      await eventually(() => expect(mirror.screen(id).join('\n')).toMatch(/\$\n\necho one\necho two\n\n/))
    }
    spawnSync('tmux', ['-L', name, 'kill-server'])
  },
)

/**
 * 155 characters: 5 for 'echo ' and 30 times 5. The line wraps, so the cursor's row doesn't hold
 * the prompt.
 */
const WIDE = `echo ${'wide '.repeat(30)}`

/**
 * Keys that leave something at the prompt. Arrow up (\x1b[A) recalls a line without a letter being
 * typed, arrow left (\x1b[D) and Ctrl-A (\x01) put text behind the cursor. The third value
 * replaces the shell's prompt.
 */
const STANDS: readonly [what: string, keys: string[], prompt?: string][] = [
  ['a text', ['echo mine']],
  ['a line that was recalled', ['echo mine\r', '\x1b[A']],
  ['a line wider than the terminal', [WIDE]],
  ['a recalled line wider than the terminal', [`${WIDE}\r`, '\x1b[A']],
  ['a line in which the cursor went back', ['echo mine', '\x1b[D', '\x1b[D', 'x']],
  ['a line with the cursor at its start', ['echo mine', '\x01']],
  ['what was typed while a command ran', ['sleep 1\r', 'echo mine']],
  ['a text without a blank before it', ['echo mine'], '>'],
  ['the first half of a command', ['echo "mine\r']],
]
/**
 * Here the prompt is empty at the end, though keys were pressed in all cases but the first: Ctrl-U
 * (\x15) erases, Ctrl-C (\x03) gives up, and less takes the rest until q ends it.
 */
const STANDS_NOT: typeof STANDS = [
  ['nothing', []],
  ['a text that was erased', ['echo mine', '\x15']],
  ['a text that was given up', ['echo mine', '\x03']],
  ['a key that a program took', ['less notes\r', 'jj', 'q']],
  ['arrows that a program took', ['less notes\r', '\x1b[B', '\x1b[A', 'q']],
]

test('no text is added to what stands behind a prompt', async () => {
  const { service, host, openShell, mirror, folder } = startChats()
  writeFileSync(join(folder, 'notes'), 'line\n'.repeat(200))
  const type = async (shell: string, [what, keys, prompt]: (typeof STANDS)[number]) => {
    const id = await openShell()
    for (const text of [`${shell}\r`, ...(prompt ? [`PS1='${prompt}'\r`] : []), ...keys]) {
      host.writeInput(id, text)
      // Long enough for a program to start, short enough for 'sleep 1': 'echo mine' comes after
      // 600 ms, while it still runs. With the 800 ms below, the text is sent after about 2000 ms,
      // when the prompt is back.
      await pause(600)
    }
    await pause(800)
    // The command is typed as 40+2, so a row with just 42 is its output and shows that it ran
    // unmixed.
    const outcome = await service.work
      .sendInput(id, { text: 'echo $((40+2))' })
      .then(() => eventually(() => expect(mirror.screen(id), `${what} in ${shell}`).toContain('42')))
      .catch(({ code }) => code)
    return [shell, what, outcome === 'input_busy']
  }
  const shells = ['bash', 'zsh'].filter(isInstalled)
  const cases = shells.flatMap(shell => [...STANDS, ...STANDS_NOT].map(one => [shell, one] as const))
  // includes compares by identity, which works because the cases hold the same arrays. A refusal
  // is expected for exactly those from STANDS.
  expect(await Promise.all(cases.map(one => type(...one)))).toEqual(
    cases.map(([shell, one]) => [shell, one[0], STANDS.includes(one)]),
  )
})

test('an agent that has only drawn its name is starting, and a message waits until it shows its box', async () => {
  const { hands, mirror, openShell, agentCommand, host } = startChats()
  const run = async (agent: AgentKind) => {
    const id = await openShell()
    const { command, heard, tell } = agentCommand(
      agent,
      `agent.show(() => '>_ Some Agent (v1.2.3)'); await told(); hear(await agent.message())`,
    )
    host.writeInput(id, `${command}\r`)
    await eventually(() => expect(mirror.screen(id).join('\n'), agent).toContain('v1.2.3'))
    expect(await hands.inFront.read(id), agent).toMatchObject({ isAgentUnready: true })
    // Not awaited, because the script goes on to its box only after tell, a second later. Text
    // written before that would reach a program that isn't asking for a message yet.
    const sent = hands.typing.typeForChat(id, 'Hello')
    setTimeout(tell, 1000)
    expect(await sent, agent).toBe(true)
    await eventually(() => expect(heard(), agent).toEqual(['Hello']))
  }
  await Promise.all(AGENT_KINDS.map(run))
})

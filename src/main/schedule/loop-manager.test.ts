import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { PATH_WITH_STAND_INS } from '../../../test/stand-ins'
import { DEFAULT_LOOP_DETECTION, type LoopDetectionConfig } from '../../shared/records/settings'
import { ConversationFiles } from '../agent-links/conversations/conversation-files'
import { CLISessionTracker } from '../agent-links/typed-input/cli-session-tracker'
import { readOpenFiles } from '../agent-programs/processes/open-files'
import { readShellsInFront } from '../agent-programs/shells/shell-in-front'
import { openStore, type RecordStore } from '../records/store'
import { startHost } from '../terminal/test-terminals'
import { freeShell } from './free-shell'
import { LoopManager } from './loop-manager'

// Has to be written before a shell starts. The fixed prompt “$ ” is what the tests look for to
// tell a typed command or an idle shell.
writeFileSync(join(homedir(), '.bash_profile'), `PS1='$ '; ${PATH_WITH_STAND_INS}\n`)

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const conversations = new ConversationFiles({
  claudeConfigDir: () => join(homedir(), '.claude'),
  codexHome: () => join(homedir(), '.codex'),
})

function newStore(): RecordStore {
  const folder = mkdtempSync(join(homedir(), 'loops-'))
  const store = openStore(join(folder, 'config.json'), folder)
  const workspaces = ['a', 'b'].map(id => {
    mkdirSync(join(folder, id))
    return { id, name: id, path: join(folder, id), createdAt: 0, sessions: [] }
  })
  store.set('workspaces', workspaces)
  return store
}

/** The loops with real terminals, as after a start of Orvane. */
function startLoops(store: RecordStore) {
  const { host, mirror } = startHost()
  const tracker = new CLISessionTracker({ isAtPrompt: async () => true })
  const push = vi.fn()
  // The interrupting time is shorter than the usual ten seconds, so the test with a program that
  // won't leave ends sooner.
  const shells = {
    terminals: host,
    mirror,
    // Without a reading, or without an entry for this terminal, the answer is false, so nothing is
    // typed on a guess.
    isShellInFront: async (id: string) => (await readShellsInFront(host.listPtyPids()))?.get(id) === true,
    shell: () => 'bash',
    interruptingMs: 3000,
  }
  const loops = new LoopManager({
    store,
    terminals: host,
    rewriteCommand: command => tracker.rewriteCommand(command),
    conversationFolder: async (id, folder) => (await conversations.find('claude', id, folder))?.cwd ?? null,
    shellFolder: async id => {
      // The map leads from process to terminal, so it is searched by its values. The terminal must
      // be running here.
      const [pid] = [...host.listPtyPids()].find(([, terminal]) => terminal === id)!
      return (await readOpenFiles(pid)).cwd
    },
    freeShell: (id, folder) => freeShell(shells, id, folder),
    inTypingLane: (_, work) => work(),
    push,
  })
  // Its timers would write into a folder that is gone.
  onTestFinished(() => loops.stop())
  const open = (workspace: string) => {
    const project = loops.promote(workspace).projects.find(({ name }) => name === workspace)!
    return loops.openTerminal(project.id)!
  }
  const stored = (id: string) => loops.getState().sessions.find(session => session.id === id)
  const text = (terminalId: string) => mirror.logicalTail(terminalId, 200).join('\n')
  /** Runs a program there that decides itself what comes of an interruption. */
  const occupy = async (terminalId: string, interrupted: string) => {
    const file = join(mkdtempSync(join(homedir(), 'program-')), 'program.mjs')
    const script = `let at = 0; process.on('SIGINT', () => { ${interrupted} }); setInterval(() => {}, 1000)`
    writeFileSync(file, `${script}; console.log('begun')`)
    host.writeInput(terminalId, `node ${file}\r`)
    // Waits until the handler for the interruption is in place; an earlier one would simply end
    // the program.
    await eventually(() => expect(text(terminalId)).toContain('begun'))
  }
  return { host, mirror, loops, push, open, stored, text, occupy }
}

test('a loop restarts in its conversation, wherever it was left', async () => {
  const store = newStore()
  const run = startLoops(store)
  const { host, mirror, loops } = run
  const { id, terminalId } = run.open('a')
  // Opening a workspace again gives the same loop and terminal, not a second one.
  expect(run.open('a')).toMatchObject({ id, terminalId })
  /** The agent that was started last has drawn its input box. */
  const isReady = (command: string, { text } = run) =>
    eventually(() => {
      // Looks only at what follows the last start. The split leaves something after its first part
      // just when the input box was drawn since then, so the box of an earlier agent doesn't
      // count.
      const [, ...last] = text(terminalId).split('$ claude').at(-1)!.split('? for shortcuts')
      expect(last).not.toEqual([])
      expect(text(terminalId)).toContain(command)
    })

  // Nothing runs there yet. Where nothing was said, there is nothing to resume.
  const begun = await loops.restart(id)
  await isReady(`claude --session-id ${begun!.cliSessionId}`)
  // Still started with --session-id and not --resume, because nothing was said in the first
  // conversation.
  const { cliSessionId } = (await loops.restart(id))!
  await isReady(`claude --session-id ${cliSessionId}`)
  host.writeInput(terminalId, 'Go on\r')
  await eventually(() => expect(run.text(terminalId)).toContain('You said: Go on'))

  // The first interruption only empties the input box.
  host.writeInput(terminalId, 'half a line')
  await eventually(() => expect(run.text(terminalId)).toContain('half a line'))
  const [restarted, joined] = await Promise.all([loops.restart(id), loops.restart(id)])
  // A restart asked for while another is under way gets the very same result, so the terminal
  // isn't interrupted and typed into twice.
  expect(joined).toBe(restarted)
  expect(restarted).toMatchObject({ cliSessionId, loopCount: 0, status: 'ready' })
  const resume = `claude --resume ${cliSessionId}`
  await isReady(resume)

  const leaveAgent = async () => {
    host.writeInput(terminalId, '\x03')
    await eventually(() => expect(run.text(terminalId)).toMatch(/\$ *$/))
    // Clears the old command and input box away, so that the next wait can't be met by what an
    // earlier restart printed.
    host.clearTerminal(terminalId)
  }
  await leaveAgent()
  // Ends when it is interrupted twice in a row.
  await run.occupy(terminalId, 'if (Date.now() - at < 800) process.exit(); at = Date.now()')
  await loops.restart(id)
  await isReady(resume)

  await leaveAgent()
  // freeShell interrupts before it looks whether the shell is free, so the half-typed line is
  // thrown away and the agent's command isn't appended to it.
  host.writeInput(terminalId, 'echo half a command')
  await eventually(() => expect(run.text(terminalId)).toMatch(/half a command$/))
  await loops.restart(id)
  await isReady(resume)

  await leaveAgent()
  host.writeInput(terminalId, 'exit\r')
  // Only after the exit is noted does freeShell start a new shell; before that it would try to
  // interrupt the old one.
  await eventually(() => expect(mirror.hasExited(terminalId)).toBe(true))
  await loops.restart(id)
  await isReady(resume)
  loops.stop()
  await host.killAll()

  // A fresh host knows none of the terminals, so the conversation to resume can only come from the
  // store.
  const next = startLoops(store)
  await next.loops.restart(id)
  await isReady(resume, next)
  expect(next.stored(id)).toMatchObject({ cliSessionId })
})

test('a loop goes on in the folder in which its conversation ran', async () => {
  const store = newStore()
  const { host, loops, open, text } = startLoops(store)
  const { id, terminalId } = open('a')
  // As conversations name their folders.
  const folder = join(realpathSync(store.get('workspaces')![0]!.path), 'inside')
  mkdirSync(folder)
  await loops.restart(id)
  // Ends the shell in the workspace, so that the same terminal can be opened again in the folder
  // inside it.
  await host.killAll()
  const { attachToken } = await host.attachView(terminalId, folder, 80, 30, 'bash')
  host.releaseHold(terminalId, attachToken)
  const cliSessionId = randomUUID()
  host.writeInput(terminalId, `claude --session-id ${cliSessionId}\r`)
  await eventually(() => expect(text(terminalId)).toContain('? for shortcuts'))
  host.writeInput(terminalId, 'Go on\r')
  await eventually(() => expect(text(terminalId)).toContain('You said: Go on'))
  // Tells the loop of an agent that was typed by hand, whose conversation takes the place of the
  // one that the restart began.
  loops.noteCliSession({ terminalId, cliSessionId, cliToolName: 'claude', baseCommand: 'claude' })

  // The shell stands there already.
  await loops.restart(id)
  // The prompt stands right before the command, which shows that no change of folder was typed.
  await eventually(() => expect(text(terminalId)).toContain(`$ claude --resume ${cliSessionId}`))
  loops.stop()
  await host.killAll()
  const next = startLoops(store)
  await next.loops.restart(id)
  // The new shell doesn't stand in the conversation's folder, so cd has to come first for the
  // agent to resume there.
  await eventually(() =>
    expect(next.text(terminalId)).toContain(`$ cd ${folder}; claude --resume ${cliSessionId}`),
  )
})

test('nothing is typed into a program that won’t leave, and the loop stays as it was', async () => {
  const { host, loops, open, stored, text, occupy } = startLoops(newStore())
  const { id, terminalId } = open('a')
  const { attachToken } = await host.attachView(terminalId, homedir(), 80, 30, 'bash')
  host.releaseHold(terminalId, attachToken)
  await occupy(terminalId, `console.log('interrupted')`)
  // Gives the loop a conversation, so there is something that a failed restart could change.
  loops.noteCliSession({ terminalId, cliSessionId: 'x', cliToolName: 'claude', baseCommand: 'claude' })
  // The status is left out of the comparison, because the program's answers to the interruptions
  // are output and may change it.
  const { status: _, statusSince: __, ...before } = stored(id)!
  await expect(loops.restart(id)).rejects.toThrow('did not end when it was interrupted')
  expect(stored(id)).toMatchObject(before)
  expect(text(terminalId)).toContain('interrupted')
  expect(text(terminalId)).not.toContain('claude')
})

test('settings that lack a part have its usual value', () => {
  const store = newStore()
  const settings = store.get('settings')!
  // The cast lets through settings with one part only, as a stored file may hold them.
  store.set('settings', { ...settings, loopDetection: { countMode: 'start' } as LoopDetectionConfig })
  expect(startLoops(store).loops.getConfig()).toEqual({ ...DEFAULT_LOOP_DETECTION, countMode: 'start' })
})

test('a loop’s rounds follow from its output, which nothing holds up', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.useFakeTimers({ now: 0 })
  const store = newStore()
  const { host, loops, push, open, stored } = startLoops(store)
  // The last is done first: the end of the host takes time.
  onTestFinished(() => void vi.useRealTimers())
  const { id, terminalId, loopProjectId } = open('a')
  loops.setConfig({ countMode: 'settle', debounceMs: 0, stoppedIdleMs: 10_000 })
  const writes = vi.spyOn(store, 'change')
  /** Prints for three seconds. */
  const work = () => {
    for (let time = 0; time < 3000; time += 100) {
      host.onOutput(terminalId, 'output')
      host.onOutput('another', 'output')
      vi.advanceTimersByTime(100)
    }
  }
  const status = () => stored(id)!.status
  work()
  // Thirty outputs, and as many from a terminal without a loop, cause a single writing: the status
  // is stored when it changes, not at each output.
  expect([status(), writes.mock.calls.length]).toEqual(['running', 1])
  vi.advanceTimersByTime(1400)
  // The last output came at 2900 and the time is now 4400, so a lull of 1500 ms makes the loop
  // ready. The first round only prepares the count, which stays 0.
  expect([status(), stored(id)!.loopCount]).toEqual(['ready', 0])
  // A program that draws its screen again for another size does no round.
  host.events.emit('resized', terminalId, 90, 30)
  host.onOutput(terminalId, 'the same screen')
  expect(status()).toBe('ready')
  // Lets the time around the resize pass, so that the following output is taken for work again.
  vi.advanceTimersByTime(500)
  push.mockClear()
  work()
  vi.advanceTimersByTime(9900)
  // Work began at 4900 and printed last at 7800. The round counts 1500 ms later, at 9300, and the
  // loop is stopped after 10,000 idle ms, at 17800.
  expect(stored(id)).toMatchObject({
    status: 'stopped',
    loopCount: 1,
    lastLoopAt: 9300,
    recentLoops: [{ index: 1, at: 9300 }],
  })
  // The round is told by itself, too.
  expect(push.mock.calls.map(([{ state }]) => state.sessions[0].loopCount)).toEqual([0, 1, 1, 1])

  // A failed writing is logged once and must not stop the counting: the round that began meanwhile
  // still becomes the second.
  writes.mockImplementation(() => {
    throw new Error('ENOSPC')
  })
  work()
  expect(error).toHaveBeenCalledOnce()
  writes.mockRestore()
  vi.advanceTimersByTime(1500)
  expect(stored(id)).toMatchObject({ status: 'ready', loopCount: 2 })

  // Starts the timers of a round, so that the removal has something to clear.
  host.onOutput(terminalId, 'output')
  expect(loops.remove(loopProjectId)).toEqual({ projects: [], sessions: [] })
  expect(vi.getTimerCount()).toBe(0)
  // Output from the terminal of a removed loop must not start a timer again.
  host.onOutput(terminalId, 'output')
  expect(vi.getTimerCount()).toBe(0)
})

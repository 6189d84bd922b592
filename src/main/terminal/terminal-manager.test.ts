/*
 * Drives a terminal host with real shells and compares what its views, its mirror and its events
 * tell of them. Tests typically open a view on terminal `a`, type a command through `run`, and
 * poll with `eventually` or `showsLine`, because output arrives in its own time. Some follow real
 * processes by the pids that scripts write into the home folder. Processes that are meant to
 * outlive their terminal are ended in onTestFinished, where changes to the environment are undone
 * too.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { emulatorInternals } from '../../shared/emulator/internals'
import { HISTORY_LINES } from '../../shared/emulator/waiting-output'
import { isAlive } from '../agent-programs/processes/process-table'
import { readShellsInFront } from '../agent-programs/shells/shell-in-front'
import { announceShellEnds, withoutWayOn } from './shell-end'
import { linesOf, showsLine, startHost } from './test-terminals'

const home = homedir()

test('Views that attach while a program prints show every line once', async () => {
  const { mirror, openView, run } = startHost()
  const first = await openView()
  run('for ((i = 1; i <= 9000; i++)); do echo $i; done')
  // The highest number on the mirror's screen. Prompts and commands become NaN and are dropped,
  // and the 0 covers a screen without numbers.
  const printed = () => Math.max(0, ...mirror.screen('a').map(Number).filter(Number.isFinite))
  const views = [first]
  // Each further view joins in the middle of the output, so its snapshot and the chunks after it
  // must meet without a gap or a repeat.
  for (const moment of [10, 1500, 4000, 6500]) {
    await eventually(() => expect(printed()).toBeGreaterThan(moment))
    views.push(await openView())
  }
  for (const view of views) {
    await showsLine(view, '9000')
    const numbers = linesOf(view)
      .filter(line => /^\d+$/.test(line))
      .map(Number)
    // A late view needn't reach back to 1, so the check begins at the first number that it holds:
    // from 2001 on, it expects 7000 numbers up to 9000.
    const start = numbers[0]!
    expect(numbers).toEqual(Array.from({ length: 9000 - start + 1 }, (_, index) => start + index))
  }
  expect(linesOf(first)).toContain('1')
})

test('A program that prints faster than it is read waits, and loses nothing', async () => {
  const { window, host, openView, run } = startHost()
  const view = await openView()
  let sent = 0
  window.listen('a', text => {
    sent += text.length
  })
  window.isSlow = true
  run('yes "$(printf %0200d)"')
  await eventually(() => expect(sent).toBeGreaterThan(2_000_000))
  let held = 0
  // Two equal counts half a second apart mean that the flow has stopped. `yes` never ends by
  // itself, so it must be waiting.
  while (sent !== held) {
    held = sent
    await sleep(500)
  }
  expect(held).toBeLessThan(6_000_000)

  // Ctrl+C goes in while the output is still held back; the prompt after `^C` shows that it
  // reached the program and that the view caught up.
  host.writeInput('a', '\x03')
  window.catchUp()
  const end = () => linesOf(view).join('\n').trimEnd().slice(-10)
  await eventually(() => expect(end()).toMatch(/\^C\n\$$/))

  // The program ends while it is held back. Its last lines come all the same.
  window.isSlow = true
  // `exec` puts seq in the place of the shell, so the end of seq is the end of the terminal's
  // program, with status 0.
  run('exec seq 1 90000')
  const exited = vi.fn()
  host.events.on('exited', exited)
  setTimeout(() => window.catchUp(), 500)
  await eventually(() =>
    expect(exited).toHaveBeenCalledWith('a', { by: 'program', exitCode: 0, folder: home }),
  )
  await showsLine(view, '90000')
  const lines = linesOf(view)
  const history = lines.slice(0, lines.lastIndexOf('90000') + 1)
  expect(history.length).toBeGreaterThan(HISTORY_LINES)
  // The view keeps only the latest lines, which must run without a gap up to 90000. With 10,001 of
  // them, the first would have to be 80000.
  expect(history).toEqual(history.map((_, index) => String(90000 - history.length + index + 1)))
})

test('A shell knows its own terminal, not the one that Orvane was started in', async () => {
  const { openView, run } = startHost()
  // The variables are set before the view opens, since the shell's environment is put together
  // when it starts.
  vi.stubEnv('TMUX', '/tmp/tmux-0/default,1,0')
  vi.stubEnv('COLUMNS', '200')
  vi.stubEnv('LC_TERMINAL', 'iTerm2')
  vi.stubEnv('CODEX_THREAD_ID', 'of another')
  onTestFinished(() => void vi.unstubAllEnvs())
  const view = await openView()
  // printenv skips variables that aren't set and xargs joins the rest into one line, so a variable
  // that slipped through would show as an extra word.
  run('echo "[$(printenv TMUX COLUMNS LC_TERMINAL CODEX_THREAD_ID TERM TERM_PROGRAM COLORTERM | xargs)]"')
  await showsLine(view, '[xterm-256color Orvane truecolor]')
})

// The default of 1 is placed before the inherited variables, which therefore win: a 0 that the
// person has set stays 0.
test.each([
  [undefined, '1'],
  ['0', '0'],
])(
  'Claude Code keeps its conversation in the terminal when ← is pressed, unless the person has said %j',
  async (own, set) => {
    vi.stubEnv('CLAUDE_CODE_DISABLE_AGENT_VIEW', own)
    onTestFinished(() => void vi.unstubAllEnvs())
    const { openView, run } = startHost()
    const view = await openView()
    run('echo "[$CLAUDE_CODE_DISABLE_AGENT_VIEW]"')
    await showsLine(view, `[${set}]`)
  },
)

test('A shell starts in its folder, whatever that is called', async () => {
  // The quotes, the spaces, the `$(exit)` and the backslash would break a path pasted into shell
  // code. The real path is taken because the temporary folder may lie behind a link, and `$PWD` is
  // compared with it.
  const folder = join(realpathSync(mkdtempSync(join(tmpdir(), 'shell-'))), `-P 'a" $(exit) \\b`)
  mkdirSync(folder)
  onTestFinished(() => rmSync(dirname(folder), { recursive: true }))
  const { host, mirror } = startHost()
  // With 200 columns the long path stays on one line, which the comparison below needs.
  host.createTerminal('odd', folder, 200, 30, 'bash')
  await eventually(() => expect(mirror.screen('odd')).toEqual(['$']))
  // OLDPWD has to be empty, or it would show between the path and the bracket. It would betray
  // that the shell was started elsewhere and moved here.
  host.writeInput('odd', 'echo "[$PWD$OLDPWD]"\r')
  await eventually(() => expect(mirror.screen('odd')).toContain(`[${folder}]`))
})

test('One shell serves all views, stays readable after its end, and is followed by a new one once killed', async () => {
  const { host, mirror, attach, run } = startHost()
  const events: unknown[] = []
  for (const name of ['created', 'exited', 'attached'] as const) {
    // The id is left out, since all of these events are about `a`.
    host.events.on(name, (...args: unknown[]) => events.push([name, ...args.slice(1)]))
  }
  // Neither call is awaited, so the second comes while the first is still starting the shell. It
  // must join that shell, not start another.
  const first = attach('a')
  const second = attach('a')
  const { existed, attachToken } = await first
  expect(existed).toBe(false)
  run('echo $ORVANE_SESSION_ID; exit 3')
  host.releaseHold('a', attachToken)
  const late = await second
  expect(late.existed).toBe(true)
  host.releaseHold('a', late.attachToken)
  await eventually(() =>
    expect(events).toContainEqual(['exited', { by: 'program', exitCode: 3, folder: home }]),
  )

  // A view that comes after the end still gets the last output: the `a` is the session id that the
  // shell printed.
  const { snapshot, attachToken: token } = await attach('a')
  expect(snapshot).toContain('\r\na\r\n')
  host.resizeTerminal('a', 100, 40)
  // An ended terminal still exists and keeps its size of 80 by 30, whatever is asked for.
  expect([host.hasTerminal('a'), host.getSize('a'), mirror.hasExited('a')]).toEqual([
    true,
    { cols: 80, rows: 30 },
    true,
  ])
  host.releaseHold('a', token)
  // The number of its shell may be another process's by now.
  expect([host.shellPid('a'), host.listPtyPids().size]).toEqual([null, 0])

  // The second kill finds nothing left and must not report another exit; the list below has only
  // one by the app.
  host.killTerminal('a')
  host.killTerminal('a')
  expect(host.hasTerminal('a')).toBe(false)
  expect((await attach('a')).existed).toBe(false)
  // The order counts as well: `created` comes before the `attached` with false, which marks the
  // view that started the shell.
  expect(events).toEqual([
    ['created', 80, 30],
    ['attached', false],
    ['attached', true],
    ['exited', { by: 'program', exitCode: 3, folder: home }],
    ['attached', true],
    ['exited', { by: 'app' }],
    ['created', 80, 30],
    ['attached', false],
  ])
})

test('A shell can start ahead of its view, which misses nothing and is the first one all the same', async () => {
  const { window, host, mirror, attach, openView, run } = startHost()
  const firstViews: string[] = []
  host.onFirstView = id => firstViews.push(id)
  let sent = ''
  window.listen('a', text => {
    sent += text
  })
  const size = { cols: 90, rows: 20 }
  host.attachAhead('a', home, size, 'bash')
  await eventually(() => expect(mirror.screen('a')).toEqual(['$']))
  // `\033[6n` asks the terminal for its cursor position. An image of the screen can't carry such a
  // request, so the view has to get the raw output.
  run("printf 'asks\\033[6n\\n'")
  await eventually(() => expect(mirror.screen('a')).toContain('asks'))
  expect(sent).toBe('')
  const first = await attach('a')
  // The shell has long been running, but nobody has seen it, so its first view is told that it
  // didn't exist. It also gets the size that the shell was started with.
  expect(first).toMatchObject({ existed: false, snapshotSize: size })
  host.releaseHold('a', first.attachToken)
  expect(sent).toContain('asks\x1b[6n')
  // Starting ahead changes nothing for a terminal that already had its view: the next attach is an
  // ordinary one.
  host.attachAhead('a', home, size, 'bash')
  const again = await attach('a')
  expect(again.existed).toBe(true)
  host.releaseHold('a', again.attachToken)

  // The view takes longer than the output can be held back.
  host.attachAhead('late', home, size, 'bash', 1)
  await eventually(() => expect(mirror.screen('late')).toEqual(['$']))
  const late = await attach('late')
  // What could no longer be held back is in the snapshot instead, and the view still counts as the
  // first.
  expect(late).toMatchObject({ existed: false, snapshot: expect.stringContaining('$') })
  host.releaseHold('late', late.attachToken)

  const noProgram = () => {
    throw new Error('No program')
  }
  // A failure while starting ahead isn't thrown there, but handed to the view that attaches. Once
  // the program can be found again, the same id starts normally.
  host.ownProgram = noProgram
  host.attachAhead('refused', home, size)
  await expect(attach('refused')).rejects.toThrow('No program')
  host.ownProgram = () => null
  await showsLine(await openView('refused'), '$')
  // Each terminal is reported once, although `a` was attached twice and `refused` failed at first.
  expect(firstViews).toEqual(['a', 'late', 'refused'])
})

test('A terminal says that its shell has ended, and a new one goes on below it', async () => {
  const cleanup = vi.fn()
  const { host, mirror, openView, run } = startHost({ processInput: () => false, cleanup })
  announceShellEnds(host, mirror)
  const view = await openView()
  // A shell that still runs is not replaced.
  expect(host.restartShell('a')).toBe(false)

  // The last one leaves a full-screen program's screen and modes behind, and its cursor above some text.
  const leave =
    "printf '\\nleft\\033[A\\033[?1049h\\033[?1000;1006;2004h\\033[?25l\\033[2;5rlost'; kill -9 $$"
  // The killed shell comes last, because the checks after the loop look at the screen and modes
  // that it left behind.
  const ends = [
    ['exit', 'ended'],
    ['exit 3', 'ended with status 3'],
    [leave, 'was ended by SIGKILL'],
  ]
  for (const [command, end] of ends) {
    // Each round types into the shell that the round before has restarted, so its prompt must be
    // there first.
    await eventually(() => expect(mirror.screen('a').at(-1)).toBe('$'))
    run(command!)
    await showsLine(view, `── The shell ${end} · Press Enter to start a new one ──`)
    expect(withoutWayOn(mirror.screen('a').join())).toContain(`── The shell ${end} ──`)
    expect([mirror.hasExited('a'), host.writeInput('a', 'x')]).toEqual([true, false])
    // The size changes while no shell runs. The restarted one must have these 90 columns, as
    // checked below.
    host.resizeTerminal('a', 90, 30)
    if (end === 'ended') {
      // Clearing wipes the notice too, so it has to be printed again, or nobody would know why the
      // terminal takes no input.
      host.clearTerminal('a')
      await eventually(() => expect(mirror.screen('a')).toEqual([expect.stringContaining('The shell ended')]))
    }
    expect(host.restartShell('a')).toBe(true)
    expect([mirror.hasExited('a'), host.getSize('a')]).toEqual([false, { cols: 90, rows: 30 }])
  }
  await eventually(() =>
    expect(
      linesOf(view)
        .filter(line => line !== '')
        .at(-1),
    ).toBe('$'),
  )
  const lines = linesOf(view).filter(line => line !== '')
  // `left` was printed on the normal screen and must survive, while `lost` went away with the
  // full-screen one. The cursor stood above `left`, yet the notice and the prompt must come below
  // it.
  expect(lines.slice(-3)).toEqual(['left', expect.stringContaining('SIGKILL'), '$'])
  // The command had turned on mouse reports (1000 and 1006) and bracketed paste (2004) and hidden
  // the cursor (25). A shell killed with signal 9 can't undo that, so it must be done for it.
  expect(view.modes).toMatchObject({ mouseTrackingMode: 'none', bracketedPasteMode: false })
  expect(emulatorInternals(view)).toMatchObject({ cursorHidden: false, mouseEncoding: 'DEFAULT' })
  // What was typed before is nothing that the new shell has read.
  expect(cleanup).toHaveBeenCalledTimes(3)

  host.createTerminal('b', '/gone', 80, 30, 'bash')
  const missing = expect.stringContaining('The folder /gone was not found')
  await eventually(() => expect(mirror.screen('b')).toContainEqual(missing))
  // The session's folder is another now.
  await openView('b')
  host.restartShell('b')
  await eventually(() => expect(mirror.screen('b').at(-1)).toBe('$'))
})

test.runIf(process.platform === 'linux')(
  'No program can reach the terminals that were open before it',
  async () => {
    const { openView, run } = startHost()
    await openView('a')
    const view = await openView('b')
    // ptmx is the controlling side of a terminal. A shell that inherited one from `a` could read
    // and write there. The `;` lets `done` appear although grep fails when it counts 0.
    run('ls -l /proc/$$/fd | grep -c ptmx; echo done', 'b')
    await showsLine(view, 'done')
    expect(linesOf(view)).toContain('0')
    // A child of the test process itself gets none either, so it doesn't depend on how a program
    // is started.
    expect(execFileSync('ls', ['-l', '/proc/self/fd'], { encoding: 'utf8' })).not.toContain('ptmx')
  },
)

test('A remote view goes on from its snapshot; one that fails harms nobody', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { host, openView, run } = startHost()
  // A remote view doesn't start a shell: without a terminal it gets null.
  expect(await host.attachRemote('a', () => {})).toBeNull()
  const view = await openView()
  run('echo before')
  await showsLine(view, 'before')
  // This listener stays attached and throws at every batch from here on; the window's view and the
  // next remote one must get their output all the same.
  await host.attachRemote('a', () => {
    throw new Error('The phone is gone')
  })
  let text = ''
  const remote = (await host.attachRemote('a', batch => {
    text += batch
  }))!
  expect(remote).toMatchObject({ cols: 80, rows: 30, snapshot: expect.stringContaining('before') })
  run('echo after')
  await eventually(() => expect(text).toContain('\r\nafter\r\n'))
  // What the snapshot holds must not come again as a batch.
  expect(text).not.toContain('before')
  remote.detach()
  run('echo later')
  await showsLine(view, 'later')
  expect(text).not.toContain('later')
})

test('Typed input passes the tracker, restored input the gate', async () => {
  const cleanup = vi.fn()
  const { host, openView } = startHost({
    // True means that the tracker has written something itself, here another command; false lets
    // the host write the input as it came.
    processInput: (_id, data, write) => {
      if (data !== 'agent\r') return false
      write('echo rewritten\r')
      return true
    },
    cleanup,
  })
  expect(host.writeInput('a', 'x')).toBe(false)
  const finished = vi.fn()
  host.events.on('restoreInputFinished', finished)
  const view = await openView()
  host.writeInput('a', 'agent\r')
  await showsLine(view, 'rewritten')

  host.writeRestoredInput('a', 'echo restored\r')
  await showsLine(view, 'restored')
  // The gate may refuse by returning false or by throwing. A throw goes on to the caller, and in
  // neither case is the text written.
  host.beforeRestoredInput = () => false
  host.writeRestoredInput('a', 'echo refused\r')
  host.beforeRestoredInput = () => {
    throw new Error('No answer')
  }
  expect(() => host.writeRestoredInput('a', 'echo refused\r')).toThrow('No answer')
  // Written, refused and failed input all report that they finished, so whoever waits for that
  // isn't left waiting.
  expect(finished).toHaveBeenCalledTimes(3)
  // Once `end` shows, refused text would have shown before it, so its absence means something.
  host.writeInput('a', 'echo end\r')
  await showsLine(view, 'end')
  expect(linesOf(view)).not.toContain('refused')
  host.killTerminal('a')
  expect(cleanup).toHaveBeenCalledWith('a')
})

test.each(['emacs', 'vi'])(
  'An Escape that was pressed in a shell takes nothing away from the text that follows, in %s mode',
  async mode => {
    const { host, openView, run } = startHost()
    const view = await openView()
    // Bracketed paste is switched on so that the shell takes the marked text below as one paste.
    run(`bind 'set enable-bracketed-paste on'; set -o ${mode}; echo ready`)
    await showsLine(view, 'ready')
    host.writeInput('a', '\x1b')
    // Readline would join a lone Escape with the next key, or switch to command mode in vi, and
    // the `e` of echo would be lost. Ending the Escape first prevents both.
    host.endEscape('a', true)
    host.writeInput('a', 'echo whole\r')
    await showsLine(view, 'whole')
    host.writeInput('a', '\x1b')
    // This time the paste follows the Escape directly. Both lines must stand at the prompt unrun,
    // since a line break within a paste doesn't submit it.
    host.writeInput('a', '\x1b[200~echo first\necho second\x1b[201~')
    await eventually(() => expect(linesOf(view).join('\n').trimEnd()).toMatch(/\$ echo first\necho second$/))
  },
)

test('Whoever reads a line unseen asks for a secret, whatever the words; who reads single keys does not', async () => {
  const { host, openView, run } = startHost()
  const view = await openView()
  // The first read turns echo off but still takes whole lines, which is the mark of a password
  // prompt. The second also leaves line mode, as programs with single-key commands do.
  run('read -sp "Kennwort: " word; stty -icanon -echo; echo; echo keys; read -n 1; stty sane')
  await eventually(async () => expect(await host.asksSecret('a')).toBe(true))
  run('tide')
  await showsLine(view, 'keys')
  expect(await host.asksSecret('a')).toBe(false)
})

test('A long paste costs nothing while its program doesn’t read, and arrives whole when it does', async () => {
  const { host, openView, run } = startHost()
  const view = await openView()
  run('stty raw -echo; echo ready; sleep 2; head -c 300000 | cksum; stty sane')
  // The comma comes from joining the lines, so it matches the printed `ready` and not the one in
  // the typed command, which a semicolon follows.
  await eventually(() => expect(linesOf(view).join()).toContain('ready,'))
  // Each line has 24 bytes in UTF-8, as ä takes two and € three, so 12,500 of them make exactly
  // the 300,000 that head waits for.
  const text = 'Ein Satz mit ä und €\n'.repeat(12_500)
  host.writeInput('a', text)
  await sleep(300)
  // What else the process has to do comes and goes.
  const busyMs: number[] = []
  // Five looks of 200 ms after the first 300 ms end at about 1.3 seconds, within the 2 seconds in
  // which the program doesn't read.
  for (let look = 0; look < 5; look++) {
    const before = process.cpuUsage()
    await sleep(200)
    const { user, system } = process.cpuUsage(before)
    busyMs.push((user + system) / 1000)
  }
  // The quietest look counts: below 60 ms of processor time in 200 ms, the host isn't busy
  // retrying its write.
  expect(Math.min(...busyMs)).toBeLessThan(60)
  // cksum gives a checksum and the byte count, so lost, doubled and garbled bytes all show.
  const expected = execFileSync('cksum', { input: text, encoding: 'utf8' }).trim()
  await eventually(() => expect(linesOf(view).join()).toContain(expected))
})

/** Reads nothing for a moment, and tells then what it got up to Ctrl+C. */
const SLOW_READER = `
  process.stdin.setRawMode(true)
  console.log('ready')
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000)
  let heard = ''
  process.stdin.on('data', data => {
    heard += data
    if (!heard.includes('\\x03')) return
    console.log(heard.split('\\x1b').length < 2000, heard.slice(-6, -1) === 'typed')
    process.exit()
  })`

test('Ctrl+C waits behind what was typed, and not behind thousands of the terminal’s own answers', async () => {
  const { host, openView, run } = startHost()
  const view = await openView()
  const file = join(mkdtempSync(join(tmpdir(), 'reader-')), 'reader.cjs')
  writeFileSync(file, SLOW_READER)
  run(`'${process.execPath}' ${file}`)
  await eventually(() => expect(linesOf(view)).toContain('ready'))
  // `\x1b[?1;2c` is what a terminal answers when asked what it is. 24,000 of these make 168,000
  // characters, far more than the reader takes in while it stands still.
  for (let count = 0; count < 24_000; count++) host.writeInput('a', '\x1b[?1;2c')
  for (const key of ['typed', '\x03']) host.writeInput('a', key)
  // The first true means that fewer than 2,000 of the answers came before Ctrl+C, the second that
  // `typed` came right before it.
  await eventually(() => expect(linesOf(view)).toContain('true true'))
})

test('What runs in front of a shell is told from the process table', async () => {
  const { host, openView, run } = startHost()
  const view = await openView()
  await eventually(() => expect(linesOf(view).join('')).toContain('$'))
  expect(await host.frontProgram('a')).toMatchObject({ reader: 'shell', pid: host.shellPid('a') })
  expect(await host.foregroundAgent('a')).toMatchObject({ kind: 'shell', pid: host.shellPid('a') })
  expect(await host.hasChildProcess('a')).toBe(false)

  // `exec -a` gives sleep the name claude, by which it is recognised. The parentheses keep the
  // terminal's own shell alive behind it.
  run('(exec -a claude sleep 60); echo over')
  await eventually(async () => expect((await host.foregroundAgent('a')).kind).toBe('claude'))
  const { pid, runningId } = await host.foregroundAgent('a')
  // The conversation is known only once a session file named after the pid exists, which is
  // written next.
  expect(runningId).toBeNull()
  mkdirSync(join(home, '.claude', 'sessions'), { recursive: true })
  writeFileSync(
    join(home, '.claude', 'sessions', `${pid}.json`),
    '{"sessionId":"conversation","status":"idle"}',
  )
  expect(await host.foregroundAgent('a')).toMatchObject({ kind: 'claude', runningId: 'conversation' })
  expect(await host.foregroundAgentKinds()).toEqual(new Map([['a', 'claude']]))
  expect(await host.frontProgram('a')).toMatchObject({ reader: 'claude', pid })
  expect([await host.getRunningProcessCount(), await host.hasChildProcess('a')]).toEqual([1, true])

  // Its shell takes a moment to take note of the end.
  const shell = host.shellPid('a')!
  // A stopped shell can't collect its ended child, which stays in the process table. The dead
  // program must not count as being in front any more.
  process.kill(shell, 'SIGSTOP')
  process.kill(pid!, 'SIGKILL')
  await eventually(async () => expect((await host.frontProgram('a'))?.reader).toBe('shell'))
  process.kill(shell, 'SIGCONT')
  const shellsInFront = () => readShellsInFront(host.listPtyPids())
  await eventually(async () => expect(await shellsInFront()).toEqual(new Map([['a', true]])))
  run('echo piped | (read; exec sleep 60)')
  await eventually(async () => expect((await host.frontProgram('a'))?.reader).toBe('other'))
  const { pid: first } = (await host.frontProgram('a'))!
  // The pid is that of the pipeline's first process, which ends after its echo. The sleep in the
  // same group goes on, so the shell must still not count as being in front.
  await eventually(() => expect(isAlive(first)).toBe(false))
  expect(await shellsInFront()).toEqual(new Map([['a', false]]))

  host.writeInput('a', '\x03')
  await eventually(async () => expect(await shellsInFront()).toEqual(new Map([['a', true]])))
  run('bash --norc')
  // The inner bash is a shell too, so only its pid tells it from the outer one. While nothing is
  // found, `?? shell` keeps the check waiting.
  await eventually(async () => expect((await host.frontProgram('a'))?.pid ?? shell).not.toBe(shell))
  run('(exec -a claude sleep 60)')
  await eventually(async () => expect((await host.frontProgram('a'))?.reader).toBe('claude'))

  // A terminal that doesn't exist gives an empty answer, not an error.
  expect(await host.foregroundAgent('b')).toEqual({ kind: 'none', runningId: null, startedAt: null })
  expect(await host.frontProgram('b')).toBeNull()
})

test('What stands in front of a killed shell ends too, even if it would rather not; jobs sent to the background stay', async () => {
  const { host, openView, run } = startHost()
  const view = await openView()
  // The script survives the hangup but notes it, and starts a sleep in a session of its own that
  // no hangup reaches. It writes `front` last, so once that is there, `detached` is too.
  writeFileSync(
    join(home, 'stubborn'),
    `trap 'echo hung up >> heard' HUP
     setsid sleep 600 & echo $! > detached
     echo $$ > front
     while :; do sleep 0.05; done`,
  )
  // A missing file throws and an empty one gives 0; `eventually` tries again in both cases.
  const pidIn = (name: string) => Number(readFileSync(join(home, name), 'utf8'))
  run('nohup sleep 600 > /dev/null 2>&1 & echo $! > background; echo sent')
  await showsLine(view, 'sent')
  run('bash stubborn')
  await eventually(() => expect(pidIn('front')).toBeGreaterThan(0))
  const background = pidIn('background')
  // This job is meant to survive the kill, so the test has to end it.
  onTestFinished(() => void process.kill(background))

  host.killTerminal('a')
  expect(host.hasTerminal('a')).toBe(false)
  // Also what was closed before the application ends.
  await host.killAll()
  await eventually(() => expect([pidIn('front'), pidIn('detached')].filter(isAlive)).toEqual([]))
  // The program was asked to end with a hangup before it was ended by force.
  expect(readFileSync(join(home, 'heard'), 'utf8')).toContain('hung up')
  expect(isAlive(background)).toBe(true)
})

test('What others work on goes on when the terminal in which it was started is closed', async () => {
  const { host, openView, run } = startHost()
  const view = await openView()
  await showsLine(view, '$')
  // `agent` ignores hangups and starts two helpers: a server named codex in its own session, with
  // a command below it, and an `attach` named dtach, which starts a sleep in a session of its own.
  // Then it loops in front, so that only force ends it.
  const scripts = {
    'app-server': 'sleep 600 & echo $! > command; echo $$ > server; wait',
    attach: 'setsid sleep 600 & echo $! > kept; wait',
    agent: `trap '' HUP
      setsid bash -c 'exec -a codex bash app-server' &
      (exec -a dtach bash attach) &
      echo $$ > program; while :; do sleep 0.05; done`,
  }
  for (const [name, script] of Object.entries(scripts)) writeFileSync(join(home, name), script)
  run('(exec -a codex bash agent)')
  // `program` must stay last, since the lines below split the list there: it has to end, the three
  // before it have to live.
  const names = ['server', 'command', 'kept', 'program']
  const pids = () => names.map(name => Number(readFileSync(join(home, name), 'utf8')))
  await eventually(() => expect(pids().every(pid => pid > 0)).toBe(true))
  const program = pids().at(-1)!
  const others = pids().slice(0, -1)
  // A pid is only killed if it still lives, since killing one that is gone would throw.
  onTestFinished(() => {
    for (const pid of others) if (isAlive(pid)) process.kill(pid)
  })

  host.killTerminal('a')
  await host.killAll()
  await eventually(() => expect(isAlive(program)).toBe(false))
  expect(others.map(isAlive)).toEqual([true, true, true])
})

test('A clear empties the history and every window, with what was just printed', async () => {
  const { window, host, mirror, openView, run } = startHost()
  const view = await openView()
  run('seq 1 100')
  await showsLine(view, '100')
  // Waiting for the prompt makes sure that seq has finished and nothing of it follows the clear.
  await eventually(() => expect(mirror.screen('a').at(-1)).toBe('$'))
  host.clearTerminal('a')
  await mirror.flush('a')
  // The 30 lines are just the rows of the screen, so no history is left. The prompt stays, and the
  // window was told once to clear.
  expect([mirror.lineCount('a'), mirror.screen('a'), window.cleared]).toEqual([30, ['$'], ['a']])
})

/*
 * Checks how argument text is judged: which agent it runs, which Codex conversation it resumes,
 * whether it is a shell at its prompt, and which agent of a group is in front. Those cases are
 * tables of strings and start no process. Two tests in between start real `sleep` processes and
 * look them up in the system's own process table, one of them on Linux only.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { codexResumeFromArgv, parseCodexResumePosition } from '../codex/arguments'
import { agentAmong } from '../front-programs'
import { isInteractiveShell } from '../shells/is-shell'
import { agentExecutable } from './agent-processes'
import { isAlive, parseAgentProcesses, readAgentProcesses, splitWords } from './process-table'

/**
 * Its capitals must survive, since results are compared with exactly this text.
 */
const ID = '01234567-89ab-cdef-0123-456789ABCDEF'

// The first word after the interpreter's options decides: `server.js` ends the search before
// `claude` is reached. `-e` and `--require=x` end it even earlier.
test.each<[argv: string, kind: string | null]>([
  ['claude --model opus', 'claude'],
  ['/x/claude-code/bin/claude.exe --permission-mode default', 'claude'],
  ['/opt/bin/codex', 'codex'],
  ['codex-aarch64-apple-darwin', 'codex'],
  ['node --no-warnings /usr/lib/codex.js -m o3', 'codex'],
  ['/usr/bin/nodejs /x/node_modules/@anthropic-ai/claude-code/cli.js', 'claude'],
  ['node -e codex', null],
  ['node --require=x /usr/bin/claude', null],
  ['node server.js claude', null],
  ['vim claude', null],
  ['codexx', null],
])('%j runs %j', (argv, kind) => {
  expect(agentExecutable(splitWords(argv))?.kind ?? null).toBe(kind)
})

test('the table tells where a process comes from, when it began and what it runs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  // The system shows a name as it is, and in brackets.
  const program = join(folder, 'odd) S 1 (name')
  // On Linux the row then reads `(odd) S 1 (name) S …`. Cut at the first closing bracket, it would
  // give 1 as the parent, so the last one has to count.
  symlinkSync('/bin/sleep', program)
  const before = Date.now()
  // `detached` gives the child a session and group of its own without a terminal, hence `pgid`
  // equal to its pid and `tpgid` not above 0.
  const child = spawn(program, ['60'], { argv0: 'odd', detached: true })
  onTestFinished(() => {
    child.kill()
    rmSync(folder, { recursive: true })
  })
  const { startedAt, ...row } = (await readAgentProcesses())!.find(({ pid }) => pid === child.pid)!
  expect(row).toMatchObject({ ppid: process.pid, pgid: child.pid, command: 'odd', argv: 'odd 60' })
  expect(row.tpgid).toBeLessThanOrEqual(0)
  // Start times come in whole seconds: one at 1.9 s reads as 1 s, which may lie before `before`.
  expect(Math.abs(startedAt - before)).toBeLessThan(3000)
})

// macOS takes one whose parent never takes note for alive.
test.runIf(process.platform === 'linux')(
  'a process is alive until it ends, whether or not its parent takes note',
  async () => {
    // What the shell turns into asks for no child's end.
    const parent = spawn('sh', ['-c', 'sleep 60 & echo $!; exec sleep 60'])
    onTestFinished(() => void parent.kill())
    const child = await new Promise<number>(resolve =>
      parent.stdout.once('data', pid => resolve(Number(pid))),
    )
    expect([isAlive(child), isAlive(process.pid)]).toEqual([true, true])
    process.kill(child, 'SIGKILL')
    // The signal takes effect a little later, so this asks repeatedly. The pid stays taken by the
    // zombie, which only its state gives away.
    await eventually(() => expect(isAlive(child)).toBe(false))
    expect((await readAgentProcesses())!.filter(({ pid }) => pid === child)).toEqual([])
  },
)

test('a table that cannot be read is no empty table', () => {
  // No line has the form of a row, and a result without rows becomes null.
  expect(parseAgentProcesses('ps: illegal option')).toBeNull()
})

test.each<[what: string, group: [parent: number, argv: string][], front: number | undefined]>([
  [
    'the agent itself and not its interpreter',
    [
      [10, 'node /x/codex'],
      [20, '/lib/codex -m o3'],
    ],
    21,
  ],
  [
    'an agent that only the interpreter runs',
    [
      [10, 'tee log'],
      [10, 'node /x/codex'],
    ],
    21,
  ],
  [
    'an agent and not what it is about to start',
    [
      [10, 'opencode -s a'],
      [20, 'opencode -s a'],
    ],
    20,
  ],
  [
    'an agent and not the one that is its tool',
    [
      [10, 'claude'],
      [20, 'node /x/codex mcp-server'],
      [21, '/lib/codex mcp-server'],
    ],
    20,
  ],
  [
    'an agent and not the other that it has started',
    [
      [10, 'codex'],
      [20, 'sh -c agy'],
      [21, 'agy'],
    ],
    20,
  ],
  [
    'none where no agent runs',
    [
      [10, 'make'],
      [20, 'claude mcp serve'],
    ],
    undefined,
  ],
])('the agent in front is %s', (_, group, front) => {
  // Pids count up from 20, so a parent of 20 means the group's first row and 10 one outside it.
  // The date must fill 24 characters, hence two blanks before the day.
  const rows = group.map(
    ([ppid, argv], index) => `${20 + index} ${ppid} 20 20 Thu Jan  1 10:00:01 2026 ${argv}`,
  )
  expect(agentAmong(parseAgentProcesses(rows.join('\n'))!)?.pid).toBe(front)
})

// The typed form drops `resume` and the id but keeps the options on both sides. It is stricter:
// after `do not` it gives null, where the running form still finds the id.
test.each<[argv: string, typed: string | null, running: string | null]>([
  [`codex resume ${ID}`, 'codex', ID],
  [`codex --yolo resume ${ID} -m o3`, 'codex --yolo -m o3', ID],
  [`node /x/codex.js resume ${ID}`, 'node /x/codex.js', ID],
  [`codex resume ${ID} fix it`, null, null],
  [`codex resume ${ID} -m`, null, null],
  [`codex do not resume ${ID}`, null, ID],
  [`codex -m resume ${ID}`, null, ID],
  ['codex resume', null, null],
  [`claude resume ${ID}`, null, null],
])('%j resumes a conversation, as typed and as running', (argv, baseCommand, running) => {
  expect(parseCodexResumePosition(splitWords(argv))?.baseCommand ?? null).toBe(baseCommand)
  expect(codexResumeFromArgv(argv)).toBe(running)
})

test.each([
  ['-zsh', true],
  ['/bin/bash --login -i', true],
  ['bash -lc make', false],
  ['bash install.sh', false],
  ['fish --command=ls', false],
  ['ssh box', false],
])('%j reads commands from its prompt: %j', (argv, expected) => {
  expect(isInteractiveShell(argv)).toBe(expected)
})

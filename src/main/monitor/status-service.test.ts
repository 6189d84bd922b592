/*
 * Checks the way from a printed report to a finished action, with real shells and real files
 * instead of mocks. The parser is tested on texts, the status command on how it fails, ends and is
 * shared, and actions on their refusals, arguments and limits. The tests of a service's actions
 * keep the report in a file that the status command prints, so rewriting that file changes what
 * the next action finds. Each test has a temporary folder of its own.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { runStatusAction, runStatusCommand } from './status-command'
import { parseStatusReport } from './status-report'
import { createStatusService } from './status-service'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'status-command-'))
})
// The stubbed SHELL has to go as well, or later tests would run their commands through it.
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/**
 * Goes through JSON text, as a real report does, and throws on an error so that the tests can look
 * at the report directly.
 */
const read = (sources: unknown[]) => {
  const result = parseStatusReport(JSON.stringify({ version: 1, generatedAt: 'now', sources }))
  if ('error' in result) throw new Error(result.error)
  return result.report
}

describe('a report', () => {
  test('is completed where it says too little, and cut where it says too much', () => {
    // Behind the labelled `retry`, these make ten. The first eight are looked at, which cuts `c`
    // and `late`; `-bad`, the empty id and two more `retry` are dropped, and `retry`, `drop`, `a`
    // and `b` remain.
    const actions = ['-bad', '', 'retry', 'retry', 'drop', 'a', 'b', 'c', 'late'].map(id => ({ id }))
    const report = read([
      {
        id: 'merge',
        state: 'blocked',
        summary: 'x'.repeat(400),
        what: '',
        actions: [{ id: 'retry', label: 'Try again' }, ...actions],
        items: [
          { id: '17', text: 'A change', state: 'ok', actions: ['drop', 'retry', 'late', 'retry', 1] },
          { id: 'no id', text: 'Another', state: 'odd', actions: ['drop'] },
          null,
        ],
      },
      { name: 'Locks', state: 'warning', see: 'the wiki' },
      'nonsense',
      ...Array(60).fill({ state: 'busy', items: Array(100).fill({}) }),
    ])
    // Row 17 loses `late`, which its queue no longer has, the second `retry` and the number. The
    // space in `no id` makes that id unfit, and its action goes with it, while the text stays.
    expect(report.sources.slice(0, 3)).toEqual([
      {
        id: 'merge',
        name: 'merge',
        state: 'blocked',
        summary: 'x'.repeat(300),
        actions: [
          { id: 'retry', label: 'Try again' },
          { id: 'drop', label: 'drop' },
          { id: 'a', label: 'a' },
          { id: 'b', label: 'b' },
        ],
        items: [
          { id: '17', text: 'A change', state: 'ok', actions: ['drop', 'retry'] },
          { text: 'Another', actions: [] },
          { text: '', actions: [] },
        ],
      },
      { id: 'source-1', name: 'Locks', state: 'error', summary: '', actions: [], items: [], see: 'the wiki' },
      { id: 'source-2', name: 'source 3', state: 'error', summary: '', actions: [], items: [] },
    ])
    // 63 sources came in and 40 were kept: one blocked, two errors for `warning` and the plain
    // string, and 37 of the 60 busy ones.
    expect(report.counts).toEqual({ ok: 0, busy: 37, attention: 0, blocked: 1, error: 2 })
    expect(report.sources[3]!.items).toHaveLength(60)
  })

  // Null stands for a report that can be read. The brace in `{back}` isn't at the beginning of a
  // line and is passed over; the one before `greeting` is tried, fails, and the next one succeeds.
  // Text behind the JSON spoils it, since parsing runs to the end of the output.
  test.each([
    ['Welcome {back}\n\n{"version":1,"sources":[]}\n', null],
    ['{ greeting\n{\n"version":1,"sources":[]}', null],
    ['nothing', /^no JSON in the output$/],
    ['{"version":1,"sources":[]}\nBye', /^output is not valid JSON \(.+\)$/],
    ['{"version":"1","sources":[]}', /^unsupported report version "1" \(expected 1\)$/],
    ['{"sources":[]}', /^unsupported report version/],
    ['{"version":1}', /^report has no "sources" array$/],
  ])('in the output %j', (output, error) => {
    const result = parseStatusReport(output)
    if (error) expect(result).toEqual({ error: expect.stringMatching(error) })
    else expect(result).toMatchObject({ report: { version: 1, sources: [] } })
  })
})

describe('the status command', () => {
  const REPORT = `echo '{"version":1,"sources":[]}'`

  // A shell that kills itself leaves no exit number, hence the question mark. `yes` prints without
  // end, so those two runs end because of their size, and what goes to the error output counts as
  // well.
  test.each([
    ['no-such-command', /^no JSON in the output \(exit 127\) — .*no-such-command: command not found$/],
    ['kill -9 $$', /^no JSON in the output \(exit \?\)$/],
    ['yes', /^output is larger than 2 MB$/],
    ['yes >&2', /^output is larger than 2 MB$/],
  ])('fails with a reason: %s', async (command, error) => {
    const result = await runStatusCommand(command)
    expect(result).toMatchObject({ configured: true, ok: false, error: expect.stringMatching(error) })
  })

  test('its report counts, whatever its exit status says', async () => {
    expect(await runStatusCommand(`${REPORT}; exit 3`)).toMatchObject({ ok: true })
  })

  // Ending the shell alone wouldn't do: the `sleep` in the background would live on for a minute
  // and hold the pipe open.
  test('its time limit ends it with all that it started', async () => {
    const pipe = join(folder, 'pipe')
    execFileSync('mkfifo', [pipe])
    // Reads until the last program that could write has ended.
    const ended = once(spawn('cat', [pipe]), 'exit')
    const result = await runStatusCommand(`sleep 60 > '${pipe}' & wait`, 1000)
    expect(result).toMatchObject({ ok: false, error: 'timed out after 1s' })
    // `cat` comes to the end of the pipe and exits with 0 by itself once nobody holds it open for
    // writing, which proves that the `sleep` is gone.
    expect(await ended).toEqual([0, null])
  })

  // The settings object is changed in place, since the service asks for it at each call. The
  // command adds a line to a file with each run: two callers at once make one line, the later call
  // the second. The blanks around the commands show that they are trimmed, and that a blank one
  // counts as not set.
  test('who asks while it runs gets the same answer, and the next one a new one', async () => {
    const runs = join(folder, 'runs')
    const settings = { command: ` echo run >> '${runs}'; ${REPORT} `, actionCommand: ' ' }
    const service = createStatusService(() => settings)
    const answers = await Promise.all([service.report(), service.report()])
    expect(answers).toEqual(Array(2).fill(expect.objectContaining({ ok: true, actionsEnabled: false })))
    settings.actionCommand = 'act'
    expect(await service.report()).toMatchObject({ actionsEnabled: true })
    expect(readFileSync(runs, 'utf8')).toBe('run\nrun\n')
    settings.command = ' '
    expect(await service.report()).toEqual({ configured: false })
  })
})

describe('an action', () => {
  /** Rewritten by the tests, as a queue changes. */
  const queue = (state: string, rowActions: string[]) => {
    const items = [{ id: '17', text: 'A change', actions: rowActions }]
    const merge = {
      id: 'merge',
      state,
      summary: 'as it is',
      actions: [{ id: 'retry' }, { id: 'drop' }],
      items,
    }
    const sources = [merge, { id: 'locks', state: 'ok', items: [{ id: '1' }] }]
    writeFileSync(join(folder, 'report.json'), JSON.stringify({ version: 1, sources }))
  }
  // Without an action command, the service can report but refuses to act.
  const serviceWith = (actionCommand?: string, command = `cat '${folder}/report.json'`) =>
    createStatusService(() => ({ command, actionCommand }))

  beforeEach(() => queue('ok', ['retry', 'drop']))

  // Shells that this machine doesn't have are left out.
  test.each(['/bin/bash', '/bin/dash', '/usr/bin/zsh', '/usr/bin/fish'].filter(existsSync))(
    'gets its ids as arguments of their own through %s',
    async shell => {
      vi.stubEnv('SHELL', shell)
      // `printf` repeats its format for each argument, so the bars show where one ends: `my own`
      // stays whole, and the three ids come behind it, one by one.
      const result = await serviceWith("printf '%s|' of 'my own'").act('merge', '17', 'retry')
      const output = 'of|my own|merge|17|retry|'
      expect(result).toEqual({
        ok: true,
        source: 'merge',
        item: '17',
        action: 'retry',
        output,
        durationMs: expect.any(Number),
      })
    },
  )

  // In the order in which the service checks. `retry; ls` fails as an id before any command runs,
  // and `merge` is a plain id but no action of that row. The last case gets through to the
  // command, and of its two printed lines the message shows the last.
  test.each<[string, string, string, string, string]>([
    ['merge', '17', 'retry; ls', 'bad_request', 'source, item and action must be plain ids.'],
    ['none', '17', 'retry', 'queue_not_found', 'No queue “none” in the report.'],
    ['merge', '18', 'retry', 'queue_item_not_found', 'Queue “merge” has no row “18” now.'],
    ['merge', '17', 'merge', 'action_not_offered', 'Row “17” does not offer “merge” now.'],
    ['locks', '1', 'retry', 'action_not_offered', 'Queue “locks” is read only.'],
    ['merge', '17', 'retry', 'action_failed', 'exit 3 — in vain'],
  ])('on %s/%s/%s is refused with %s', async (source, item, action, code, message) => {
    const service = serviceWith('echo tried; echo in vain; exit 3;')
    expect(await service.act(source, item, action)).toEqual({ ok: false, code, message })
  })

  // Each service gets one step further than the one before: no status command, no action command,
  // a status command that prints no report, and at last a queue in error. That one is refused
  // although its row still offers `retry`.
  test('needs both commands and a queue that can be read', async () => {
    const refused = (code: string) => ({ ok: false, code })
    expect(await serviceWith('act', '').act('merge', '17', 'retry')).toMatchObject(refused('not_configured'))
    expect(await serviceWith().act('merge', '17', 'retry')).toMatchObject(refused('actions_off'))
    const failing = serviceWith('act', 'exit 1')
    expect(await failing.act('merge', '17', 'retry')).toMatchObject(refused('status_command_failed'))
    queue('error', ['retry'])
    expect(await serviceWith('act').act('merge', '17', 'retry')).toEqual({
      ...refused('queue_unreadable'),
      message: 'Queue “merge” could not be read: as it is',
    })
  })

  // The second call comes while the first is still open and is refused at once. `drop` on the same
  // row is another action and may run beside it. When the first has ended, the same action is
  // accepted again.
  test('runs once at a time, and others beside it', async () => {
    const service = serviceWith('sleep 0.3; true')
    const first = service.act('merge', '17', 'retry')
    expect(await service.act('merge', '17', 'retry')).toMatchObject({ code: 'action_in_progress' })
    expect(await service.act('merge', '17', 'drop')).toMatchObject({ ok: true })
    expect(await first).toMatchObject({ ok: true })
    expect(await service.act('merge', '17', 'retry')).toMatchObject({ ok: true })
  })

  test('ends at its time limit', async () => {
    // A busy machine may take longer to begin at all.
    let limitMs = 250
    await eventually(async () => {
      // Doubled before the run, so the first try has 500 ms and the next 1000. What was printed
      // before the limit must still be in the output.
      limitMs *= 2
      const run = await runStatusAction('echo begun; sleep 60;', 'merge', '17', 'retry', limitMs)
      expect(run).toMatchObject({ exitCode: 'timeout', output: 'begun' })
    })
  })
})

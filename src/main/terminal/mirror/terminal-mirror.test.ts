/*
 * Drives a `TerminalMirror` through the events of a bus, with no real shell behind it, and checks
 * what its readers then report. Drawing lags behind the events, so the tests await `flush` or
 * `snapshot` before they read text, and some read earlier on purpose to pin down what happens in
 * between. All tests share the clock `now`, which they move by hand and never reset, so
 * expectations rest on differences in time. Where a snapshot has to prove itself, its data is
 * printed into a second mirrored terminal and the two are compared.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { TerminalEventBus } from '../terminal-event-bus'
import { type ResizeNotice, TerminalMirror } from './terminal-mirror'

let now = 1_000_000

/** A mirror of terminals that are only announced. */
function startMirror() {
  const events = new TerminalEventBus()
  const running = new Set<string>()
  // Nothing takes an id out again, so a mirror attached after a `detach` finds its terminal
  // already running and counts as partial.
  events.on('created', id => running.add(id))
  const waiting = { length: 0 }
  const mirror = new TerminalMirror(
    {
      events,
      // Without a size from here, `attach` falls back to 80 by 30 unless its caller passes one.
      getSize: () => null,
      hasTerminal: id => running.has(id),
      // Adds up the characters that were announced but not yet reported as read; zero means that
      // the mirror has caught up.
      awaitReader: (_id, length) => {
        waiting.length += length
        return () => {
          waiting.length -= length
        }
      },
    },
    () => now,
  )
  const notices: ResizeNotice[] = []
  mirror.onResized = (_id, notice) => notices.push(notice)
  return { events, mirror, notices, waiting, running }
}

afterEach(() => vi.useRealTimers())

test('what runs in a tmux of today never says that it takes pastes, but what it asks can be read', async () => {
  const { events, mirror } = startMirror()
  events.emit('created', 'a', 80, 30)
  // The mode turned off last before 2004 is 1005, so the pastes count as tmux's and the answer is
  // null. Only then does `asksYesOrNo` go by the cursor and the text instead of ruling a question
  // out.
  events.emit('output', 'a', '\x1b[?1006l\x1b[?1005l\x1b[?2004hRemove 214 packages? [y/N] ')
  await mirror.flush('a')
  expect([mirror.bracketedPaste('a'), mirror.asksYesOrNo('a')]).toEqual([null, true])
  // Here 1049 is the last mode turned off before 2004 comes on, so the program itself takes
  // pastes, which rules out a yes-or-no question.
  events.emit('output', 'a', '\x1b[?1005l\x1b[?2004l\x1b[?1049l\x1b[?2004h')
  await mirror.flush('a')
  expect([mirror.bracketedPaste('a'), mirror.asksYesOrNo('a')]).toEqual([true, false])
})

test('A mirror follows its terminal from before its start to after its end', async () => {
  const { events, mirror, notices, waiting } = startMirror()
  events.emit('output', 'a', 'to nobody')
  mirror.attach('a')
  expect([mirror.size('a'), mirror.isPartial('a'), mirror.lastOutputAt('a')]).toEqual([
    { cols: 80, rows: 30 },
    false,
    0,
  ])
  // The mirror exists already, so this only resizes it from 80x30. That path calls no `onResized`,
  // which is why `notices` stays empty below.
  events.emit('created', 'a', 120, 40)
  events.emit('output', 'a', 'first\r\n\x1b]2;the title\x07')
  events.emit('output', 'a', '\x1b[?2004hsecond')
  expect(waiting.length).toBeGreaterThan(0)
  await mirror.flush('a')
  expect(waiting.length).toBe(0)
  expect({
    size: mirror.size('a'),
    screen: mirror.screen('a'),
    title: mirror.title('a'),
    paste: mirror.bracketedPaste('a'),
    count: mirror.outputCount('a'),
    at: mirror.lastOutputAt('a'),
    notices,
  }).toEqual({
    size: { cols: 120, rows: 40 },
    screen: ['first', 'second'],
    title: 'the title',
    paste: true,
    count: 2,
    at: now,
    notices: [],
  })
  // The clock is set back: nothing was printed later than now.
  now -= 1000
  // Reading also stores the lowered time, so it stays at 999,000 once the clock is back at
  // 1,000,000.
  expect(mirror.lastOutputAt('a')).toBe(now)
  now += 1000
  expect(mirror.lastOutputAt('a')).toBe(now - 1000)

  events.emit('exited', 'a', { by: 'program', exitCode: 0 })
  expect([mirror.hasExited('a'), mirror.screen('a')]).toEqual([true, ['first', 'second']])
  // A new shell under the same id keeps the old screen, since `attach` returns early for a known
  // id.
  events.emit('created', 'a', 120, 40)
  expect([mirror.hasExited('a'), mirror.screen('a')]).toEqual([false, ['first', 'second']])

  mirror.detach('a')
  expect([mirror.has('a'), mirror.screen('a'), await mirror.snapshot('a')]).toEqual([false, [], null])
  mirror.attach('a')
  expect(mirror.isPartial('a')).toBe(true)
  events.emit('created', 'a', 80, 30)
  expect(mirror.isPartial('a')).toBe(false)
})

test('A snapshot holds what was printed before it was asked for, and nothing later', async () => {
  const { events, mirror } = startMirror()
  events.emit('created', 'a', 80, 30)
  for (let line = 1; line <= 500; line++) events.emit('output', 'a', `${line}\r\n`)
  // Not awaited yet: the snapshot's place in the feed is taken by the call, so the output that
  // follows must stay out of it.
  const snapshot = mirror.snapshot('a')
  events.emit('output', 'a', 'later')
  const { data } = (await snapshot)!
  expect(data).toContain('\n500\r\n')
  expect(data).not.toContain('later')
})

test.each([
  ['a colour', '\x1b[1;38:2::9:8:7m'],
  ['a mode', '\x1b[?25l'],
  ['a colour with a line break inside', '\x1b[1\r\n;31m'],
  ['a character set', '\x1b(0'],
  ['a title', '\x1b]2;a title\x07'],
  ['a link', '\x1b]8;;http://a/é\x1b\\'],
  ['a question', '\x1bP$qm\x07\x1b\\'],
  ['a message', '\x1b_some text\x1b\\'],
  ['one that is given up', '\x1b[31\x18'],
])('A view that attaches within %s goes on like one that was there before', async (_what, sequence) => {
  // Tries each split that leaves at least one character on both sides: five for the six characters
  // of `\x1b[?25l`.
  for (let cut = 1; cut < sequence.length; cut++) {
    const { events, mirror } = startMirror()
    events.emit('created', 'a', 80, 5)
    events.emit('output', 'a', '\x1b[0mbefore ')
    // A character for itself, as a slow line brings them.
    for (const character of sequence.slice(0, cut)) events.emit('output', 'a', character)
    const snapshot = mirror.snapshot('a')
    const rest = `${sequence.slice(cut)}after qqq`
    events.emit('output', 'a', rest)
    events.emit('created', 'view', 80, 5)
    // The data ends with the sequence's beginning, which `rest` then completes in the view just as
    // it does in the original.
    events.emit('output', 'view', (await snapshot)!.data)
    events.emit('output', 'view', rest)
    const [shown, expected] = [await mirror.snapshot('view'), await mirror.snapshot('a')]
    expect(shown, `after ${cut} characters`).toEqual(expected)
  }
})

test.each([
  ['a title', '\x1b]2;', 'text ', '\x07'],
  ['a colour', '\x1b[', '0;', 'm'],
])(
  'Of %s that never ends a view gets little, and still sees what comes after it',
  async (_what, start, more, end) => {
    const { events, mirror } = startMirror()
    events.emit('created', 'a', 80, 5)
    events.emit('output', 'a', `before ${start}`)
    // Makes 1,000,000 characters for the title and 400,000 for the colour, far above the limit
    // checked below.
    for (let chunk = 0; chunk < 200; chunk++) events.emit('output', 'a', more.repeat(1000))
    const { data } = (await mirror.snapshot('a'))!
    expect(data.length).toBeLessThan(100_000)
    events.emit('created', 'view', 80, 5)
    events.emit('output', 'view', `${data}${more}${end}after`)
    await mirror.flush('view')
    expect(mirror.screen('view')).toEqual(['before after'])
  },
)

test('Saved history and its marker are laid into the history, also of a terminal that was looked at before', async () => {
  const { events, mirror } = startMirror()
  mirror.attach('a')
  await mirror.seed(
    'a',
    { cols: 60, rows: 5 },
    'one\r\ntwo\r\n\r\nthree\r\n\r\n\x1b[1;1H\x1b[2J\x1b[31m',
    'MARKER\r\n',
  )
  expect([mirror.size('a'), mirror.screen('a')]).toEqual([{ cols: 60, rows: 5 }, []])
  events.emit('created', 'a', 60, 5)
  events.emit('output', 'a', '$ ')
  await mirror.flush('a')
  expect(mirror.tail('a', 100).filter(line => line !== '')).toEqual(['one', 'two', 'three', 'MARKER', '$'])
  // The erase inside the saved history and the one that `seed` adds are not counted as the
  // program's.
  expect(mirror.eraseStatsSummary('a')).toBe('60s 60x5 cuu=0(max 0) cudMax=0 EL=0/0/0 ED=0/0/0/0')

  await mirror.seed('empty', { cols: 60, rows: 5 }, '', 'MARKER\r\n')
  expect(mirror.tail('empty', 100).filter(line => line !== '')).toEqual(['MARKER'])
})

test('A resize is reported with what the program moved and erased in the minute before', async () => {
  const { events, mirror, notices } = startMirror()
  const erased = vi.fn()
  mirror.onScrollbackErased = erased
  events.emit('created', 'a', 80, 24)
  // A missing or zero parameter counts as one move, so the three `A` make cuu=3 with 12 as the
  // largest. `K` gives 0 and 2, while 5 falls in no column. The last erase is cut in two, and must
  // still be noticed exactly once.
  events.emit('output', 'a', `${'line\r\n'.repeat(40)}\x1b[A\x1b[0A\x1b[12A\x1b[3B\x1b[K\x1b[5K\x1b[2K\x1b[3`)
  events.emit('output', 'a', 'J')
  await mirror.flush('a')
  expect(erased.mock.calls).toEqual([['a']])
  // The size is unchanged, so this yields no notice; the two expected below come from the later
  // resizes.
  events.emit('resized', 'a', 80, 24)
  events.emit('resized', 'a', 120, 40)
  now += 2000
  events.emit('output', 'a', '\x1b[2J')
  await mirror.flush('a')
  expect(mirror.eraseStatsSummary('a')).toBe('60s 80x24→120x40 cuu=3(max 12) cudMax=3 EL=1/0/1 ED=0/0/1/1')
  // The first moves are now 62 seconds old and the last erase 60, so the second notice carries no
  // `eraseStats`.
  now += 60_000
  events.emit('resized', 'a', 100, 40)
  expect(notices).toEqual([
    {
      cols: 120,
      rows: 40,
      delta: { lenBefore: 24, lenAfter: 40, baseYBefore: 0, baseYAfter: 0 },
      eraseStats: '60s cuu=3(max 12) cudMax=3 EL=1/0/1 ED=0/0/0/1',
    },
    { cols: 100, rows: 40, delta: expect.any(Object) },
  ])
})

test('A screen is read again for its status only once it may have changed', async () => {
  const { events, mirror } = startMirror()
  events.emit('created', 'a', 80, 24)
  // Asks once while the feed is behind. If that answer were kept, the second call would return it,
  // as parsing alone doesn't reset the status.
  const print = async (text: string) => {
    events.emit('output', 'a', text)
    // Not all of it is drawn yet.
    mirror.screenStatus('a')
    await mirror.flush('a')
    return mirror.screenStatus('a')
  }
  const working = await print('Working (3s • esc to interrupt)')
  expect(working.busy).toBe(true)
  // `toBe` compares identity: the same object comes back, so the screen was not read twice.
  expect(mirror.screenStatus('a')).toBe(working)
  expect(await print('\r\x1b[K$ ')).toEqual({ busy: false, question: null })
  expect((await print('\r\n(3s • esc to interrupt)\r\n$ ')).busy).toBe(true)
  mirror.clear('a')
  await mirror.flush('a')
  expect(mirror.screenStatus('a').busy).toBe(false)
  expect((await print('(3s • esc to interrupt)\r\n$ ')).busy).toBe(true)
  // One row leaves just the prompt. No output arrives, so it is the emulator's resize event that
  // drops the kept status.
  events.emit('resized', 'a', 80, 1)
  expect(mirror.screenStatus('a').busy).toBe(false)
})

test('A clear takes along what is not drawn yet but no full-screen program, and a stuck emulator holds nobody up for long', async () => {
  const { events, mirror } = startMirror()
  events.emit('created', 'a', 80, 24)
  events.emit('output', 'a', `${'line\r\n'.repeat(100)}$ `)
  // Called before the 100 lines are parsed, so the clear has to queue behind them.
  mirror.clear('a')
  await mirror.flush('a')
  expect([mirror.lineCount('a'), mirror.screen('a')]).toEqual([24, ['$']])

  events.emit('output', 'a', `${'secret\r\n'.repeat(50)}$ edit\r\n\x1b[?1049h\x1b[Hthe file\r\n`)
  mirror.clear('a')
  await mirror.flush('a')
  expect(mirror.screen('a')).toEqual(['the file'])
  // A snapshot also carries the normal buffer beneath the full-screen program, where the lines
  // would show up if the clear had missed them.
  expect((await mirror.snapshot('a'))!.data).not.toContain('secret')
  events.emit('output', 'a', '\x1b[?1049l$ ')
  await mirror.flush('a')
  expect([mirror.lineCount('a'), mirror.screen('a')]).toEqual([24, ['$']])

  // Must precede `flush`, whose timeout would otherwise run on the real clock. With the terminal
  // disposed, 1000 ms is the longest that the promise may stay open.
  vi.useFakeTimers()
  const flushed = mirror.flush('a')
  mirror.detach('a')
  await vi.advanceTimersByTimeAsync(1000)
  await flushed
})

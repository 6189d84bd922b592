/*
 * Draws agent screens from a known state and checks that the screen readers get that state back. A
 * drawing module turns a state into text for a given width, `terminalScreen` plays the text into a
 * terminal of that width, and the result goes to the readers: the status reader takes its rows,
 * the input and message readers the screen itself. Later tests cover a redraw over an older
 * screen, and OpenCode at several widths and with messages that have partly scrolled away.
 */
import { expect, test } from 'vitest'
import { readCodexInput } from '../../../src/main/agent-programs/codex/input'
import { readOpencodeInput } from '../../../src/main/agent-programs/opencode/input'
import { readOpencodeMessages } from '../../../src/main/agent-programs/opencode/messages'
import { screenRows } from '../../../src/main/agent-programs/screen/rows'
import { readRuledBox } from '../../../src/main/agent-programs/screen/ruled-box'
import { readScreenStatus } from '../../../src/main/agent-programs/screen/screen-status'
import { withoutSideColumn } from '../../../src/main/agent-programs/screen/side-column'
import { isMessageShown } from '../../../src/main/agent-programs/shown-conversation'
import { terminalScreen } from '../../terminal-screen'
import * as agy from './agy.mjs'
import * as claude from './claude.mjs'
import * as codex from './codex.mjs'
import { redraw } from './draw.mjs'
import * as opencode from './opencode.mjs'

/**
 * Drawing and terminal must share this width: a row drawn wider than the terminal would wrap and
 * shift what the readers look for.
 */
const WIDTH = 80
/**
 * Whatever is added here also runs through the redraw test below, so its module needs `busy` and
 * `idle` besides the screens named in the table.
 */
const AGENTS = {
  claude: { draw: claude, readInput: readRuledBox },
  codex: { draw: codex, readInput: readCodexInput },
  opencode: { draw: opencode, readInput: readOpencodeInput },
  // Its box is drawn like Claude Code's and read by the same rules.
  agy: { draw: agy, readInput: readRuledBox },
}

/**
 * These 91 characters can't fit into one row of 80 columns, hence the two typed rows expected for
 * it.
 */
const LONG = 'Move every reader of the settings file to the store, then delete the old file and its tests'
/**
 * Each of the 43 characters takes two columns, 86 in all. The first 38 fill 76 columns of the box,
 * and the reader joins the rest to them with a space, which the expected draft therefore has.
 */
const WIDE = '設定を読み直して、テストを全部もう一度動かしてから、結果を短くまとめて報告してください'
const FIX = { draft: 'fix it' }
const STORES = {
  question: 'Which store should keep them?',
  options: [{ label: 'SQLite', description: 'One file' }, { label: 'JSON' }],
}
const COMMAND = { command: 'rm -rf build' }
const FOLDER = { folder: '/code' }

const rests = { busy: false, question: null, hasInputBox: true }
const works = { busy: true, question: null, hasInputBox: true }
/**
 * There is no `hasInputBox` here: `toEqual` passes over a missing or undefined property, but a
 * status that sets it to true or false would fail.
 */
const asks = (question: string) => ({ busy: false, question })
const holds = (typed: string, typedRows: number, suggestion = '') => ({ typed, typedRows, suggestion })
/** An input reader may take a dialog's highlighted option for a draft: nobody asks it then. */
const any = expect.anything()

// `any` accepts everything but null and undefined, so those rows still need the reader to return
// something. A null demands the opposite: no input found while the dialog is open.
test.each([
  ['claude', 'idle', {}, rests, holds('', 1)],
  ['claude', 'idle', FIX, rests, holds('fix it', 1)],
  ['claude', 'idle', { ...FIX, cursorAtStart: true }, rests, holds('fix it', 1)],
  ['claude', 'idle', { ...FIX, selection: '3 lines' }, rests, holds('fix it', 1)],
  ['claude', 'idle', { draft: LONG }, rests, holds(LONG, 2)],
  ['claude', 'idle', { draft: WIDE }, rests, holds(`${WIDE.slice(0, 38)} ${WIDE.slice(38)}`, 2)],
  ['claude', 'idle', { suggestion: 'run the tests' }, rests, holds('', 1, 'run the tests')],
  ['claude', 'busy', FIX, works, holds('fix it', 1)],
  ['claude', 'question', STORES, asks(STORES.question), any],
  ['claude', 'permission', COMMAND, asks('Do you want to proceed?'), any],
  ['claude', 'trust', FOLDER, asks('Trust this folder?'), any],

  ['codex', 'idle', {}, rests, holds('', 0)],
  ['codex', 'idle', FIX, rests, holds('fix it', 1)],
  ['codex', 'busy', FIX, works, holds('fix it', 1)],
  ['codex', 'answering', FIX, works, holds('fix it', 1)],
  ['codex', 'question', STORES, asks(STORES.question), null],
  ['codex', 'permission', COMMAND, asks('Would you like to run the following command?'), any],
  ['codex', 'trust', FOLDER, asks('Trust this folder? Codex can change and run files here.'), any],

  ['opencode', 'idle', {}, rests, holds('', 0)],
  ['opencode', 'idle', FIX, rests, holds('fix it', 1)],
  ['opencode', 'idle', { draft: LONG }, rests, holds(LONG, 2)],
  ['opencode', 'busy', FIX, works, holds('fix it', 1)],
  ['opencode', 'question', STORES, asks(STORES.question), null],
  ['opencode', 'permission', COMMAND, asks('Permission required: $ rm -rf build'), null],

  ['agy', 'idle', {}, rests, holds('', 1)],
  ['agy', 'idle', FIX, rests, holds('fix it', 1)],
  ['agy', 'busy', FIX, works, holds('fix it', 1)],
  ['agy', 'question', STORES, asks(STORES.question), null],
  ['agy', 'permission', COMMAND, asks('Run this command?'), null],
  ['agy', 'trust', FOLDER, asks('Trust the files in /code?'), null],
] as const)('%s, %s %j', async (name, shown, state, status, input) => {
  const { draw, readInput } = AGENTS[name]
  const screens = draw as unknown as Record<string, (width: number, state: object) => string>
  const conversation = [draw.sent(WIDTH, 'an earlier message'), draw.answer(WIDTH, 'Done.'), '']
  // A bare line feed would go down without returning to the first column. The empty last entry of
  // the conversation leaves a blank row above the screen.
  const text = [...conversation, screens[shown]!(WIDTH, state)].join('\r\n')

  const screen = await terminalScreen(text, { cols: WIDTH })
  expect(readScreenStatus(screenRows(screen))).toEqual(status)
  expect(readInput(screen)).toEqual(input)
})

test('a redrawn screen leaves nothing of the one before', async () => {
  for (const { draw, readInput } of Object.values(AGENTS)) {
    // The older screen is busy and its draft takes two rows, the newer one is idle with one. A row
    // left behind would show up as a busy status or as more typed text.
    const before = draw.busy(WIDTH, { draft: LONG })
    const text = before + redraw(before, draw.idle(WIDTH, FIX))
    const screen = await terminalScreen(text, { cols: WIDTH })
    expect(readScreenStatus(screenRows(screen))).toEqual(rests)
    expect(readInput(screen)).toEqual(holds('fix it', 1))
  }
})

/** A list for both sizes: OpenCode's panels take all rows of a low terminal, and share the rows of a wide one. */
const PAGES = {
  ...STORES,
  question: 'Tick those that get it (as many as apply)',
  tabs: ['Pages'],
  many: true,
}
const MANY = {
  ...STORES,
  options: Array.from({ length: 20 }, (_, index) => ({ label: `No. ${index}`, description: 'One' })),
}
const LINES = Array.from({ length: 30 }, (_, index) => `line ${index}`)
/**
 * With 76 characters it is too long for one row at 60 columns, the narrowest width tested.
 */
const REASON = 'The request would exceed the limit that is set for this key and this minute.'

test.each([60, 110, 200])("OpenCode's screens in %d columns", async width => {
  const read = async (text: string, rows = 50) => {
    // Both texts sound like a dialog's question, yet the idle screens below must still report
    // none.
    const conversation = [
      opencode.sent(width, 'Shall I?'),
      opencode.answer(width, 'Do you want to proceed?'),
      '',
    ]
    const screen = withoutSideColumn(
      await terminalScreen([...conversation, text].join('\r\n'), { cols: width, rows }),
    )
    // Without an input box `typed` is undefined, which `toEqual` ignores, so the dialogs can be
    // compared with `asks` alone.
    return { ...readScreenStatus(screenRows(screen)), typed: readOpencodeInput(screen)?.typed }
  }
  expect(await read(opencode.idle(width))).toEqual({ ...rests, typed: '' })
  expect(await read(opencode.idle(width, FIX))).toEqual({ ...rests, typed: 'fix it' })
  expect(await read(opencode.busy(width, { reason: REASON }))).toEqual({ ...works, typed: '' })
  expect(await read(opencode.question(width, PAGES))).toEqual(asks(PAGES.question))
  expect(await read(opencode.question(width, MANY))).toEqual(asks(MANY.question))
  expect(await read(opencode.permission(width, { file: 'big.txt', lines: LINES }))).toEqual(
    asks('Permission required: → Edit big.txt'),
  )
  expect(await read(opencode.always(width))).toEqual(
    asks('Always allow: This will allow edit until the end.'),
  )
})

test.each([
  [60, 0],
  [60, 2],
  [200, 0],
])('messages to OpenCode in %d columns, %d of their rows above the screen', async (cols, rowsAbove) => {
  const sent = [LONG, WIDE]
  const text = [...sent.map(text => opencode.sent(cols, text)), opencode.idle(cols, FIX)].join('\r\n\r\n')
  // A terminal with fewer rows than the text scrolls its first ones away: with 2, the start of the
  // first message is gone. The count holds only while no drawn row wraps.
  const rows = text.split('\r\n').length - rowsAbove
  const shown = readOpencodeMessages(withoutSideColumn(await terminalScreen(text, { cols, rows })))
  // Each message read must match its own original and not the other, in the order sent.
  expect(shown.map(seen => sent.filter(message => isMessageShown(seen, message)))).toEqual([[LONG], [WIDE]])
})

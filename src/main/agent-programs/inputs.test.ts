/*
 * Draws short texts with escape sequences on a terminal screen and compares what the readers for
 * Claude Code, Codex and OpenCode make of them with the expected readings. The helpers build rows,
 * colours and results, and each table of cases feeds one function. A reading is null when no box
 * is found, and clipped when part of the text is out of view.
 */
import { describe, expect, test } from 'vitest'
import { terminalScreen } from '../../../test/terminal-screen'
import { codexQueueKey, readCodexInput } from './codex/input'
import { hasCursorInOpencodeComposer, readOpencodeInput } from './opencode/input'
import { readRuledBox } from './screen/ruled-box'

/**
 * A line feed alone moves a terminal's cursor down but not back to the first column, hence the
 * carriage return.
 */
const lines = (...rows: string[]) => rows.join('\r\n')
const grey = (text: string) => `\x1b[90m${text}\x1b[39m`
const dim = (text: string) => `\x1b[2m${text}\x1b[22m`
const inverse = (text: string) => `\x1b[7m${text}\x1b[27m`
const RULE = '─'.repeat(40)
/**
 * The reading of a box in full view. toEqual compares whole objects, so an unexpected `clipped:
 * true` fails the case.
 */
const holds = (typed: string, typedRows: number, suggestion = '') => ({ typed, typedRows, suggestion })

describe("Claude Code's input box", () => {
  const box = (...rows: string[]) => lines(RULE, ...rows, RULE)

  // A suggestion alone still counts as one row, the tip as none. The last two cases hold the same
  // words: without a colour on screen they count as nothing, with one elsewhere as typed.
  test.each([
    ['no box', 'just text', null],
    [
      'only the lower rule in view',
      lines('  the end of a draft', RULE),
      { typed: '', suggestion: '', clipped: true },
    ],
    [
      'the end of a draft in a former version, whose cursor stands below everything',
      lines('  the end', '  of a draft', RULE, ''),
      { typed: 'the end of a draft', suggestion: '', clipped: true },
    ],
    [
      'the end of a draft, with the lower rule',
      lines('── ↑ 3 more ──', '  the end', '  of a draft', RULE),
      { typed: 'the end of a draft', suggestion: '', clipped: true },
    ],
    [
      'the end of a draft, without the lower rule',
      lines('Done.', '── ↑ 3 more ──', '  of a draft'),
      { typed: 'of a draft', suggestion: '', clipped: true },
    ],
    ['a labelled upper rule', lines('── plan ──', '❯ go', RULE), holds('go', 1)],
    ['a space before the cursor', box(`❯ go ${inverse(' ')}`), { ...holds('go', 1), endsInSpace: true }],
    ['a letter before the cursor', box(`❯ go${inverse(' ')}`), holds('go', 1)],
    ['a wide first letter under the cursor', box(`❯ ${inverse('漢')}字`), holds('漢字', 1)],
    [
      'a suggestion that wraps',
      box(`❯ ${inverse('r')}${dim('un the')}`, `  ${dim('tests')}`),
      holds('', 1, 'run the tests'),
    ],
    [
      'the older glyph with a grey suggestion',
      box(`> ${grey('run the tests')}`),
      holds('', 1, 'run the tests'),
    ],
    ['grey text after the newer glyph', box(`❯ ${grey('typed')}`), holds('typed', 1)],
    ["a typed text like the editor's pill", box('❯ see [⧉ a] there'), holds('see [⧉ a] there', 1)],
    ['the tip without any colour on screen', box(`❯ ${inverse('T')}ry "fix the tests"`), holds('', 0)],
    [
      "the tip's words with a colour on screen",
      lines(grey('hello'), box('❯ Try "fix the tests"')),
      holds('Try "fix the tests"', 1),
    ],
  ])('%s', async (_case, text, reading) => {
    expect(readRuledBox(await terminalScreen(text))).toEqual(reading)
  })
})

describe("Codex's composer", () => {
  // The closing escape places the cursor, counted from 1. At column 3 it stands before the dim
  // text, which is then a placeholder. At column 9 it stands right behind "› fix it", so the dim
  // text before it counts as typed.
  test.each([
    ['only earlier prompts', lines(`${dim('›')} earlier`, 'Done.'), null],
    ['an indented glyph', lines('  › 1. Yes', '    2. No'), null],
    ['text under the composer', lines('› fix it', '', '  100% context left'), holds('fix it', 1)],
    ['a placeholder', `› ${dim('Ask')}\x1b[1;3H`, holds('', 0)],
    ['what a former text left there', `› /users          e${dim('.')}\x1b[1;9H`, holds('/users', 1)],
    ['a text with the cursor in it', '› fix it now\x1b[1;6H', holds('fix it now', 1)],
    ['a text that GNU screen draws dim', `› ${dim('fix it   ')}\x1b[1;9H`, holds('fix it', 1)],
  ])('%s', async (_case, text, reading) => {
    expect(readCodexInput(await terminalScreen(text))).toEqual(reading)
  })
})

test.each([
  ['its message right above the time', ['', '› Go on', '  with it'], 'Working (2s • esc to interrupt)', null],
  [
    'a command that runs',
    ['• I look.', '', '    ▸ 2 tool calls · Running ls'],
    'Working (2s • esc to interrupt)',
    null,
  ],
  ['an answer', ['› Go on', '', '• I have'], 'Working (2s • esc to interrupt)', '\t'],
  [
    'the end of an answer, below its message, with vim’s keys',
    ['› Go on', '  the last words'],
    'Working (2s • esc twice to interrupt)',
    '\t',
  ],
])('Codex shows %s', async (_case, above, time, key) => {
  const screen = await terminalScreen(lines(...above, '', `• ${time}`, '', '› ', '', '  ? for shortcuts'))
  expect(codexQueueKey(screen, '⠇ Mend | shop')).toBe(key)
  expect(codexQueueKey(screen, 'shop')).toBe(key)
})

describe("OpenCode's composer", () => {
  // The dots in STATUS have this colour and the names do not, which is how the reader learns what
  // nobody typed.
  const muted = (text: string) => `\x1b[38;2;128;128;128m${text}\x1b[39m`
  const panel = (...rows: string[]) => lines(...rows.map(row => `  ┃  ${row}`))
  // The closing row sets the columns, counted from 0: the edge is at 2 and the half blocks fill 3
  // to 32, so text is read from 3 up to but not including 33.
  const composer = (...rows: string[]) => lines(panel(...rows), `  ╹${'▀'.repeat(30)}`)
  const STATUS = `Build ${muted('·')} GPT-5`
  const HINT = 'Ask anything... "Fix a test"'

  // The clipped case has 11 rows; less the three around the text, 8 remain, enough to count as
  // full. In the last case dot and names look alike, so no colour is muted and the hint's words
  // count as the hint.
  test.each([
    ['a notice without a closing row', panel('Copied to the clipboard'), null],
    ['only the status row', composer('', STATUS), holds('', 0)],
    ['a notice above the composer', lines(panel('Copied'), '', composer('go', STATUS)), holds('go', 1)],
    [
      'the end of a text that has no room in it',
      composer('', ...'abcdefgh', '', STATUS),
      { typed: 'a b c d e f g h', suggestion: '', clipped: true },
    ],
    ['the hint in a colour of its own', composer(grey(HINT), STATUS), holds('', 0)],
    ["the hint's words typed by a person", composer(HINT, STATUS), holds(HINT, 1)],
    [
      'a theme without a background, under a list and beside another column',
      lines('  ┃ /home    Go home   ┃', panel('/ho                 ', '', `${STATUS}          ~/shop`)),
      holds('/ho', 1),
    ],
    [
      'a theme without a background, beside a folder of two lines',
      panel('', 'go', '                    ~/a/long/', `${STATUS}       name`),
      holds('go', 1),
    ],
    ['an own answer in such a theme', panel('Which one?', '', 'Blue · green', ''), null],
    ['a theme that draws all text alike', composer(HINT, 'Build · GPT-5'), holds('', 0)],
  ])('%s', async (_case, text, reading) => {
    expect(readOpencodeInput(await terminalScreen(text))).toEqual(reading)
  })

  // The closing row ends the composer before column 18, and the cursor is put at 33, both counted
  // from 0. It still counts, since the check has no right bound.
  const covered = lines(panel('some words th    Context'), `  ╹${'▀'.repeat(15)}  ~/code`)
  test.each([
    ['behind the text', composer('go', STATUS), '\x1b[1;8H', true],
    ['in a dialog above', lines('Commands', composer('go', STATUS)), '\x1b[1;3H', false],
    ['nowhere', composer('go', STATUS), '\x1b[1;8H\x1b[?25l', false],
    ['under a column that covers the end of the composer', covered, '\x1b[1;34H', true],
  ])('the cursor %s', async (_case, text, cursor, isThere) => {
    // The dialog's cursor is in row 0 while the composer starts in row 1. In the "nowhere" case
    // the position would do, but ?25l hides the cursor.
    expect(hasCursorInOpencodeComposer(await terminalScreen(text + cursor))).toBe(isThere)
  })
})

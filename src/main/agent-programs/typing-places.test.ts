/*
 * Draws rows of text on a terminal screen and checks what the agent programs read from it: whether
 * the cursor stands where a message can be typed, which agent is drawn there, and which keys must
 * go before Enter so that a word isn't taken for a command. The last test needs no screen and
 * checks how a text is split into typed and pasted pieces. The rows are the input, so a changed
 * glyph or blank in them can change what a case tests.
 */
import { expect, test } from 'vitest'
import { terminalScreen } from '../../../test/terminal-screen'
import { drawnAgent } from './drawn-agent'
import { AGENT_PROGRAMS } from './programs'

/**
 * As wide as the 60 columns that hasCursor gives its screen: a rule fills one row and doesn't wrap
 * into the next.
 */
const RULE = '─'.repeat(60)
const PANEL = '▔'.repeat(60)
/** Where the cursor stands in the rows. */
const HERE = '⌶'
/**
 * Hides the cursor. It takes no cell, so it must not count when a column is worked out.
 */
const HIDDEN = '\x1b[?25l'

/**
 * Needs the HERE mark in one of the rows: without it no row is found, and the next step throws.
 */
async function hasCursor(agent: 'claude' | 'codex', rows: readonly string[]): Promise<boolean | null> {
  const row = rows.findIndex(text => text.includes(HERE))
  const column = rows[row]!.replace(HIDDEN, '').indexOf(HERE)
  // The mark is removed before drawing, and the cursor is moved last, as drawing would move it
  // again. Terminal positions count from 1: a mark at index 2 of the fourth row gives "\x1b[4;3H".
  const text = `${rows.join('\r\n').replace(HERE, '')}\x1b[${row + 1};${column + 1}H`
  return AGENT_PROGRAMS[agent].hasCursorInBox(await terminalScreen(text, { cols: 60, rows: rows.length }))
}

// False says that the cursor is elsewhere than in the box, null that the rows don't settle it, as
// with the ">" of a former version or a text whose upper rule is out of view.
test.each<[where: string, expected: boolean | null, rows: string[]]>([
  ['an empty box', true, ['● Done.', '', RULE, `❯ ${HERE}`, RULE, '  ? for shortcuts']],
  ['a further row of a text', true, [RULE, '❯ one', '', `  three${HERE}`, RULE, '']],
  ['a text whose first rows left the box', true, ['── ↑ 3 more ──', `  four${HERE}`, '  five', RULE]],
  ['a box of which only the upper rule is in view', true, ['● Done.', '', RULE, `❯ ${HERE}`]],
  ['a box in which a command is written', true, [RULE, `! ls${HERE}`, RULE, '  ! for shell mode']],
  ['a list', false, ['❯ /config', PANEL, '  Settings', '', `  ${HERE}❯ Theme`, '  esc to close']],
  ['the row below the box', false, [RULE, '❯ ', RULE, `${HERE}  1 shell · enter to view tasks`]],
  ['the box that starts another agent', false, [RULE, `❯ ${HERE}describe a task for a new session`, RULE]],
  ['the row below an answer in place of the box', false, [RULE, '❯ /btw why', '', '  c to copy', HERE]],
  ['the row below the transcript', false, ['● Done.', '', RULE, '  Showing detailed transcript', HERE]],
  ['the row below a former version', null, [RULE, '> ', RULE, '  ? for shortcuts', HERE]],
  [
    'a panel above the box',
    false,
    [`  Settings${HERE}  Usage`, '  esc to close', '', RULE, '❯ ', RULE, '  12%'],
  ],
  [
    'the row below a panel above the box',
    false,
    ['● Done.', '', '  /btw why', '  c to copy · esc to close', '', RULE, '❯ ', RULE, '  12%', HERE],
  ],
  [
    'the row below a panel above a list that is left open',
    false,
    ['  Settings', '  esc to close', '╭──✕─╮', '│ No │', '╰────╯', RULE, '❯ ', RULE, '  12%', HERE],
  ],
  ['the box while that is only drawn', false, ['  Settings', '  esc to close', '', RULE, `${HERE}❯ `, RULE]],
  ['a text that is taller than the terminal', null, ['  four', `  five${HERE}`, RULE, '  ? for shortcuts']],
])("Claude Code's cursor in %s", async (_, expected, rows) => {
  expect(await hasCursor('claude', rows)).toBe(expected)
})

// The prompt sign alone is not enough: the waiting message, the name field and the notes have it
// in the cursor's row too, and differ by the hints below. In the last case the cursor is hidden.
test.each<[where: string, expected: boolean, rows: string[]]>([
  ['its composer', true, ['• Done.', '', RULE, `› ${HERE}Ask for anything`, RULE, '  ? / esc close']],
  ['a further row of a text', true, [RULE, '› one', '', `  three${HERE}`, RULE, '  gpt-5']],
  ['a further row of a text, beside a drifting star', true, ['', '› one', `⠁ two${HERE}`, '', '  gpt-5']],
  ['the composer of a former version', true, ['', `› ${HERE}Ask`, '', '  100% context left']],
  ['a message that waits', false, [RULE, `› Go${HERE}`, RULE, '  Waiting for startup  · esc cancel']],
  ['a field for a name', false, ['  Name it', '', `› ${HERE}`, '', '  enter submit · esc back']],
  ['the notes to an answer', false, ['  1. Yes', `› ${HERE}`, '  tab to add notes | enter to submit answer']],
  ['a search in earlier messages', false, ['', '› Ask', '', `  reverse-i-search: a${HERE}`]],
  ['a list, where it is hidden', false, ['  Models', '', `› ${HERE}One${HIDDEN}`, '', '  esc back']],
])("Codex's cursor in %s", async (_, expected, rows) => {
  expect(await hasCursor('codex', rows)).toBe(expected)
})

// What is left of a box doesn't count once a shell's prompt stands below it. A "! ls" row in place
// of the composer, or a list with a hidden cursor, still counts as Codex.
test('an agent has ended where others have printed below its box', async () => {
  const agy = ['  You said: Hi', RULE, '> ', RULE, '? for shortcuts']
  const agentIn = async (rows: string[]) => drawnAgent(await terminalScreen(rows.join('\r\n')), null)
  expect(await agentIn(agy)).toBe('agy')
  expect(await agentIn([...agy, 'Killed', 'shop ▶ cat > notes', ''])).toBeNull()
  expect(await agentIn(['• Done.', '', '› Killed', 'shop ▶ cat > notes', ''])).toBeNull()
  expect(await agentIn(['› Hi', '', '• Done.', '', '! ls'])).toBe('codex')
  expect(await agentIn(['› 1. One', '↓', '', `  enter select${HIDDEN}`])).toBe('codex')
})

const NOTICE = "• Unrecognized command '/home'. Type more."
// "\x01" is Ctrl+A, which goes to the start of the line; the blank typed there turns the word into
// a message. No keys means that Enter can follow at once.
test.each<[what: string, above: string[], word: string, queues: boolean, keys: string]>([
  ['its own name', ['› /status  Shows it', '  /statusline  Sets it up'], '/status', false, ''],
  ['the beginning of one', ['› /status  Shows it'], '/stat', false, '\x01 '],
  ['the beginning of one that is never marked', ['  /logout  Signs out'], '/log', false, '\x01 '],
  ['nothing that is known yet', ['• Done.'], '/home', false, ''],
  ['nothing known, by its notice', [NOTICE], '/home', false, '\x01 '],
  ['nothing known, into the queue', ['• Done.'], '/home', true, '\x01 '],
  ['a message already', [NOTICE], ' /home', false, ''],
])('Codex gets a word that is %s', async (_, above, word, queues, keys) => {
  // "\x1b7" saves the cursor's place behind the word and "\x1b8" returns to it after the last row
  // is drawn, so the screen ends with the cursor in the composer.
  const screen = await terminalScreen([...above, '', `› ${word}\x1b7`, '', '  gpt-5\x1b8'].join('\r\n'))
  expect(AGENT_PROGRAMS.codex.keysBeforeEnter!(screen, queues).join('')).toBe(keys)
})

// A name in brackets counts like the first one, but a word found only in a description doesn't, as
// "home" beside /theme.
test.each<[what: string, above: string[], word: string, isMeant: boolean]>([
  ['its own name', ['  ❯ /clear (new, reset)  Begins anew', '    /claude  Helps'], '/clear', true],
  ['another name of it', ['  ❯ /clear (new, reset)  Begins anew'], '/reset', true],
  ['the beginning of one', ['  ❯ /clear (new, reset)  Begins anew'], '/cl', false],
  ['in no name', ['    /theme  Has a home'], '/home', false],
  ['in nothing', ['  No commands match "/users"'], '/users', false],
  ['a message already', ['● Done.'], ' /home', true],
])('Claude Code gets a word that is %s', async (_, above, word, isMeant) => {
  const rows = ['● Done.', '', ...above, RULE, `❯ ${word}\x1b7`, RULE, '  ? for shortcuts\x1b8']
  const keys = AGENT_PROGRAMS.claude.keysBeforeEnter!(await terminalScreen(rows.join('\r\n')), false)
  // The Home key, then a blank as a bracketed paste, each as an item of its own.
  expect(keys).toEqual(isMeant ? [] : ['\x1b[H', '\x1b[200~ \x1b[201~'])
})

// Here the list stands below the box. With no list at all, the word is left as it is.
test.each([
  ['/clear', ['  /clear (new)  Begins anew', '  /compact  Sums up'], true],
  ['/new', ['  /clear (new)  Begins anew', '  /compact  Sums up'], true],
  ['/users', ['  /status  Shows what it uses'], false],
  ['/clear', [], true],
])('a former Claude Code gets %s below whose box stands %j', async (word, below, isMeant) => {
  const screen = await terminalScreen(['● Done.', '', RULE, `❯ ${word}`, RULE, ...below].join('\r\n'))
  expect(AGENT_PROGRAMS.claude.keysBeforeEnter!(screen, false).length === 0).toBe(isMeant)
})

/**
 * Puts the kind before the text, so that the expected pairs are short to read.
 */
const piecesOf = (
  agent: 'claude' | 'codex' | 'opencode' | 'agy',
  text: string,
  hasCursor: boolean | null = true,
) => AGENT_PROGRAMS[agent].piecesOf(text, hasCursor).map(({ text, as }) => [as, text])

test('each program gets a text as it takes it', () => {
  expect(piecesOf('claude', 'a\nb\n\nc')).toEqual([
    ['paste', 'a\nb'],
    ['paste', '\n'],
    ['paste', '\nc'],
  ])
  // The emoji is two UTF-16 units, and a cut after 700 would split it. So the first piece ends at
  // 699, the second takes 700 from there, and 202 of the 1601 remain.
  const long = `${'x'.repeat(699)}👍${'y'.repeat(900)}`
  const pieces = piecesOf('claude', long).map(([, text]) => text!)
  expect(pieces.map(({ length }) => length)).toEqual([699, 700, 202])
  expect(pieces.join('')).toBe(long)
  expect(piecesOf('claude', 'a\nb\nc', null)).toEqual([['paste', 'a\nb\nc']])
  // A backslash right before Enter would make a new line in Claude Code instead of sending.
  expect(piecesOf('claude', 'C:\\')).toEqual([['paste', 'C:\\ ']])
  // Cut at its line breaks, this would be thousands of pieces; it goes as one instead.
  expect(piecesOf('claude', '\n'.repeat(5000))).toHaveLength(1)

  // A leading blank keeps a path from being read as a command. A lone word such as /brand-new
  // stays unchanged here; keysBeforeEnter judges such a word by the screen.
  expect(piecesOf('codex', '/srv is full')).toEqual([['paste', ' /srv is full']])
  expect(piecesOf('codex', '/usr/lib')).toEqual([['paste', ' /usr/lib']])
  expect(piecesOf('codex', '/review the last commit')).toEqual([['paste', '/review the last commit']])
  expect(piecesOf('codex', '/brand-new')).toEqual([['paste', '/brand-new']])

  // A list of files would take the Enter.
  expect(piecesOf('codex', 'look at @a.ts')).toEqual([['paste', 'look at @a.ts ']])
  expect(piecesOf('opencode', 'look at @a.ts')).toEqual([['keys', 'look at @a.ts ']])

  expect(piecesOf('opencode', 'short')).toEqual([['keys', 'short']])
  expect(piecesOf('opencode', 'x'.repeat(201))).toEqual([['paste', 'x'.repeat(201)]])
  expect(piecesOf('opencode', 'cafe\u0301')).toEqual([['paste', 'cafe\u0301']])
  // The "!" is typed by itself, even though the tab makes the rest a paste.
  expect(piecesOf('opencode', '!ls\t-l')).toEqual([
    ['keys', '!'],
    ['paste', 'ls\t-l'],
  ])
  // Only the picture at the start becomes a piece of its own, without its quotes. The later
  // @/d.png stays in the text, which gets a blank at its end because a file is named there.
  expect(piecesOf('opencode', '@"/a b.png" @/c.pdf Look at @/d.png')).toEqual([
    ['picture', ' /a b.png '],
    ['keys', '@/c.pdf Look at @/d.png '],
  ])
  expect(piecesOf('agy', 'a\nb')).toEqual([['paste', 'a\nb']])
})

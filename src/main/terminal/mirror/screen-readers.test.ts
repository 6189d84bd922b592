/*
 * Runs the screen readers on real emulator screens, each made by printing a text with its escape
 * sequences. Every test prints one screen, then asks by id for rows, prompts, questions, input
 * boxes or the titles of panels. The screens of agents are drawn by hand, with the details that
 * could mislead a reader.
 */
import { expect, test } from 'vitest'
import { terminalScreen } from '../../../../test/terminal-screen'
import { screenBackground } from '../../agent-programs/screen/status-rows'
import type { TerminalScreen } from '../../agent-programs/screen/terminal-screen'
import { ScreenReaders } from './screen-readers'

/**
 * Knows the single id 'a'; any other takes the path of a terminal without a screen. The window
 * title and `isCursorTelling` keep the defaults of the base class.
 */
class OneScreen extends ScreenReaders {
  constructor(private readonly only: TerminalScreen) {
    super()
  }
  protected screenOf(id: string) {
    return id === 'a' ? this.only : undefined
  }
}

const showing = async (text: string, size?: { cols?: number; rows?: number }) =>
  new OneScreen(await terminalScreen(text, size))

test('rows of the screen, of the history and of the lines they were wrapped from', async () => {
  // The long line fills three rows of 10, 10 and 3 characters. That makes eight rows with the two
  // blank ones at the end, of which the screen shows the last five. A tail of 100 gives six: the
  // blank row after 'one' counts, those at the end don't.
  const readers = await showing('one\r\n\r\na line of 23 characters\r\nlast  \r\n\r\n', { cols: 10, rows: 5 })
  expect(readers.screen('a')).toEqual(['23 charact', 'ers', 'last'])
  expect(readers.tail('a', 4)).toEqual(['a line of', '23 charact', 'ers', 'last'])
  expect(readers.tail('a', 100)).toHaveLength(6)
  expect(readers.logicalTail('a', 2)).toEqual(['a line of 23 characters', 'last'])
})

test('a full-screen program is read instead of the shell behind it', async () => {
  const readers = await showing('$ editor\x1b[?1049h\x1b[Hfull screen')
  expect(readers.screen('a')).toEqual(['full screen'])
})

test('the preview shows a line as it was drawn last, and one that wraps as a whole', async () => {
  // The first text is erased before the next one is drawn in its row. That one has 19 characters,
  // so at 16 columns it wraps and has to be joined again.
  const readers = await showing('? for shortcuts\r\x1b[2K* Pondering… (12 s)\r\nDone', { cols: 16 })
  expect(readers.preview('a', 5)).toEqual(['* Pondering… (12 s)', 'Done'])
})

// In the last case the carriage return lets '> ' overwrite the start of the old text. Only what
// stands before the cursor may count, not the remains behind it.
test.each([
  ['$ echo "one\r\ndquote> ', true],
  ['for then dquote> ', true],
  ['dquote> more', false],
  ['user@host> ', false],
  ['$ ', false],
  ['old text> \r> ', true],
])('a shell that waits for the rest of a command: %j', async (text, waits) => {
  expect((await showing(text)).hasContinuationPrompt('a')).toBe(waits)
})

// While the line is edited, any words before it may be a prompt, and null stands for a command
// that is only partly there. The last two rows show that, without editing, '$ ' passes and 'Name:
// ' doesn't.
test.each<[text: string, editing: boolean, atPrompt: boolean | null]>([
  ['~/project ❯ claude', true, true],
  ['a long way from home: claude ', true, true],
  ['$ clau', true, null],
  ['claude', true, false],
  ['heredoc> claude', true, false],
  ['aud> claude', true, false],
  ['$ claude', false, true],
  ['Name: claude', false, false],
])('a typed line that a shell takes for a command: %j, edited %j', async (text, editing, atPrompt) => {
  // At 20 columns the line that starts with 'a long way' wraps, so its command is found only
  // across rows.
  const readers = await showing(text, { cols: 20 })
  expect(readers.hasAtPrompt('a', 'claude', editing)).toBe(atPrompt)
})

test('a terminal that nobody mirrors reads as an empty one', async () => {
  const readers = await showing('Do you want to proceed?')
  expect(readers.asksQuestion('a')).toBe(true)
  // This isn't a ready-made fallback: the status is read from an empty list of rows.
  expect(readers.screenStatus('b')).toEqual({ busy: false, question: null })
  expect(readers.summary('b')).toEqual({ text: '', isRecap: false })
  expect(readers.tail('b', 5)).toEqual([])
  expect(readers.inputBox('b')).toBeNull()
})

test.each([
  ['✻ Pondering… (3s)', true],
  ['● Done', false],
])('below %j, the person’s own status line is neither box, question nor work', async (above, busy) => {
  const rule = '─'.repeat(40)
  const status = [`  ${rule}`, '  Do you want to make a pause? · 3 agents', '  ⏸ manual mode on']
  // The cursor is saved behind 'go' and restored after everything is drawn, so it stands in the
  // box. That is what makes `askingRows` empty, although the status line contains the words of a
  // question.
  const readers = await showing(`${[above, rule, '❯ go\x1b7', rule, ...status].join('\r\n')}\x1b8`)
  expect(readers.inputBox('a')).toMatchObject({ typed: 'go' })
  expect(readers.screenStatus('a')).toEqual({ busy, question: null, hasInputBox: true })
  expect([readers.showsAwaitingInput('a'), readers.askingRows('a')]).toEqual([false, []])
  expect(screenBackground(readers.screen('a'))).toBeNull()
})

test('the title of a panel above Claude Code’s box, also with a list left open between them', async () => {
  const rule = '─'.repeat(40)
  const panel = [rule, '  ↯ Fast mode', '  It costs more.', '', '  esc to cancel']
  // The small frame with 'No' stands between the panel and the rules of the input box, and must
  // not be taken for the title.
  const readers = await showing([...panel, '╭──✕─╮', '│ No │', '╰────╯', rule, '❯ ', rule].join('\r\n'))
  expect(readers.openedTitle('a', 'claude')).toBe('Fast mode')
})

test('the title of a panel that Codex draws over its conversation', async () => {
  // The panel's text starts at column 20 and shares its rows with the conversation, whose first
  // row runs on across that column.
  const rows = [
    '• Done: all the tests of the cart pass, and the README tells how to run them.',
    '',
    '› Mend it           Keep notes?',
    '                    They are off.',
    '  Worked for 3s •',
    '                  › 1. Yes  Also in new chats',
    '• Mended.           2. No',
    '                    enter select · esc back',
    '  Worked for 1s',
    '',
    '› Ask for a change',
  ]
  const readers = await showing(rows.join('\r\n'), { cols: 100 })
  expect(readers.openedTitle('a', 'codex')).toBe('Keep notes?')
})

test('the title of a dialog that stands half over OpenCode’s side column', async () => {
  // 'esc' stands at column 72, though the side column starts at 55 in the composer's row. So the
  // title is read from uncut rows, and the usage at the end must not become part of it.
  const dialog = `${' '.repeat(30)}Select model${' '.repeat(30)}esc  2% used`
  const composer = `  ┃\x1b[48;5;236m${' '.repeat(50)}\x1b[49m  ~/shop`
  const readers = await showing([dialog, '', composer].join('\r\n'), { cols: 100 })
  expect(readers.openedTitle('a', 'opencode')).toBe('Select model')
})

/*
 * Feeds hand-written terminal rows, top to bottom, to the readers that tell what a coding agent is
 * doing: whether it works, which question it puts to a person, and whether it rests at its input
 * box. The busy table calls its reader directly; the later tables go through `readScreenStatus`,
 * which asks that reader first and looks for a question only if the answer is no or a dialog has
 * replaced the box under the spinner. The cases share nothing but constant rows, so their order
 * doesn't matter. Many differ from a neighbour in one detail, such as where a row stands, and the
 * expected value turns on it.
 */
import { expect, test } from 'vitest'
import { opencodeAwaitsSecondEsc, screenShowsBusy } from './busy'
import { isAtRest, readScreenStatus } from './screen-status'

/**
 * A rule edges the input box but also heads dialogs, so a rule alone doesn't tell which of the two
 * follows.
 */
const RULE = '─'.repeat(40)
/**
 * Spread into a screen, these rows make `linesUnderInputBox` return something other than the array
 * it was given, which is how `readScreenStatus` notices a box.
 */
const EMPTY_BOX = [RULE, '❯ ', RULE]
/**
 * The words sound like work and like a dialog, yet alone they count as neither: the busy table
 * wants a spinner row as well, and the question table expects null.
 */
const AGY_FOOTER = 'esc to cancel        Gemini 3 Pro'

// The place of a row counts as much as its words. `esc to interrupt` means work beside a time or
// in the rows under the box, but not in an answer that quotes it. A spinner has an ellipsis and
// then brackets, so `✻ Pondered for 3s` and `(twice)… then stop` are none. Even a true spinner row
// stops counting once something later follows it, such as `⏺ Done`, an `Interrupted` line or the
// box of an agent started afterwards.
test.each<[string, boolean, string[]]>([
  ['the interrupt key beside the time', true, ['• Working (1m 03s • Esc to interrupt)', '', '› draft']],
  ['the interrupt key beside a spinner', true, ['✻ Pondering… (esc to interrupt · 3s)', ...EMPTY_BOX]],
  ['the interrupt key under the box', true, [...EMPTY_BOX, '  ⏵⏵ plan mode on · esc to interrupt']],
  [
    'an answer that names the key',
    false,
    ['⏺ Press esc to interrupt it.', ...EMPTY_BOX, '  ? for shortcuts'],
  ],
  ['an answer of Codex that names it', false, ['• Press esc to interrupt it (twice).', '', '› ']],
  ['Codex that starts, with a message', true, ['› Go', '', '  Waiting for startup  · esc cancel']],
  [
    'Codex that writes its answer',
    true,
    [
      '› Tell me',
      '',
      '• Line 1',
      '',
      '› ',
      '',
      '  gpt-5',
      '  ← for agents · esc to interrupt    ⚠ 1 warning',
    ],
  ],
  [
    'Codex that writes its answer in tmux',
    true,
    ['• Line 1', RULE, '› ', RULE, '  gpt-5', '  ← for agents · esc to interrupt', '[0] 0:node*   12:00'],
  ],
  [
    'Codex at rest',
    false,
    ['• It says "esc to interrupt"', '', '› ', '', '  ← for agents · ? for shortcuts'],
  ],
  ['the hint under a question of Codex', false, ['  tab to add notes | esc to interrupt']],
  ['a spinner that counts seconds', true, ['✻ Pondering deeply… (3s · 40 tokens)', ...EMPTY_BOX]],
  ['a spinner that runs hooks', true, ['* Pondering… (running stop hooks)']],
  [
    'a spinner of an agent that was killed',
    false,
    ['✻ Pondering… (3s)', ...EMPTY_BOX, '> claude', ...EMPTY_BOX],
  ],
  [
    'a question of the next agent',
    false,
    ['✻ Pondering… (3s)', ...EMPTY_BOX, '❯ claude', RULE, 'Which one?'],
  ],
  [
    'a spinner that was left when the terminal became narrower',
    false,
    ['✻ Pondering… (3s)', '', '⏺ Done', '', ...EMPTY_BOX],
  ],
  [
    'one that was left by a turn that was stopped',
    false,
    ['✻ Pondering… (3s)', RULE, '  ⎿  Interrupted · What should Claude do instead?', ...EMPTY_BOX],
  ],
  [
    'a spinner with a list of tasks, over those of the background',
    true,
    ['⏺ Begun', '✻ Pondering… (3s)', '  ⎿  ☐ Mend it', ...EMPTY_BOX, '● main'],
  ],
  [
    'a spinner below a box that was left',
    true,
    [...EMPTY_BOX, '❯ claude', '✻ Pondering… (3s)', ...EMPTY_BOX],
  ],
  ['a finished turn', false, ['✻ Pondered for 3s', ...EMPTY_BOX]],
  ['a list item with brackets', false, ['* Read the file (twice)… then stop', ...EMPTY_BOX]],
  ["OpenCode's bar in the last row", true, ['╹▀▀▀▀▀▀▀▀', '  ■■⬝⬝⬝⬝  esc interrupt', '']],
  ["OpenCode's bar further up", false, ['  ■■⬝⬝⬝⬝  esc interrupt', 'done']],
  ["Antigravity's footer with its spinner", true, ['⣾ Generating...', ...EMPTY_BOX, AGY_FOOTER]],
  ["Antigravity's footer alone", false, [...EMPTY_BOX, AGY_FOOTER]],
])('busy: %s', (_case, busy, rows) => {
  // This asks only the busy reader. For the same rows `readScreenStatus` may still say not busy,
  // namely when a dialog without an input box stands below the spinner.
  expect(screenShowsBusy(rows)).toBe(busy)
})

test('OpenCode asks for the second Esc only in its busy row', () => {
  // Both the bar and the word `again` are needed: the next two lines take away one of them each,
  // and the answer becomes no.
  expect(opencodeAwaitsSecondEsc(['  ■■■⬝⬝  esc again to interrupt'])).toBe(true)
  expect(opencodeAwaitsSecondEsc(['  ■■■⬝⬝  esc interrupt'])).toBe(false)
  expect(opencodeAwaitsSecondEsc(['press esc again to interrupt'])).toBe(false)
  // A long notice leaves the hint so little room that it runs on over the rows below, broken even
  // inside a word: `interr` and `upt`.
  const limited = ['  ╹▀▀▀▀▀▀▀▀', '  ■■■⬝⬝ Too many requests. esc']
  expect(opencodeAwaitsSecondEsc([...limited, 'again', 'to', 'interr', 'upt'])).toBe(true)
  // Without `again` the pieces make up only the hint for the first Esc, so the answer stays no,
  // also with the second argument set.
  expect(opencodeAwaitsSecondEsc([...limited, 'interr', 'upt'], true)).toBe(false)
})

/**
 * The marked option begins with the same glyph as the prompt of an input box. Even between two
 * rules it must not pass for a box, or the question above it would be left out of the rows that
 * are searched.
 */
const MENU = ['❯ 1. Yes', '  2. No']

// The expected text shows which row wins. A question mark above the options comes first, then a
// row with dialog words, then the row above the menu. So `Pick a model` yields `Esc to cancel`
// when that stands below the menu, but `Pick a model` itself when the keys read `enter select ·
// esc back`. Null stands for a screen on which no one is asked, as when the same words belong to
// the conversation above a waiting box or composer.
test.each<[string, string | null, string[]]>([
  [
    "OpenCode's permission, whose answers stand in one row",
    'Permission required: $ npm test',
    [
      '  ┃  △ Permission required',
      '  ┃    $ npm test',
      '  ┃',
      '  ┃   Allow once   Reject    ⇆ select  enter confirm',
    ],
  ],
  [
    "OpenCode's question, when its key hints find no room",
    'Which one?',
    ['Shall I?', '', '  ┃', '  ┃  Which one?', '  ┃', '  ┃  1. This', '  ┃     The first'],
  ],
  [
    "OpenCode's answers, before they are given",
    'Review: Colour: Blue',
    [
      '  ┃   Colour   Confirm',
      '  ┃',
      '  ┃  Review',
      '  ┃',
      '  ┃  Colour: Blue',
      '  ┃',
      '  ┃  ⇆ tab  enter submit',
    ],
  ],
  [
    "a sub-agent's conversation in OpenCode",
    null,
    ['  ┃  Do you want to proceed?', '', '  ┃', '  ┃  General (2 of 2)   Parent up  Prev left', '  ┃'],
  ],
  [
    'dialog words above a waiting input box',
    null,
    ['Press Esc to cancel the timer.', ...EMPTY_BOX, '  ? for shortcuts'],
  ],
  ['a dialog under the box', 'Do you want to proceed?', [...EMPTY_BOX, 'Do you want to proceed?', ...MENU]],
  [
    'a dialog below a spinner that was left when the terminal became narrower',
    'Which one?',
    ['✻ Pondering… (3s)', '', RULE, ' ☐ Choice', 'Which one?', ...MENU, 'Enter to select · Esc to cancel'],
  ],
  ['a menu between two rules', 'Delete it?', ['Delete it?', RULE, ...MENU, RULE, 'Esc to cancel']],
  [
    'no row with a question mark: the dialog words',
    'Press enter to continue',
    ['Update', 'Press enter to continue', ...MENU],
  ],
  ['dialog words only below the menu', 'Esc to cancel', ['Pick a model', ...MENU, 'Esc to cancel']],
  [
    'no dialog words: the row above the menu',
    'Pick a model',
    ['Pick a model', ...MENU, 'enter select · esc back'],
  ],
  [
    'a question in a frame',
    'Make this edit?',
    ['╭────────╮', '│ Make  this edit? │', ...MENU, 'Enter to confirm'],
  ],
  [
    'a framed panel of a former version, which names no keys',
    'Select memory to edit:',
    ['╭────────╮', '│ Select memory to edit: │', ...MENU, '╰────────╯'],
  ],
  [
    'a question that was wrapped',
    'Keep the old prefix for notes that were written before July?',
    [
      RULE,
      ' ☐ Prefix',
      'Keep the old prefix for notes that were',
      'written before July?',
      ...MENU,
      'Esc to cancel',
    ],
  ],
  ['a command above the question', 'do it?', [RULE, 'npm run migrate', 'do it?', ...MENU, 'Esc to cancel']],
  ['a question mark after the options', 'Choose', ['Choose', ...MENU, 'Sure?', 'enter default, esc back']],
  ['a full-width question mark', '続けますか？', ['続けますか？', ...MENU, 'Enter to confirm']],
  ["Antigravity's footer is no dialog", null, ['Finished.', AGY_FOOTER]],
  [
    'what a command has opened, by its title',
    'Settings',
    [
      'Shall I go on?',
      '▔'.repeat(40),
      '  Settings  Status   Usage',
      '  Theme  dark',
      '  ↓ to navigate · esc to go back',
    ],
  ],
  [
    'an answer that a command has opened, without a line above it',
    '/btw what is this',
    ['● Done', '❯ /btw what is this', '', '  /btw what is this', '    A shop', '  c to copy · esc to close'],
  ],
  [
    "a question of Claude Code's own without a question mark",
    'Tick the pages that get it.',
    [
      '● Shall I go on?',
      RULE,
      '  Ask · Pages',
      '  │ Tick the pages',
      '  │ that get it.',
      ...MENU,
      '  space to toggle · esc to cancel',
    ],
  ],
  [
    'a plan in a narrow terminal, with steps of its own',
    'Would you like to proceed?',
    ['1. Look', '2. Mend', 'Would you like to proceed?', ...MENU, 'ctrl+g to edit · a.md · esc', 'to cancel'],
  ],
  [
    'the keys below a text that is taller than the terminal',
    null,
    ['  two', '', '  four', RULE, '  -- INSERT -- ⏸ manual mode on', '           ctrl+g to edit in Vim'],
  ],
  [
    'an own answer below what was said',
    'Which one?',
    [
      '  Line 1',
      '  Line 2',
      RULE,
      '  Which one?',
      '  ❯ 1. Type something else',
      '  -- INSERT -- · ctrl+g to edit in Vim',
    ],
  ],
  [
    'a panel that is taller than the terminal',
    'More',
    ['  One', '  Two', RULE, '  More', '  ↑/↓ to navigate · esc to close'],
  ],
  ['an ordinary question in the conversation', null, ['Shall I go on?', '', '› ']],
  ['dialog words far above', null, ['Esc to cancel', ...Array.from({ length: 15 }, (_, n) => `line ${n}`)]],
  ["Codex's words above its composer", null, ['• Do you want to run it now?', '', '› ', '', '  gpt-5']],
  ['a draft of Codex with a question', null, ['› Tell me:', '  Do you want to run it?', '', '  gpt-5']],
  [
    'a question of Codex below an earlier prompt',
    'Would you like to run it?',
    ['› Mend it', '', 'Would you like to run it?', '› 1. Yes', '  2. No', 'Press enter to confirm'],
  ],
  [
    'a question of Codex below the box of a Claude Code that was killed',
    'Which one?',
    [
      ...EMPTY_BOX,
      '$ codex',
      'Which one?',
      '› 1. One',
      '  tab to add notes | enter to submit answer | esc to interrupt',
    ],
  ],
  [
    "OpenCode's words above its composer",
    null,
    ['Do you want to run it?', '  ┃  Build', `  ╹${'▀'.repeat(9)}`],
  ],
])('question: %s', (_case, question, rows) => {
  // `toMatchObject` passes over `hasInputBox`, which only some of these screens have. Wrapped rows
  // must come back as one line: `Keep the old prefix for notes that were` fills 39 of the rule's
  // 40 columns and is joined to the next row, while the short `npm run migrate` stays apart from
  // `do it?`.
  expect(readScreenStatus(rows)).toMatchObject({ busy: false, question })
})

// Each inner array is one screen; its rows arrive as separate arguments and are gathered again by
// `...rows`. The hints differ in wording, in spacing and in where they break: `esc` may stand at
// the end of one row and `cancel` on the next.
test.each([
  ['›  model', 'enter select · esc back'],
  ['Session status', '←/→ tabs · c copy all · esc close'],
  ['  › 8s ago   One', 'enter resume   esc exit   ^c exit', '^o comfy   ↑/↓ browse'],
  ['  › 8s ago   One', 'enter resume   esc new   ^c quit   tab focus', '^o comfy   ↑/↓ browse'],
  ['[x] model', 'space toggle · enter save · esc', 'cancel'],
  ['› 1. Try new model', 'enter/esc confirm · ^c quit'],
  ['Name thread', '› Type a name and press Enter', 'enter submit · esc back'],
])('a panel has the keys: %j', (...rows) => {
  // Which row gets named is left open here. A text also proves that the screen wasn't taken for
  // busy, since a busy status has no question.
  expect(readScreenStatus(rows).question).not.toBeNull()
})

// These also put Esc beside a verb, but as the hint of a shell mode, in prose, or above a shell's
// prompt. Taken for panels, they would be reported as waiting for a person.
test.each([
  ['› ls', '', 'esc exit shell mode'],
  ['It closes with Esc.', 'The second press of esc exits it.'],
  ['Esc goes back', '$ '],
])('no panel has the keys: %j', (...rows) => {
  // Null is also what a busy screen gives, so a case with a spinner would pass here without
  // testing the key words.
  expect(readScreenStatus(rows).question).toBeNull()
})

test('a long question is cut by characters, not by code units', () => {
  // The question has 170 characters but 339 code units, as each emoji takes two. The result keeps
  // 159 characters and adds the ellipsis, 160 in all; a cut after 159 units would end in half an
  // emoji.
  const status = readScreenStatus([`${'😀'.repeat(169)}?`, 'Enter to confirm'])
  expect(status.question).toBe(`${'😀'.repeat(159)}…`)
})

// Rest needs three things at once, and each case that fails lacks one: the spinner makes two of
// them busy although they have a box, and the shell has no box.
test.each<[string, boolean, string[]]>([
  ['an input box waits', true, ['Done.', ...EMPTY_BOX, '  ? for shortcuts']],
  ['it waits for an agent at work', false, ['✻ Pondering… (3s)', ...EMPTY_BOX]],
  ['an agent at work says what a dialog would', false, ['Esc to cancel', '✻ Pondering… (3s)', ...EMPTY_BOX]],
  ['a shell waits', false, ['Done.', '$ ']],
])('at rest: %s', (_case, rests, rows) => {
  expect(isAtRest(readScreenStatus(rows))).toBe(rests)
})

/*
 * Checks the one line that sums up a terminal: the agent's recap when an input box is found,
 * otherwise the lowest row with something to read above any open box.
 */
import { expect, test } from 'vitest'
import { screenSummary } from './summary'

const RULE = '─'.repeat(40)
/**
 * The typed `next` and the hint below must not turn up in a summary.
 */
const BOX = [RULE, '❯ next', RULE, '  ? for shortcuts']

test.each([
  ['the last row with something to read', ['42 tests passed', '⎿  …', '└──', '❯ '], '42 tests passed', false],
  ['nothing to read', ['', '───'], '', false],
  ['an input box without a recap', ['42 tests passed', ...BOX], '', false],
  [
    'the latest recap with its indented rows',
    [
      '※ recap: old',
      '',
      '※ recap: Moved the  store',
      '  to SQLite. (disable recaps in /config)',
      'Done.',
      ...BOX,
    ],
    'Moved the store to SQLite.',
    true,
  ],
  ['a recap that reaches the box', ['  ※ recap: Moved', RULE, ...BOX.slice(1)], 'Moved', true],
  [
    'what Codex’s box and its status say',
    ['• Two tests fail.', '', '› Ask Codex to do anything', '', '  gpt-5 · 100% context left', ''],
    '• Two tests fail.',
    false,
  ],
  [
    'what OpenCode’s box says',
    [
      '  Two tests fail.',
      '',
      '  ┃  Fix a TODO',
      '  ┃',
      '  ┃  Build  GPT-5',
      '  ╹▀▀▀▀▀▀▀▀▀▀▀▀',
      '  ctrl+p commands',
    ],
    'Two tests fail.',
    false,
  ],
  ['a shell after Codex', ['› Ask', '', '  gpt-5', '$ npm test', 'ok'], 'ok', false],
  ['a long line', ['x'.repeat(201)], `${'x'.repeat(199)}…`, false],
  ['a long line that ends inside an emoji', [`${'x'.repeat(198)}😀😀`], `${'x'.repeat(198)}…`, false],
])('%s', (_case, rows, text, isRecap) => {
  // Long lines end up at 200 code units at most: 201 become 199 and an ellipsis. With 198 letters
  // before the emoji, unit 199 is half a character and is dropped too, which leaves 198.
  expect(screenSummary(rows)).toEqual({ text, isRecap })
})

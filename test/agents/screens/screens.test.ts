import { expect, test } from 'vitest'
import { readClaudeInput } from '../../../src/main/terminal/screen/claude-input'
import { readCodexInput } from '../../../src/main/terminal/screen/codex-input'
import { readOpencodeInput } from '../../../src/main/terminal/screen/opencode-input'
import { screenRows } from '../../../src/main/terminal/screen/rows'
import { readScreenStatus } from '../../../src/main/terminal/screen/screen-status'
import { terminalScreen } from '../../terminal-screen'
import * as agy from './agy.mjs'
import * as claude from './claude.mjs'
import * as codex from './codex.mjs'
import { redraw } from './draw.mjs'
import * as opencode from './opencode.mjs'

const WIDTH = 80
const AGENTS = {
  claude: { draw: claude, readInput: readClaudeInput },
  codex: { draw: codex, readInput: readCodexInput },
  opencode: { draw: opencode, readInput: readOpencodeInput },
  // Its box is drawn like Claude Code's and read by the same rules.
  agy: { draw: agy, readInput: readClaudeInput },
}

const LONG = 'Move every reader of the settings file to the store, then delete the old file and its tests'
const WIDE = '設定を読み直して、テストを全部もう一度動かしてから、結果を短くまとめて報告してください'
const STORES = {
  question: 'Which store should keep them?',
  options: [{ label: 'SQLite', description: 'One file' }, { label: 'JSON' }],
}
const COMMAND = { command: 'rm -rf build' }

const idle = { busy: false, question: null }
const busy = { busy: true, question: null }
const asks = (question: string) => ({ busy: false, question })
const holds = (typed: string, typedRows: number, suggestion = '') => ({ typed, typedRows, suggestion })
/** Whatever an input reader makes of a dialog, nobody types then. */
const ANYTHING = expect.anything()

test.each([
  ['claude', 'idle box', claude.idle(WIDTH), idle, holds('', 1)],
  ['claude', 'draft', claude.idle(WIDTH, { draft: 'fix it' }), idle, holds('fix it', 1)],
  [
    'claude',
    'draft with the cursor on its first letter',
    claude.idle(WIDTH, { draft: 'fix it', cursorAtStart: true }),
    idle,
    holds('fix it', 1),
  ],
  ['claude', 'wrapped draft', claude.idle(WIDTH, { draft: LONG }), idle, holds(LONG, 2)],
  [
    'claude',
    'suggestion',
    claude.idle(WIDTH, { suggestion: 'run the tests' }),
    idle,
    holds('', 1, 'run the tests'),
  ],
  [
    'claude',
    'selection in an editor',
    claude.idle(WIDTH, { selection: '3 lines', draft: 'why?' }),
    idle,
    holds('why?', 1),
  ],
  ['claude', 'busy', claude.busy(WIDTH, { draft: 'next' }), busy, holds('next', 1)],
  ['claude', 'question', claude.question(WIDTH, STORES), asks(STORES.question), ANYTHING],
  ['claude', 'permission', claude.permission(WIDTH, COMMAND), asks('Do you want to proceed?'), ANYTHING],
  [
    'claude',
    'trust',
    claude.trust(WIDTH, { folder: '/code' }),
    asks('Do you trust the files in this folder?'),
    ANYTHING,
  ],

  ['codex', 'idle box', codex.idle(WIDTH), idle, holds('', 0)],
  ['codex', 'draft', codex.idle(WIDTH, { draft: 'fix it' }), idle, holds('fix it', 1)],
  ['codex', 'busy', codex.busy(WIDTH, { draft: 'next' }), busy, holds('next', 1)],
  [
    'codex',
    'permission',
    codex.permission(WIDTH, COMMAND),
    asks('Would you like to run the following command?'),
    ANYTHING,
  ],
  [
    'codex',
    'trust',
    codex.trust(WIDTH, { folder: '/code' }),
    asks('Do you trust the contents of this directory?'),
    ANYTHING,
  ],

  ['opencode', 'idle box', opencode.idle(WIDTH), idle, holds('', 0)],
  ['opencode', 'draft', opencode.idle(WIDTH, { draft: 'fix it' }), idle, holds('fix it', 1)],
  ['opencode', 'wrapped draft', opencode.idle(WIDTH, { draft: LONG }), idle, holds(LONG, 2)],
  ['opencode', 'busy', opencode.busy(WIDTH, { draft: 'next' }), busy, holds('next', 1)],
  ['opencode', 'question', opencode.question(WIDTH, STORES), asks(STORES.question), null],
  ['opencode', 'permission', opencode.permission(WIDTH, COMMAND), asks(expect.any(String)), null],

  ['agy', 'idle box', agy.idle(WIDTH), idle, holds('', 1)],
  ['agy', 'draft', agy.idle(WIDTH, { draft: 'fix it' }), idle, holds('fix it', 1)],
  ['agy', 'busy', agy.busy(WIDTH), busy, holds('', 1)],
  ['agy', 'question', agy.question(WIDTH, STORES), asks(STORES.question), null],
  ['agy', 'permission', agy.permission(WIDTH, COMMAND), asks('Run this command?'), null],
  ['agy', 'trust', agy.trust(WIDTH, { folder: '/code' }), asks('Trust the files in /code?'), null],
] as const)('%s: %s', async (name, _state, drawn, status, input) => {
  const { draw, readInput } = AGENTS[name]
  const conversation = `${draw.sent(WIDTH, 'an earlier message')}\r\n\r\n${draw.answer(WIDTH, 'Done.')}\r\n\r\n`
  const screen = await terminalScreen(conversation + drawn, { cols: WIDTH })
  expect(readScreenStatus(screenRows(screen))).toEqual(status)
  expect(readInput(screen)).toEqual(input)
})

test('a redrawn screen leaves nothing of the one before', async () => {
  for (const { draw, readInput } of Object.values(AGENTS)) {
    const working = draw.busy(WIDTH, { draft: LONG })
    const screen = await terminalScreen(working + redraw(working, draw.idle(WIDTH, { draft: 'short' })), {
      cols: WIDTH,
    })
    expect(readScreenStatus(screenRows(screen))).toEqual(idle)
    expect(readInput(screen)).toMatchObject({ typed: 'short', typedRows: 1 })
  }
})

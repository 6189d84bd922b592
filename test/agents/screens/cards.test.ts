/*
 * Checks that dialogs drawn for Claude and Codex are read back as the right prompt. Each case
 * holds a drawn screen and the card expected of it. The screen goes through a terminal first, so
 * the reader gets rows and not the escape sequences that the drawing functions print.
 */
import { expect, test } from 'vitest'
import { screenRows } from '../../../src/main/agent-programs/screen/rows'
import { readPrompt } from '../../../src/main/conversation/prompts/read-prompt'
import { cardSummary } from '../../../src/main/conversation/prompts/test-cards'
import { terminalScreen } from '../../terminal-screen'
import * as claude from './claude.mjs'
import * as codex from './codex.mjs'

/**
 * One option has a description and one has none. Claude draws it on the row below and Codex beside
 * the label, yet both must read as "SQLite (One file)".
 */
const STORES = {
  question: 'Which store should keep them?',
  options: [{ label: 'SQLite', description: 'One file' }, { label: 'JSON' }],
}

// In the expected options, "*" marks the highlighted one: `selected: 1` gives "*JSON", and without
// it the first option has the mark. Codex's key letters, such as "(y)", are drawn but not expected
// in the label.
test.each([
  [
    'claude',
    claude.question(80, { ...STORES, selected: 1 }),
    {
      kind: 'question',
      question: STORES.question,
      context: ['Choice'],
      options: ['SQLite (One file)', '*JSON', 'Type something else+'],
      answerable: true,
    },
  ],
  [
    'claude',
    claude.permission(80, { command: 'rm -rf build' }),
    {
      kind: 'permission',
      question: 'Do you want to proceed?',
      context: ['Bash command', 'rm -rf build'],
      options: ['*Yes', "Yes, and don't ask again this session", 'No'],
      answerable: true,
    },
  ],
  [
    'claude',
    claude.trust(80, { folder: '/code' }),
    {
      kind: 'trust',
      context: ['/code'],
      options: ['*No, exit', 'Yes, I trust this folder'],
      answerable: true,
    },
  ],
  [
    'codex',
    codex.question(80, { ...STORES, number: 2, total: 3 }),
    {
      kind: 'question',
      question: STORES.question,
      context: ['Question 2 of 3'],
      options: ['*SQLite (One file)', 'JSON', 'None of the above+ (Add details in the notes)'],
      answerable: true,
    },
  ],
  [
    'codex',
    codex.permission(80, { command: 'rm -rf build' }),
    {
      kind: 'permission',
      question: 'Would you like to run the following command?',
      context: ['$ rm -rf build'],
      options: [
        '*Yes, proceed',
        "Yes, and don't ask again for this command",
        'No, and tell Codex what to do differently!',
      ],
      answerable: true,
    },
  ],
  [
    'codex',
    codex.trust(80, { folder: '/code' }),
    {
      question: 'Folder access',
      options: ['*Trust and continue', 'Back to Agent Command Center'],
      answerable: false,
    },
  ],
] as const)('reads what %s draws', async (agent, drawn, card) => {
  // Properties that a card leaves out are not compared, such as the kind in Codex's trust case.
  // Arrays must match in length and order, so an extra option fails.
  const rows = screenRows(await terminalScreen(drawn))
  expect(cardSummary(readPrompt(rows, agent))).toMatchObject(card)
})

import { expect, test } from 'vitest'
import { readPrompt, readWholePlan } from './read-prompt'
import { cardSummary } from './test-cards'

const RULE = '─'.repeat(60)
const HINTS = 'Enter to select · ↑/↓ to navigate · Esc to cancel'

const read = (screen: string) => cardSummary(readPrompt(screen.split('\n'), 'claude'))

test.each([
  [
    'a list in the agent’s own words above the menu',
    `⏺ I can:\n 1. Wait\n 2. Go\n 3. Stop\n${RULE}\n ☐ Choice\nWhich one?\n❯ 1. Wait\n  2. Go\n${HINTS}`,
    { question: 'Which one?', options: ['*Wait', 'Go'] },
  ],
  [
    'a numbered line in a description',
    `${RULE}\n ☐ Choice\nWhich one?\n❯ 1. Wait\n     1. first of all\n  2. Go\n${HINTS}`,
    { options: ['*Wait (1. first of all)', 'Go'] },
  ],
  [
    'a command below the box of an agent that has ended',
    `${RULE}\n❯ \n❯ Clean up\n${RULE}\n Bash command\n\n   rm -rf build\n\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n\n Esc to cancel`,
    { kind: 'permission', context: ['Bash command', 'rm -rf build'], answerable: true },
  ],
  ['a menu that more output follows', `Which one?\n❯ 1. Wait\n  2. Go\n${HINTS}\n⏺ Going on`, null],
  [
    'a menu above an input box',
    `Which one?\n❯ 1. Wait\n  2. Go\n${HINTS}\n${RULE}\n❯ \n${RULE}\n  ? for shortcuts`,
    null,
  ],
  [
    'a busy row within the dialog',
    `${RULE}\nWhich one?\n✻ Pondering… (3s · esc to interrupt)\n❯ 1. Wait\n  2. Go\n${HINTS}`,
    null,
  ],
  [
    'a question of many letters',
    `${RULE}\n${'why '.repeat(80)}?\n❯ 1. Wait\n  2. Go\n${HINTS}`,
    { question: `${'why '.repeat(75).slice(0, 299)}…` },
  ],
  [
    'boxes to tick, with the row that goes on',
    `${RULE}\n← ☒ Colour  ☐ Parts  ✔ Submit →\nWhich parts?\n❯ 1. [✔] Wheels\n  2. [ ] Doors\n  3. [ ] Type something\n     Next\n  4. Chat about this\n${HINTS}`,
    { options: ['*[x]Wheels', '[ ]Doors', '[ ]Type something+', 'Chat about this'], answerable: true },
  ],
  [
    'boxes to tick without such a row',
    `${RULE}\nWhich parts?\n❯ 1. [✔] Wheels\n  2. [ ] Doors\n${HINTS}`,
    { answerable: false },
  ],
  [
    'a preview beside the options',
    `${RULE}\n ☐ Layout\nWhich layout?\n❯ 1. Wide       ┌──────────┐\n  2. Narrow     │ a  b     │\n                │ c        │\n                └──────────┘\n\n                Notes: press n\n${HINTS}`,
    { options: ['*Wide', 'Narrow'], answerable: true },
  ],
  [
    'the review of several answers',
    `${RULE}\n← ☒ Colour  ☒ Parts  ✔ Submit →\nReview your answers\n ● Which colour?\n   → Red\n ● Which parts?\n   → Wheels\nReady to submit your answers?\n❯ 1. Submit answers\n  2. Cancel`,
    {
      kind: 'review',
      question: 'Ready to submit your answers?',
      context: ['Which colour? → Red', 'Which parts? → Wheels'],
      answerable: true,
    },
  ],
  [
    'a review whose question left the screen',
    'Review your answers\n ● Which colour?\n   → Red\n❯ 1. Submit answers\n  2. Cancel',
    { kind: 'review', question: 'Ready to submit your answers?', context: ['Which colour? → Red'] },
  ],
  [
    'a plan',
    `Ready to code?\nHere is Claude's plan:\n╌╌╌╌╌╌╌╌\n Mend the area\n Test it\n╌╌╌╌╌╌╌╌\nClaude has written up a plan and is\nready to execute. Would you like to proceed?\n❯ 1. Yes\n  2. Tell Claude what to change\nctrl+g to edit in vim`,
    {
      kind: 'plan',
      context: ['Mend the area', 'Test it'],
      options: ['*Yes', 'Tell Claude what to change+'],
      answerable: true,
    },
  ],
  [
    'a menu without numbers',
    `${RULE}\n Select a theme. Which one do you like?\n\n ❯ Dark\n   Light\n\n Enter to confirm · Esc to cancel`,
    { kind: 'menu', question: 'Which one do you like?', options: ['*Dark', 'Light'], answerable: true },
  ],
  [
    'ten rows without numbers',
    ` ❯ a0\n${Array.from({ length: 9 }, (_, n) => `   a${n + 1}`).join('\n')}\n\n Enter to confirm`,
    null,
  ],
  [
    'what an MCP server asks',
    `${RULE}\n MCP server “files” requests your input\n\n May it read the folder?\n\n ❯ Accept   Decline\n Esc to cancel`,
    {
      kind: 'permission',
      question: 'May it read the folder?',
      context: ['MCP server “files” requests your input'],
      options: ['*Accept', 'Decline', 'Cancel!'],
      answerable: true,
    },
  ],
  ['nothing asked', `⏺ Done\n${RULE}\n❯ \n${RULE}\n  ? for shortcuts`, null],
])('reads %s', (_, screen, card) => {
  const found = read(screen)
  if (card === null) expect(found).toBeNull()
  else expect(found).toMatchObject(card)
})

test('a long plan is read whole from the history, and not at all when its beginning is gone', () => {
  const steps = Array.from({ length: 90 }, (_, step) => `${step + 1}. Mend part ${step + 1}`)
  const plan = (lines: string[]) => [
    'Ready to code?',
    "Here is Claude's plan:",
    '╌╌╌╌╌╌╌╌',
    ...lines.map(line => ` ${line}`),
    '╌╌╌╌╌╌╌╌',
    'Claude has written up a plan and is',
    'ready to execute. Would you like to proceed?',
    '❯ 1. Yes',
  ]
  const history = [...plan(['An earlier one']), '⏺ Done', ...plan(steps)]
  expect(readWholePlan(history)).toEqual(steps)
  expect(readWholePlan(history.slice(-40))).toBeNull()
  expect(readWholePlan([...plan(['An earlier one']), ...plan(steps).slice(1)])).toBeNull()
})

test('a card is another one when its highlight moves, not when a box is ticked', () => {
  const signature = (first: string, second: string) => {
    const rows = `${RULE}\nWhich parts?\n${first} Wheels\n${second} Doors\n     Next\n${HINTS}`.split('\n')
    return readPrompt(rows, 'claude')!.signature
  }
  const start = signature('❯ 1. [ ]', '  2. [ ]')
  expect(start).toMatch(/^[0-9a-f]{64}$/)
  expect(signature('❯ 1. [✔]', '  2. [ ]')).toBe(start)
  expect(signature('  1. [ ]', '❯ 2. [ ]')).not.toBe(start)
})

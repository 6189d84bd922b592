/*
 * Checks how terminal screens become cards, and how a card is filled up from the agent's tool
 * calls. Two tables of drawn screens, one for Claude Code and one for Codex, go through readPrompt
 * and cardSummary and are compared with the fields that matter, or with null. The tests below them
 * take what a single screen can't show: a plan in the history, and answers or calls that
 * withWholeCall looks up among the parts of a turn. Where no call fits, or more than one does,
 * they want the card left as the screen gave it. The tests share the constants and `read`, but no
 * state.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import type { ToolPart } from '../../../shared/conversation/turns'
import { Cards } from './cards'
import { readPrompt, readWholePlan } from './read-prompt'
import { cardSummary } from './test-cards'
import { withWholeCall } from './whole-call'

/**
 * Long enough for SEPARATOR, which wants six signs or more. In these screens it mostly marks where
 * a dialog begins, so that what the agent said above it stays out of the card.
 */
const RULE = '─'.repeat(60)
/**
 * Encloses a command, a diff or an example within a dialog. It passes SEPARATOR and DIVIDER like
 * RULE does, so a reader can't take each rule for the top of the dialog.
 */
const THIN = '╌'.repeat(60)
/**
 * DIVIDER knows this sign, SEPARATOR doesn't. A change to either pattern shows up in the cases
 * that open with this edge.
 */
const PANEL = '▔'.repeat(60)
/**
 * Matches FOOTER in three ways. Other screens write their hints in small letters or break them
 * over two rows, so they are spelled out there.
 */
const HINTS = 'Enter to select · ↑/↓ to navigate · Esc to cancel'

/**
 * Screens are written as one string and split here, as readPrompt takes rows. The summary puts an
 * option into one string: * for highlighted, [x] or [ ] for a box, + for an answer in one's own
 * words, ! for the one on Escape, and the description in brackets.
 */
const read = (screen: string) => cardSummary(readPrompt(screen.split('\n'), 'claude'))

// Each case has a name, a screen and the fields to compare; null means that no card may come of
// it. Spaces in the screens count. In "❯ 1. Wait" the number is at column 2, so a "1." at column 5
// below it belongs to the description, while "2." at column 2 is the next option. In the list that
// scrolls, three options are shown and two are hidden, which makes 3 + 2 = 5 places: the first
// gets "…", the fifth takes the person's own words. Ten rows without numbers are one more than
// MOST_OPTIONS allows.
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
  [
    'a framed panel of a former version, which names no keys',
    'Learn more: https://example.com\n\n╭────────╮\n│ Select memory to edit:\n│\n│ ❯ 1. Mine\n│   2. Ours\n╰────────╯',
    { question: 'Select memory to edit:', options: ['*Mine', 'Ours'], context: [], answerable: true },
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
  [
    'what a new one asks first',
    `Welcome to Claude Code v2.1.358\n.....\n  *\n.......█ █   █ █......\n\n Hello.\n\n Choose the text style that you like\n It can change\n\n   ✔ Auto\n ❯   Dark\n\n ${THIN}\n  1  a()\n ${THIN}\n\n ↑/↓ to navigate · enter to continue`,
    {
      question: 'Choose the text style that you like',
      context: ['Hello.'],
      options: ['✔ Auto', '*Dark'],
      answerable: true,
    },
  ],
  [
    'the account, which is chosen in the terminal',
    'Welcome to Claude Code v2.1.358\n\n Select login method:\n\n ❯ 1. Mine\n   2. Ours\n\n esc to go back',
    { question: 'Select login method:', context: [], options: ['*Mine', 'Ours'], answerable: false },
  ],
  [
    'a form of an MCP server',
    `${RULE}\n MCP server “files” requests your input\n\n Where to?\n\n ❯ City*:  Type\n\n   Accept   Decline\n\n ↑/↓ to navigate · backspace to unset · esc to cancel`,
    { question: 'Where to?', options: ['Accept', 'Decline', 'Cancel!'], answerable: false },
  ],
  [
    'a long command, all of it',
    `● Shall I?\n${RULE}\n Bash command\n Builds it\n\n${THIN}\n │ for part in a b\n │ do\n │   build $part\n │ done\n${'│ true\n'.repeat(30)}${THIN}\n\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n\n tab to amend · esc to cancel`,
    {
      kind: 'permission',
      context: [
        'Bash command',
        'Builds it',
        '  for part in a b',
        '  do',
        '    build $part',
        '  done',
        ...Array(30).fill(' true'),
      ],
      answerable: true,
    },
  ],
  [
    'a command whose beginning is above the screen',
    ` │ build b\n │ build c\n${THIN}\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n ↑ 28 more lines\n tab to amend · esc to cancel`,
    { kind: 'permission', context: ['…', 'build b', 'build c'], answerable: true },
  ],
  [
    'a question without a question mark, below one that was said before',
    `● Shall I go on?\n${RULE}\n  Ask · Pages\n\n  Tick the pages.\n  ❯ 1. [ ] Start\n           The first page\n    2. [ ] Cart\n    3. [ ] Type something else\n       Submit\n\n  ↑/↓ to navigate · space to toggle · esc to cancel`,
    {
      kind: 'question',
      question: 'Tick the pages.',
      context: ['Pages'],
      options: ['*[ ]Start (The first page)', '[ ]Cart', '[ ]Type something else+'],
      answerable: true,
    },
  ],
  [
    'a list that scrolls in a low terminal',
    `${RULE}\n  Ask · Colour\n\n  Which one?\n  ↑ 2. Green\n       It means go\n    3. Red\n  ❯ 4. Grey\n  +2 more options\n  enter to select · esc to cancel`,
    {
      kind: 'question',
      question: 'Which one?',
      context: ['Colour'],
      options: ['…', 'Green (It means go)', 'Red', '*Grey', 'Type something else+'],
      answerable: true,
    },
  ],
  [
    'boxes to tick of which all but the own answer are shown',
    `${RULE}\n  Ask · Pages\n\n  Tick them.\n  ❯ 1. [ ] Start\n  ↓ 2. [ ] Cart\n           To pay\n       Submit\n  +1 more option\n  space to toggle · esc to cancel`,
    {
      kind: 'question',
      options: ['*[ ]Start', '[ ]Cart (To pay)', '[ ]Type something else+'],
      answerable: true,
    },
  ],
  [
    'boxes to tick of which some are hidden',
    `${RULE}\n  Ask · Pages\n\n  Tick them.\n  ❯ 1. [ ] Start\n  ↓ 2. [ ] Cart\n       Submit\n  +2 more options\n  space to toggle · esc to cancel`,
    { options: ['*[ ]Start', '[ ]Cart', '…', '[ ]Type something else+'], answerable: false },
  ],
  [
    'an own answer that is typed with vim’s keys',
    `${RULE}\n  Ask · Colour\n  Which one?\n    1. Blue\n  ❯ 2. Type something else\n  -- INSERT -- · ↑/↓ to navigate · enter to submit · ctrl+g to edit in Vim`,
    { question: 'Which one?', options: ['Blue', '*Type something else+'], answerable: true },
  ],
  [
    'the last page of several questions',
    `● Shall I go on?\n${RULE}\n  Ask  Colour ✔   Pages ✔   Submit\n\n  Colour:  Blue\n  Pages:   Start\n\n  ❯ 1. Submit answers\n    2. Cancel\n\n  enter to select · esc to cancel`,
    {
      kind: 'review',
      question: 'Ready to submit your answers?',
      context: ['Colour: Blue', 'Pages: Start'],
      answerable: true,
    },
  ],
  [
    'one page of a plan in a narrow terminal',
    `● A plan.\n${PANEL}\n   Ready to code?\n   Here is Claude's plan:\n\n  ${THIN}\n   Mend the area\n   Test it          ↓\n  ${RULE}\n   Would you like to proceed?\n\n   ❯ 1. Yes\n     2. Tell Claude what to change\n        shift+tab to approve with this\n        feedback\n\n   ctrl+g to edit in Vim · …/a.md · esc\n   to cancel`,
    {
      kind: 'plan',
      context: ['Mend the area', 'Test it', '…'],
      options: ['*Yes', 'Tell Claude what to change+ (shift+tab to approve with this feedback)'],
      answerable: true,
    },
  ],
  [
    'the folder to trust',
    `${RULE}\n Trust this folder?\n\n /code/shop\n\n Files here can run code.\n\n ❯ No, exit\n   Yes, I trust this folder\n\n enter to confirm · esc to cancel`,
    {
      kind: 'trust',
      question: 'Trust this folder?',
      context: ['/code/shop', 'Files here can run code.'],
      options: ['*No, exit', 'Yes, I trust this folder'],
    },
  ],
  [
    'a folder to trust that lies in a repository',
    `${RULE}\n Trust this repository and your home folder?\n\n /home/me\n\n ❯ No, exit\n   Yes, I trust both\n\n enter to confirm · esc to cancel`,
    { kind: 'trust', options: ['*No, exit', 'Yes, I trust both'] },
  ],
  [
    'what a command has opened',
    `❯ /config\n${PANEL}\n  Settings  Status   Config   Usage\n\n  Theme    dark\n\n  ↓ to navigate · esc to go back`,
    { kind: 'menu', question: 'Settings', context: [], options: [], answerable: false },
  ],
  [
    'a list that a command has opened, which asks nothing',
    `❯ /memory\n${PANEL}\n  Memory\n\n  ❯ 1. Mine\n    2. Ours\n\n  enter to select · esc to close`,
    { kind: 'menu', question: 'Memory', options: ['*Mine', 'Ours'] },
  ],
  [
    'a description that speaks of keys',
    `${RULE}\n  Ask · Keys\n\n  Which ones?\n  ❯ 1. Arrows\n       For people who want to navigate\n       by hand\n    2. None\n\n  enter to select · esc to cancel`,
    { options: ['*Arrows (For people who want to navigate by hand)', 'None'] },
  ],
  [
    'a command that holds a line',
    `${RULE}\n Bash command\n${THIN}\n │ cat > a.md <<END\n │ Parts\n │ --------\n │ END\n${THIN}\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n\n tab to amend · esc to cancel`,
    { context: ['Bash command', 'cat > a.md <<END', 'Parts', '--------', 'END'] },
  ],
  [
    'a request whose answer takes two rows',
    `${RULE}\n Bash command\n${THIN}\n npm test\n${THIN}\n Do you want to proceed?\n ❯ 1. Yes\n   2. Yes, and don’t ask again for\n      npm test in ~/shop\n   3. No\n\n tab to amend · esc to cancel`,
    { kind: 'permission', options: ['*Yes', 'Yes, and don’t ask again for npm test in ~/shop', 'No'] },
  ],
  [
    'a request of a sub-agent, with a key hint that a narrow terminal cuts',
    `${RULE}\n Bash command · from the small agent\n${THIN}\n touch new\n${THIN}\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n\n tab to amend · ctrl+x ctrl+k t… · esc to cancel`,
    { kind: 'permission', question: 'Do you want to proceed?', options: ['*Yes', 'No'], answerable: true },
  ],
  [
    'a request whose question a narrow terminal breaks before a name',
    `${RULE}\n Edit file\n Cart.tsx\n${THIN}\n 1 +line\n${THIN}\n Do you want to make this edit to\n Cart.tsx?\n ❯ 1. Yes\n   2. No\n\n tab to amend · esc to cancel`,
    { question: 'Do you want to make this edit to Cart.tsx?', context: ['Edit file', 'Cart.tsx', '1 +line'] },
  ],
  [
    'a request whose answers have no numbers',
    `${RULE}\n Fetch                       1 of 2\n${THIN}\n url: https://example.com\n${THIN}\n Nobody could check this\n Do you want to allow this?\n ❯ No\n   Yes\n\n tab to amend · esc to cancel`,
    {
      kind: 'permission',
      question: 'Do you want to allow this?',
      context: ['Fetch · 1 of 2', 'url: https://example.com', 'Nobody could check this'],
      options: ['*No', 'Yes'],
      answerable: true,
    },
  ],
  [
    'such a request that is taller than the screen',
    ` touch part-8\n${THIN}\n Do you want to proceed?\n ❯ No\n   Yes\n ↑ 8 more lines\n tab to amend · esc to cancel`,
    { context: ['…', 'touch part-8'], options: ['*No', 'Yes'], answerable: true },
  ],
  [
    'a question in plan mode, below the file of the plan',
    `${RULE}\n  Planning:\n  /home/me/.claude/pl\n  ans/a.md\n  Ask  Colour   Pages   Submit\n\n  │ Which one shall it be\n  ❯ 1. Blue\n    2. Type something else\n\n  enter to select · esc to cancel`,
    {
      kind: 'question',
      question: 'Which one shall it be',
      context: [],
      options: ['*Blue', 'Type something else+'],
      answerable: true,
    },
  ],
  ['nothing asked', `⏺ Done\n${RULE}\n❯ \n${RULE}\n  ? for shortcuts`, null],
])('reads %s', (_, screen, card) => {
  const found = read(screen)
  // toMatchObject compares just the fields that a case names, so a screen can test one thing
  // without repeating the whole card. That leaves "no card" to an assertion of its own.
  if (card === null) expect(found).toBeNull()
  else expect(found).toMatchObject(card)
})

/**
 * Without the word "to", these hints match neither FOOTER nor MENU_MARKERS. The cases that use
 * them fail if Codex menus are looked for by those patterns alone.
 */
const MENU_KEYS = 'enter select · esc back'

// Codex puts descriptions in a second column, so two or more spaces part them from the label. A
// key in brackets is cut off the label, and "(esc)" also marks the option for Escape. In the
// broken path, "src/ a.js" is joined because the command that is asked about holds "src/a.js" but
// not "src/ a.js". The space between "src/" and "src/" stays, as "src/src/" isn't in the command.
test.each([
  [
    'whether a plan is to be implemented',
    `• Proposed Plan\n\n  1. Look\n  2. Mend\n\n  Worked for 9s\n\n  Implement this plan?\n\n› 1. Yes, implement this plan          Start coding\n  2. No, stay in Plan mode             Go on\n\n  ${MENU_KEYS}`,
    {
      kind: 'permission',
      question: 'Implement this plan?',
      context: [],
      options: ['*Yes, implement this plan (Start coding)', 'No, stay in Plan mode (Go on)'],
      answerable: true,
    },
  ],
  [
    'a command that an answer repeats, broken within a path',
    '  Would you like to run the following command?\n\n  $ cat src/ src/a.js\n\n› 1. Yes, proceed (y)\n  2. Yes, also for `cat src/ src/\n     a.js` (p)\n  3. No (esc)\n\n  Press enter to confirm or esc to cancel',
    { options: ['*Yes, proceed', 'Yes, also for `cat src/ src/a.js`', 'No!'] },
  ],
  [
    'whether a tool may run',
    '• Done\n\n  Field 1/1\n  Allow the files server to run the\n  tool "read"?\n\n  path: a.txt\n\n  › 1. Allow   Run it\n    2. Cancel  Leave it\n  enter to submit | esc to cancel',
    {
      kind: 'permission',
      question: 'Allow the files server to run the tool "read"?',
      context: ['path: a.txt'],
      options: ['*Allow (Run it)', 'Cancel (Leave it)'],
      answerable: true,
    },
  ],
  [
    'a question of its own in several rows, without a question mark',
    '• Shall I?\n\n  Question 2/2 (1 unanswered)\n  Tick the pages that get it, and leave out those\n  that are new.\n\n  › 1. Start  The first page\n    2. None of the above\n\n  tab to add notes | enter to submit all | esc to interrupt',
    {
      kind: 'question',
      question: 'Tick the pages that get it, and leave out those that are new.',
      context: ['Question 2 of 2'],
      answerable: true,
    },
  ],
  [
    'where to go on, to be answered in the terminal',
    `• Done\n\n  Where should the new conversation run?\n\n› 1. Here\n  2. There\n\n  ${MENU_KEYS}`,
    { kind: 'menu', question: 'Where should the new conversation run?', answerable: false },
  ],
  [
    'a menu whose keys do something else',
    '• Done\n\n\n  Select a level\n\n› 1. Low   Quick\n  2. High  Thorough\n\n  enter default · s session · esc back',
    {
      kind: 'menu',
      question: 'Select a level',
      options: ['*Low (Quick)', 'High (Thorough)'],
      answerable: false,
    },
  ],
  [
    'what a command has opened, which asks nothing',
    '› Do it\n\n• Done\n\n\n  >_ Session status          v1.2\n\n  Model:  gpt-5\n\n  ←/→ tabs · c copy all · esc close',
    { kind: 'menu', question: 'Session status', options: [], answerable: false },
  ],
  [
    'what leaves the input box in its place',
    '>_ Codex\n\n• Done\n\n› Say something\n\n  gpt-5 · ~/shop\n  Looking back · ↑↓ scroll · ↵ take · esc back',
    { kind: 'menu', question: 'Looking back', options: [], answerable: false },
  ],
  [
    'what a new model brings, by its own heading',
    '  Meet the new one\n\n  It is quicker,\n  and kinder.\n\n› 1. Try new model\n  2. Use existing model\n\n  enter/esc confirm · ^c quit',
    { question: 'Meet the new one', context: ['It is quicker,', 'and kinder.'], answerable: false },
  ],
  [
    'a menu that the agent lists',
    `• You see:\n\n› 1. Here\n  2. There\n\n  ${MENU_KEYS}\n\n› \n\n  gpt-5`,
    null,
  ],
])('reads of Codex %s', (_, screen, card) => {
  // The agent is given by name and not found from the screen. The rows are split as in `read`, but
  // that one is bound to Claude Code.
  const found = cardSummary(readPrompt(screen.split('\n'), 'codex'))
  if (card === null) expect(found).toBeNull()
  else expect(found).toMatchObject(card)
})

test('a long plan is read whole from the history, and not at all when its beginning is gone', () => {
  // The steps look like numbered options, and 90 of them are far more than a menu holds. The
  // reader has to take them for the text of the plan.
  const steps = Array.from({ length: 90 }, (_, step) => `${step + 1}. Mend part ${step + 1}`)
  // Draws the dialog around a plan: three rows above it and four below, so n lines make n + 7
  // rows. Each line is set in by one space, which the expected result doesn't have. The question
  // is broken over two rows.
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
  // An earlier plan stands above the long one. The result has to hold the 90 steps of the last
  // plan and nothing of the first.
  const history = [...plan(['An earlier one']), '⏺ Done', ...plan(steps)]
  expect(readWholePlan(history)).toEqual(steps)
  // The last 40 rows are 36 steps and the four rows below them. They begin with step 55, so there
  // is no heading, and a part of a plan must not pass for all of it.
  expect(readWholePlan(history.slice(-40))).toBeNull()
  // Here the long plan lacks its "Ready to code?" while the earlier one still has its own. That
  // older heading must not be taken for the beginning of the later plan.
  expect(readWholePlan([...plan(['An earlier one']), ...plan(steps).slice(1)])).toBeNull()
})

test('what a low terminal hides of the answers to a question is known from its call', () => {
  // Just the first option has a description. It is hidden on the screen below, so both its label
  // and its description can come from nowhere but the call.
  const options = [{ label: 'Blue', description: 'As ever' }, { label: 'Green' }, { label: 'Red' }]
  const input = (question: string) => JSON.stringify({ questions: [{ question, options }] })
  const asked = (...questions: string[]) => {
    // Options 2 and 3 are shown and two more are hidden, so there are 2 + 2 = 4 places. The
    // question is broken over two rows and has to be joined before it can equal the one in the
    // call.
    const screen = `${RULE}\n  Ask · Colour\n  Which\n  one?\n  ↑ 2. Green\n  ❯ 3. Red\n  +2 more options\n  esc to cancel`
    // Each question becomes a call of its own within the same turn, so the right call has to be
    // found by its question.
    const parts = questions.map((question): ToolPart => {
      return { kind: 'tool', name: 'Ask', summary: '', input: input(question), output: '', state: 'pending' }
    })
    const prompt = readPrompt(screen.split('\n'), 'claude')!
    return cardSummary(withWholeCall(prompt, [{ role: 'assistant', ts: null, parts }]))!.options
  }
  // Place 1 is filled from the call. Place 4 lies beyond the call's three options and stays the
  // answer in one's own words. The highlight on "Red" comes from the screen, as the call knows
  // nothing of it.
  expect(asked('Why?', 'Which one?')).toEqual(['Blue (As ever)', 'Green', '*Red', 'Type something else+'])
  // A call with another question must not lend its answers, even if it is the only one there. The
  // first place then keeps the sign for what is hidden.
  expect(asked('Why?')[0]).toBe('…')
})

test('a question about a call that is too long for the screen shows all of it', () => {
  const steps = Array.from({ length: 50 }, (_, step) => `build part-${step}`)
  // Builds a pending call as the conversation holds it, with its input as JSON text and not as an
  // object.
  const call = (name: string, input: object): ToolPart => ({
    kind: 'tool',
    name,
    summary: '',
    input: JSON.stringify(input),
    output: '',
    state: 'pending',
  })
  // The given rows stand right above the question with no rule over them, as on a screen that is
  // too low for the whole dialog. The result is the context after withWholeCall has looked through
  // the given calls.
  const asked = (rows: string[], ...parts: ToolPart[]) => {
    const question = ['', ' Do you want to proceed?', ' ❯ 1. Yes', '   2. No', ' esc to cancel']
    const prompt = readPrompt([...rows, ...question], 'claude')!
    return withWholeCall(prompt, [{ role: 'assistant', ts: null, parts }]).context
  }
  const run = call('Bash', { command: steps.join('\n'), description: 'Builds it' })
  // The last 20 of 50 lines, part-30 to part-49, each behind the bar that the dialog draws. The
  // bar has to go before the lines can be found in the call.
  const shown = steps.slice(-20).map(step => ` │ ${step}`)
  // The 20 rows are enough to find the Bash call beside an unrelated Read. Its name, its
  // description and all 50 lines then replace the cut context.
  expect(asked(shown, call('Read', { path: 'a' }), run)).toEqual(['Bash', 'Builds it', ...steps])
  // A subagent asks, whose records are elsewhere.
  expect(asked([' │ remove it'], run)).toEqual(['…', 'remove it'])
  // Two equal calls both fit the rows, so neither is chosen and the context keeps its "…" for the
  // part above the screen.
  expect(asked(shown, run, run)[0]).toBe('…')

  // Puts together a card on which the question alone tells what is asked, with nothing in its
  // context. The Claude screen only provides the remaining fields; question, context and agent are
  // set over them, so the order of the spreads matters.
  const permits = (about: string, ...parts: ToolPart[]) => {
    const question = `Permission required: ${about}`
    const prompt = {
      ...readPrompt(['Go on?', '❯ 1. Yes', 'Esc to cancel'], 'claude')!,
      context: [],
      question,
    }
    return withWholeCall({ ...prompt, agent: 'opencode' }, [{ role: 'assistant', ts: null, parts }]).context
  }
  const write = call('write', { filePath: '/code/a.txt', content: 'one\ntwo' })
  // The question holds the first seven of the 50 lines, joined by spaces where the command has
  // line breaks. The match therefore has to allow for other white space and for a command that
  // goes on after the question ends.
  expect(permits(`$ ${steps.slice(0, 7).join(' ')}`, write, run)).toEqual(['Bash', 'Builds it', ...steps])
  // The question names "a.txt" and the call "/code/a.txt", so the end of the path has to do. Just
  // the last two rows are compared, which are the content to be written.
  expect(permits('→ Edit a.txt', write, run).slice(-2)).toEqual(['one', 'two'])
  // The question already holds the whole command, so there is nothing to add.
  expect(permits('$ ls', call('bash', { command: 'ls' }))).toEqual([])
  // A longer command that begins the same way must not be shown for a question about "ls".
  expect(permits('$ ls', call('bash', { command: 'ls' }), call('bash', { command: 'ls -a' }))).toEqual([])
  // The text fits, but it is the prompt of a task and no command, so the call isn't used.
  expect(permits('$ ls', call('task', { prompt: 'ls' }))).toEqual([])

  // The one row of context says that the plan is cut off, so none of its text is there to compare.
  // The plan has to be found by the kind of the card.
  const plan = { kind: 'plan' as const, context: ['… The plan begins further up.'] }
  const parts = [call('Read', { path: 'a' }), call('ExitPlanMode', { plan: '# Mend\n\n1. Test' })]
  const asking = readPrompt(['Go on?', '❯ 1. Yes', '  2. No', 'Esc to cancel'], 'claude')!
  const whole = withWholeCall({ ...asking, ...plan }, [{ role: 'assistant', ts: null, parts }])
  // The text of the plan is split at its line breaks, and the empty row between heading and step
  // is kept.
  expect(whole.context).toEqual(['# Mend', '', '1. Test'])

  // The screen shows the end of a list and then a value in quotation marks. Neither row names the
  // tool, so the call has to be found by its arguments.
  const tool = call('mcp__lists__add', { items: ['one', 'two'], project: 'x' })
  // A list is written out over several rows under its name, with two spaces before each entry. A
  // plain string stands beside its name without the quotation marks it has on the screen, so the
  // comparison can't rest on equal rows.
  expect(asked(['   │   "two"', '   │ ]', ' project: "x"'], tool)).toEqual([
    'mcp__lists__add',
    'items:',
    '[',
    '  "one",',
    '  "two"',
    ']',
    'project: x',
  ])
})

test('a card stays the same when its highlight moves or a box is ticked', () => {
  // The arguments are the beginnings of two rows: highlight, number and box. Question and labels
  // stay fixed, so a different signature could only come from the highlight or a tick.
  const signature = (first: string, second: string) => {
    const rows = `${RULE}\nWhich parts?\n${first} Wheels\n${second} Doors\n     Next\n${HINTS}`.split('\n')
    return readPrompt(rows, 'claude')!.signature
  }
  const start = signature('❯ 1. [ ]', '  2. [ ]')
  // The form is checked first: 64 hexadecimal digits. Two empty or undefined signatures would be
  // equal as well and prove nothing in the comparisons below.
  expect(start).toMatch(/^[0-9a-f]{64}$/)
  // The first box is ticked and the highlight stays. The next line moves the highlight and leaves
  // both boxes empty, so that each change is tested alone.
  expect(signature('❯ 1. [✔]', '  2. [ ]')).toBe(start)
  expect(signature('  1. [ ]', '❯ 2. [ ]')).toBe(start)
})

test('a card says where a command holds signs that nobody sees', () => {
  // U+202E turns the direction of the text after it, so "txt.yal" would be displayed as "lay.txt".
  // The escape in the source keeps the sign visible here.
  const askingRows = () => [
    ' rm \u202etxt.yal',
    ' Do you want to proceed?',
    ' ❯ 1. Yes',
    '   2. No',
    ' esc to cancel',
  ]
  // Cards gets just the two members that this test gives it, which `as never` lets past the type
  // check. If Cards comes to use more of its dependencies here, the test fails when it runs and
  // not when it is compiled.
  const deps = { mirror: { askingRows }, terminals: { events: new EventEmitter() } }
  const card = new Cards(deps as never).read('a', 'claude')
  // The sign is replaced by its code point in brackets, at the place where it stood. The "…" is
  // there because no rule marks the top of the dialog.
  expect(card?.context).toEqual(['…', 'rm ⟨U+202E⟩txt.yal'])
})

test('what Codex wants to edit is known from its patch', () => {
  // The input of this tool is the text of the patch itself, not JSON like that of the other calls.
  // Several files would give one patch with a section for each.
  const patch = (...files: string[]): ToolPart => {
    const input = `*** Begin Patch\n${files.map(file => `*** Add File: ${file}\n+a`).join('\n')}`
    return { kind: 'tool', name: 'apply_patch', summary: '', input, output: '', state: 'pending' }
  }
  // The screen names the file by its whole path, the patches by one relative to the folder. They
  // have to be compared by their ends, with a leading "./" left out.
  const destination = 'Destination: /home/me/shop/src/a.ts'
  const screen = `Would you like to make the following edits?\n\n${destination}\n\n› 1. Yes, proceed (y)\n  2. No (esc)\n\nPress enter to confirm or esc to cancel`
  const asked = (...parts: ToolPart[]) =>
    withWholeCall(readPrompt(screen.split('\n'), 'codex')!, [{ role: 'assistant', ts: null, parts }]).context
  const shown = [destination, '', '*** Begin Patch', '*** Add File: ./src/a.ts', '+a']
  // The fitting patch is the second one, so taking the first call would fail. Its rows follow the
  // destination after an empty row, with "./src/a.ts" as the patch wrote it.
  expect(asked(patch('b.ts'), patch('./src/a.ts'))).toEqual(shown)
  expect(asked(patch('b.ts'))).toEqual([destination])
  // Both patches fit the destination. As it can't be told which one is asked about, neither is
  // shown and the card keeps what the screen said.
  expect(asked(patch('src/a.ts'), patch('src/a.ts'))).toEqual([destination])
})

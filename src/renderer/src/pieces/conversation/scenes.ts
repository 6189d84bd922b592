/*
 * Builds example conversations by name, as partial snapshots that the pages hand to an example
 * transport. Each scene is a function, so its turns and their times are made when the scene is
 * opened and not when the module loads. That also lets SCENES name constants declared further
 * down, while NOTES is passed directly and so has to stay a hoisted function. Turns come from
 * small helpers; prompts grow from one permission prompt by spreading it. manyTurns also serves
 * callers that need a long conversation of a chosen length.
 */
import type { AgentPrompt } from '../../../../shared/conversation/agent-prompt'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { agentAnswers, ago, edit, PLAN, tool, userSays } from './example-turns'

/** What a chat can look like, by the name that the page's address ends in. */
export const SCENES: Record<string, () => Partial<ConversationSnapshot>> = {
  // totalTurns is far above the four turns that WORK returns, so this snapshot stands for the end
  // of a longer conversation. The spread copies META, which keeps the background shell out of the
  // other scenes.
  work: () => ({
    working: true,
    turns: WORK(),
    totalTurns: 214,
    meta: { ...META, background: { shells: 1, agents: 0 } },
  }),
  // The prompt belongs to the pending command that ends ASKING. Snapshot and prompt are separate
  // fields, so change both when the command changes.
  permission: () => ({ turns: ASKING(), prompt: PERMISSION }),
  question: () => ({
    turns: [agentAnswers('37 refunds were paid twice. Their keys follow from the order.')],
    prompt: QUESTION,
  }),
  // mode has to follow the spread, or the mode in META would win over 'plan'.
  plan: () => ({
    turns: [userSays('Make refunds safe.')],
    prompt: PLAN_CARD,
    meta: { ...META, mode: 'plan' },
  }),
  // Two messages wait in line and one could not be sent. Their ids run on from 1 to 3 across both
  // lists, so no two messages share one.
  queue: () => ({
    working: true,
    turns: [userSays('Give old refunds a key.', ago(2))],
    queued: [
      { id: '1', text: 'Name the key in the gateway’s docs, too.' },
      { id: '2', text: 'Then run the migration on staging.' },
    ],
    unsent: [
      {
        id: '3',
        text: 'How many old refunds have no key?',
        reason: 'failed',
        message: 'The agent was asking a question when this was to be sent.',
      },
    ],
  }),
  // done is set to undefined after the spread, which overrides whatever agentAnswers put there.
  // The answer has no text but two tool calls, and the interruption follows as a user turn of its
  // own.
  stopped: () => ({
    turns: [
      userSays('Rename once() to exactlyOnce() everywhere.'),
      { ...agentAnswers('', [edit('a.ts', 'a', 'b'), tool('Bash', 'npm test')]), done: undefined },
      userSays('[Request interrupted by user]', ago(1)),
    ],
  }),
  notes: NOTES,
  // Unlike the next scene, this one leaves agent out altogether, so whatever fills in a partial
  // snapshot decides about it.
  empty: () => ({ unavailable: 'not-found' }),
  // Here agent is given as null, which is not the same as leaving the key out.
  missing: () => ({ unavailable: 'not-found', agent: null }),
  // 450 turns make 225 messages and 225 answers, with 20 tool calls in each answer.
  long: () => ({ turns: manyTurns(450) }),
}

/**
 * Shared by the scenes that show meta. They spread it and add to the copy; changing the object
 * itself would leak from one scene into another. The context is 84,120 of 200,000 used, about 42
 * percent.
 */
const META = {
  model: 'claude-opus-4-5',
  effort: 'high',
  mode: 'accept edits',
  context: { used: 84_120, window: 200_000 },
}

/**
 * Markdown with headings, a list, a table and code, so one answer covers many kinds of block.
 * Backticks are escaped because the text is itself a template literal. Its numbers agree: pauses
 * of 2 ** n * 20 minutes for n from 0 to 5 run from 20 minutes to 10h 40m and add up to 1,260
 * minutes, which is the 21 hours in the list. manyTurns repeats this text in each answer, so its
 * length counts there too.
 */
const LATE = `It waits in the queue for **up to a day**. After that the order keeps its old state, and nobody is told.

### How long it waits

- \`src/payments/queue.ts:48\` tries six times and doubles the pause each time.
- The last try comes after 21 hours. Then the webhook goes to \`failed\` and stays there.
- Nothing reads \`failed\`. It has held 14 webhooks since March.

### What the customer sees

| Webhook comes after | Order | Customer sees | Orders in May |
|---|---|---|---:|
| 30 seconds | Paid | The receipt | 18,204 |
| 15 minutes | Waiting | “We are checking your payment” | 312 |
| A day | Waiting | The same, and no mail | 41 |

### Where to change it

\`\`\`ts
export const retry = {
  tries: 6,
  pause: (n: number) => 2 ** n * 20 * MINUTE, // 20m, 40m … 10h 40m
  then: 'failed', // nobody is told
}
\`\`\`

I would mail the shop after the third try and keep the rest as it is.`

/**
 * Each call gets a path of its own: reads(2) gives src/payments/0.ts and src/payments/1.ts.
 */
const reads = (count: number) =>
  Array.from({ length: count }, (_, index) => tool('Read', `src/payments/${index}.ts`))

/**
 * The oldest turn is 12 minutes old, so all four also fall within the twenty minutes that the
 * thread option reaches back.
 */
function WORK(): ConversationTurn[] {
  // The path goes at the end of the message's text, after an @, while the picture is a part of its
  // own.
  const log = '@/tmp/orvane-chat/2026-03-04/1-0a0b0c0d.log'
  // Times fall from 12 minutes ago to now, in the order of the turns. The last turn began about
  // two minutes ago (2.08 minutes are some 125 seconds) and ends with a pending call, which fits
  // the scene's working flag. The failed test run carries three lines of output but an output_size
  // of 48,210 and an output_ref, so it stands for output of which only a piece is in the turn.
  return [
    userSays('What happens when a webhook comes late?', ago(12)),
    agentAnswers(LATE, [...reads(6), tool('Bash', 'grep -r failed src'), tool('Bash', 'git log')], ago(11)),
    userSays(
      `First the refunds: they are paid twice when the gateway sends a webhook again. The picture shows it, the log is attached. Begin with a test that fails today. ${log}`,
      ago(3.5),
      { kind: 'image', media_type: 'image/png', ref: 'picture' },
    ),
    {
      role: 'assistant',
      ts: ago(2.08),
      end_ts: ago(0),
      parts: [
        ...reads(4),
        tool('Bash', 'npm test'),
        {
          kind: 'text',
          text: 'The handler doesn’t remember what it refunded. I’ll give each refund the key of its order, so that a second webhook gets the first one’s answer.',
        },
        PLAN,
        edit('src/payments/refund.test.ts', '', "test('a second webhook doesn’t pay', …)"),
        tool('Bash', 'npm test -- payments', {
          error: true,
          state: 'error',
          output: '✗ a second webhook doesn’t pay\n  expected 1 call, got 2\n  at src/refund.test.ts:31',
          output_size: 48_210,
          output_ref: 'all',
        }),
        edit(
          'src/payments/refund.ts',
          "  const key = 'refund:' + order.id\n  return gateway.refund(order)",
          "  const key = 'refund:' + order.id\n  // The same key twice is one refund.\n  return once(key, () => gateway.refund(order))",
        ),
        tool('Bash', 'npm test -- payments --reporter=dot', { state: 'pending' }),
      ],
    },
  ]
}

/**
 * A function rather than a constant, so that ago counts from the moment the scene is opened. The
 * last call stays pending because the prompt shown with it has no answer yet.
 */
const ASKING = (): ConversationTurn[] => [
  userSays('The cart shows 0.30000000000000004 for three small things. Find every place that adds prices.'),
  {
    role: 'assistant',
    ts: ago(1),
    parts: [
      { kind: 'text', text: 'Three places added prices as fractions. They count in cents now.' },
      edit('src/cart/total.ts', 'a', 'b'),
      tool('Bash', 'npm run migrate -- cart-cents', { state: 'pending' }),
    ],
  },
]

/**
 * index counts from 0 and number from 1, so option(0, 'Yes') is number 1 and selected. more is
 * spread last and can override any of these: the first option of QUESTION turns its selection off
 * that way.
 */
const option = (index: number, label: string, more: Partial<AgentPrompt['options'][number]> = {}) => ({
  index,
  number: index + 1,
  label,
  selected: index === 0,
  ...more,
})

/**
 * Also the base of QUESTION and PLAN_CARD, which inherit agent and answerable from here. A field
 * added here shows up in both unless they override it.
 */
const PERMISSION: AgentPrompt = {
  agent: 'claude',
  kind: 'permission',
  question: 'Run this command?',
  context: ['npm run migrate -- cart-cents --env staging', 'Turn the prices of old carts into cents'],
  options: [
    option(0, 'Yes'),
    option(1, 'Yes, and don’t ask again for npm run migrate'),
    option(2, 'No, and tell Claude what to do differently', { custom: true }),
  ],
  multi: false,
  answerable: true,
  signature: 'permission',
}

/**
 * Replaces options as a whole, since a spread doesn't merge lists, and empties the inherited
 * context. Two options are checked while none is selected, which keeps the two kinds of mark
 * apart. The steps show one answered question, two open ones and the submit step.
 */
const QUESTION: AgentPrompt = {
  ...PERMISSION,
  kind: 'question',
  question: 'Which old refunds get a key?',
  context: [],
  options: [
    option(0, 'Those of this year', {
      checked: true,
      description: '8,412 refunds. Takes about four minutes.',
      selected: false,
    }),
    option(1, 'Those that were paid twice', {
      checked: true,
      description: '37 refunds, whatever their age.',
    }),
    option(2, 'All of them', {
      checked: false,
      description: '61,930 refunds. The table is locked for half an hour.',
    }),
    option(3, 'Type something', { custom: true }),
  ],
  multi: true,
  submitRow: { label: 'Submit', selected: false, after: 3 },
  steps: [
    { label: 'Where', answered: true },
    { label: 'Refunds', answered: false },
    { label: 'Mails', answered: false },
    { label: 'Submit', answered: false, submit: true },
  ],
  signature: 'question',
}

/**
 * Splitting at line breaks gives nine context lines, one of them blank. The text stands at the
 * left edge of the source because any indentation would become part of the lines; the blanks
 * before the sub-points are meant to be there.
 */
const PLAN_CARD: AgentPrompt = {
  ...PERMISSION,
  kind: 'plan',
  question: 'Would you like to proceed with this plan?',
  context: `Safe refunds

1. A test sends the same webhook three
   times and counts the payments.
2. refund() takes the key of its order.
3. A migration gives old refunds a key:
   - on staging first
   - in steps of 500, so nothing is locked
4. The gateway’s docs name the key.`.split('\n'),
  options: [
    option(0, 'Yes, and accept all edits'),
    option(1, 'Yes, and ask before each edit'),
    option(2, 'No, keep planning', { custom: true }),
  ],
  signature: 'plan',
}

/**
 * Fields that both tasks in NOTES share. They spread it first and then add id, title, status and
 * result.
 */
const report = { agent: null, model: null, duration_ms: 1, turns: 1, tool_calls: 1, tokens: 1 }

/** What programs say between the messages. */
function NOTES(): Partial<ConversationSnapshot> {
  // The const assertion keeps evidence and status as literal types; as plain strings they would
  // not fit a narrower type in the skill part.
  const skill = { name: 'safe-migration', evidence: 'invocation', status: 'loaded' } as const
  // Wraps parts as a user turn, since what programs report is stored under that role here. All of
  // these turns share the time of three minutes ago.
  const turn = (...parts: ConversationTurn['parts']): ConversationTurn => ({
    role: 'user',
    ts: ago(3),
    parts,
  })
  // One turn for each kind of note, among ordinary messages. The failed task has an empty result,
  // the recap and the sender are added to finished turns by spreading, and the message with the
  // skill runs to ten lines.
  return {
    turns: [
      turn({ kind: 'compact', text: 'The refunds got a **key**.' }),
      turn({
        kind: 'task_result',
        tasks: [
          {
            ...report,
            id: '1',
            title: 'Read the gateway’s docs',
            status: 'completed',
            result: 'Keys live 30 days.',
          },
          { ...report, id: '2', title: 'Count refunds without a key', status: 'failed', result: '' },
        ],
      }),
      {
        ...agentAnswers(
          'The gateway keeps a key for 30 days. A refund that comes later than that needs a new one.',
        ),
        recap: 'Refunds are safe to repeat for 30 days. Next: old refunds on staging.',
      },
      {
        ...userSays('Tell me when refunds are safe to repeat. The release waits for it.'),
        via: { kind: 'api', from: 'Release 4.2' },
      },
      agentAnswers('About ten minutes. The tests run now.'),
      userSays(
        'Rules for the migration:\n– on staging first\n– 500 refunds at a time\n– stop when one fails\n– a\n– b\n– c\n– d\n– e\n– f',
        ago(2),
        { kind: 'skill', skill },
      ),
      turn({ kind: 'shell', command: 'git status', stdout: 'nothing to commit', stderr: 'warning: none' }),
      turn({ kind: 'notice', source: 'local-command', text: 'Total cost: $0.42' }),
      turn({
        kind: 'notice',
        source: 'error',
        text: 'The service is overloaded. Try again in a few minutes.',
      }),
    ],
  }
}

/** A long conversation with much work in it. */
export function manyTurns(count: number): ConversationTurn[] {
  // Even indexes are messages and odd ones answers, so an odd count ends with a message and 0
  // gives an empty list.
  return Array.from({ length: count }, (_, index) => {
    // Turns lie two minutes apart and end two minutes ago: with a count of 450, index 0 is 900
    // minutes old and index 449 is 2.
    const ts = ago(2 * (count - index))
    if (index % 2 === 0) return userSays(`Message ${index}: mend the area of shape ${index}.`, ts)
    // Three lines repeated 20 times, so each tool call carries 60 lines of output.
    const output = 'export function area(shape) {\n\treturn shape.width * shape.height\n}\n'.repeat(20)
    const work = Array.from({ length: 20 }, (_, call) => tool('Bash', `cat area-${call}.ts`, { output }))
    // The index in front makes each answer's text different, although the rest is the same.
    return agentAnswers(`${index}: ${LATE}`, work, ts)
  })
}

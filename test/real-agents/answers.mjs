// What the played models answer. The first of these words in the person's message chooses; "word: rest" hands the rest
// of its line over. An answer is a list of steps: the first one is said at once, each next one when the tools of the
// step before have answered. To add an answer, write it here; what only one program can do stands in its own file.

/** `how`: `seconds` to type for, `after` so many seconds, or `breaks` for a connection that ends behind the text. */
export const say = (text, how) => ({ text, ...how })
const think = thinking => ({ thinking })
/** The programs' files say what each calls these tools. */
export const use = (tool, input) => ({ tool, input })
const fail = (error, type, message) => [[{ error, type, message }]]
const count = (from, to, text) => Array.from({ length: to - from + 1 }, (_, n) => text.replace('#', from + n))

const MARKDOWN = `# A heading

Some **bold**, *slanted* and \`code\` text, a [link](https://example.com) and the place src/sum.ts:1.

1. first
2. second
   - inner

| name | count |
| --- | ---: |
| apples | 3 |
| pears | 12 |

\`\`\`ts
export const sum = (a: number, b: number) => a + b
\`\`\`

> A quote.

Done: "ümlaut", 漢字, 🎉.`

const STEPS = ['1. Look at the **files**', '2. Run `npm test`']
export const planOf = steps =>
  ['# Tidy the folder\n', ...STEPS, ...count(3, steps || 3, '#. Remove what is double')].join('\n')

const option = (label, description) => ({ label, description })
const COLOUR = {
  header: 'Colour',
  question: 'Which colour shall the button have?',
  options: [
    option('Blue', 'As the rest of the page'),
    option('Green', 'It means go'),
    option('Red', 'Nobody misses it'),
  ],
}
const PAGES = {
  header: 'Pages',
  question: 'Tick the pages that get it.',
  many: true,
  options: [
    option('Start', 'The first page'),
    option('Cart', 'Where people pay'),
    option('Help', 'Where they ask'),
  ],
}

/** "name {…}" */
export function toolCall(text) {
  const [, name, values] = /^(\S*)\s*(.*)/.exec(text)
  return { name, values: JSON.parse(values || '{}') }
}

export const ANSWERS = {
  markdown: () => [[say(MARKDOWN)]],
  long: rest => [
    [say(count(1, 60, 'Line # of a long answer.').join('\n\n'), { seconds: Number(rest) || 20 })],
  ],
  silent: rest => [[say('That took a while.', { after: Number(rest) || 15 })]],
  think: () => [
    [think('**Weighing it**\n\nI look at one side, then at the other.'), say('Decided: the other one.')],
  ],

  read: rest => [[use('read', { file: rest || 'README.md' })], [say('I have read it.')]],
  write: rest => {
    const [file, lines] = (rest || 'new.txt').split(' ')
    return [
      [say('I write the file.'), use('write', { file, lines: count(1, lines || 3, 'line #') })],
      [say('The file is written.')],
    ]
  },
  edit: rest => {
    const file = rest || 'new.txt'
    return [
      [use('read', { file })],
      [use('edit', { file, from: 'line 2', to: 'another line\nand one more' })],
      [say('The file is changed.')],
    ]
  },
  run: rest => [
    [say('I run it.'), use('run', { command: rest || 'touch made-by-run' })],
    [say('It has run.')],
  ],
  script: rest => [
    [use('run', { command: count(1, rest || 30, 'touch part-#').join('\n') })],
    [say('It has run.')],
  ],
  permission: rest => [
    [use('run', { command: rest || 'touch made-with-permission', why: 'May I make this file?' })],
    [say('That is settled.')],
  ],
  several: () => [
    [
      say('Three at once.'),
      ...['echo one', 'ls /nowhere', 'touch three'].map(command => use('run', { command })),
    ],
    [say('All three have run.')],
  ],
  background: rest => [
    [use('background', { command: rest || 'sleep 25; echo slept' })],
    [say('It goes on in the background.')],
  ],
  agents: () => [
    [
      say('Two sub-agents look around.'),
      use('agent', { name: 'first', task: 'silent: 8' }),
      use('agent', { name: 'second', task: 'silent: 12' }),
    ],
    [say('They are on it.')],
  ],
  call: rest => [[use('call', toolCall(rest))], [say('It has answered.')]],

  choice: rest => {
    const more = count(4, rest || 3, 'Grey #').map(label => option(label, 'Calm'))
    return [
      [
        say('One question.'),
        use('ask', { questions: [{ ...COLOUR, options: [...COLOUR.options, ...more] }] }),
      ],
      [say('Thank you for the answer.')],
    ]
  },
  choices: () => [
    [say('Shall I go on?'), use('ask', { questions: [PAGES] })],
    [say('Thank you for the answers.')],
  ],
  questions: () => [
    [say('Two questions.'), use('ask', { questions: [COLOUR, PAGES] })],
    [say('Thank you for both answers.')],
  ],
  /** With Codex, the question stays open meanwhile. */
  open: rest => [
    [say('One thing is open.'), use('ask', { questions: [COLOUR] })],
    [say('Now the tests.'), use('run', { command: 'sleep 2; echo tested', why: 'May I test?' })],
    [say('All is done but for the colour.', { after: Number(rest) || 15 })],
  ],
  plan: rest => [[say(planOf(rest))]],
  todo: () => [
    [
      use('todo', {
        items: [
          ['Look', 'completed'],
          ['Mend', 'in_progress'],
          ['Test', 'pending'],
        ],
      }),
    ],
    [say('The list stands.')],
  ],

  limit: () => fail(429, 'rate_limit_error', 'This request would exceed your rate limit.'),
  overloaded: () => fail(529, 'overloaded_error', 'Overloaded'),
  refused: () => fail(400, 'invalid_request_error', 'The request is not valid.'),
  broken: () => [[say('This sentence never comes to its', { breaks: true })]],
}

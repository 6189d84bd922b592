/*
 * Checks how a person's words are drawn from the output of tool calls: from a refusal that carries
 * a message, and from the answers to an agent's questions.
 */
import { expect, test } from 'vitest'
import { toldWords } from './own-words'
import type { ToolPart } from './turns'

const REFUSED = "The user doesn't want to proceed with this tool use. The tool use was rejected."

const call = (output: string, error?: true, name = 'ExitPlanMode', input = ''): ToolPart => ({
  kind: 'tool',
  name,
  summary: '',
  input,
  output,
  ...(error && { error }),
})

test('finds what a person told the agent in place of allowing a call', () => {
  const told = `${REFUSED} To tell you how to proceed, the user said:\nFirst the server,\nthen the tests`
  // Only the first call counts: the second has no words after the refusal, and the third isn't
  // marked as an error.
  expect(toldWords([call(told, true), call(REFUSED, true), call(told)])).toEqual([
    'First the server,\nthen the tests',
  ])
})

// Quotes within an answer don't end it. A single answer stands alone; several become one text,
// each after its question's header.
test.each([
  [['Which colour?'], '"Which colour?"="Brown, as "tea"". Read them.', 'Brown, as "tea"'],
  [
    ['Which colour?', 'Which pages?'],
    '"Which colour?"="Red", "Which pages?"="Start, Cart". Read them.',
    'Q0: Red\nQ1: Start, Cart',
  ],
  [['Which colour?'], 'Nobody answered.', undefined],
])('finds what a person answered to %j', (asked, output, words) => {
  const questions = asked.map((question, index) => ({ question, header: `Q${index}` }))
  const tool = call(
    `The user answered: ${output}`,
    undefined,
    'AskUserQuestion',
    JSON.stringify({ questions }),
  )
  expect(toldWords([tool])).toEqual(words === undefined ? [] : [words])
})

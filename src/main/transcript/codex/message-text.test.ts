/*
 * Pins how typed words are told from recorded context, picture tags and the wrapping around
 * question replies.
 */
import { expect, test } from 'vitest'
import { contentText, contextOnly, questionReply } from './message-text'

const instructions = '# AGENTS.md instructions for /a b\n\n<INSTRUCTIONS>\nSay "hello".\n</INSTRUCTIONS>'
const environment = '<environment_context>\n  <cwd>/a</cwd>\n</environment_context>'

// Project instructions may be followed by an environment block and nothing else; a typed word
// before or after that block makes the whole text count as typed. A lone opening tag is no context
// either.
test.each([
  [instructions, true],
  [`${instructions}\n${environment}\n`, true],
  [`${instructions}\nand mend it`, false],
  [`${instructions} please ${environment}`, false],
  [environment, true],
  [`${environment} and mend it`, false],
  ['<permissions instructions>x</permissions instructions>', true],
  ['<environment_context>', false],
  ['<div>x</div>', false],
])('whether %j holds nothing that a person typed', (text, expected) => {
  expect(contextOnly(text)).toBe(expected)
})

test("the texts of blocks, a user's without context and picture tags", () => {
  // Only tags right beside a picture block are dropped. The second `</image>` follows a text
  // block, so it stays as something typed.
  const blocks = [
    { type: 'input_text', text: environment },
    { type: 'input_text', text: '<image name=[Image #1]>' },
    { type: 'local_image' },
    { type: 'input_text', text: '</image>' },
    { type: 'input_text', text: '</image>' },
    { type: 'summary_text', text: 'b' },
    { type: 'other', text: 'c' },
    null,
  ]
  expect(contentText(blocks, true)).toBe('</image>\nb')
  // The environment text has several lines itself, so only the last four are compared.
  expect(contentText(blocks).split('\n').slice(-4)).toEqual([
    '<image name=[Image #1]>',
    '</image>',
    '</image>',
    'b',
  ])
  expect(contentText(environment, true)).toBe('')
  expect(contentText(environment)).toBe(environment)
  // A lone object is neither text nor a list, so it gives no text.
  expect(contentText({ text: 'x' })).toBe('')
})

const reply = (json: string) =>
  `<send_user_message_question_reply>\n${json}\n</send_user_message_question_reply>`
// Answers are trimmed and the number is skipped. An empty list, a lone object, broken JSON and
// words after the closing tag all give undefined, not an empty string.
test.each([
  [reply('[{"answer":" Blue "},{"answer":3},{"answer":"Two"}]'), 'Blue\nTwo'],
  [reply('[]'), undefined],
  [reply('{"answer":"x"}'), undefined],
  [reply('[{'), undefined],
  [`${reply('[{"answer":"x"}]')} too`, undefined],
])('the answers in %j', (text, answers) => {
  expect(questionReply(text)).toBe(answers)
})

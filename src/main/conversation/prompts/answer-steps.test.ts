/*
 * Plans answers for a few sample cards and checks the result without a terminal. The first table
 * compares the planned keys, and the option that must be highlighted before anything is chosen,
 * with values worked out by hand. The second table holds answers that don't fit their card and
 * expects the message of each refusal.
 */
import { expect, test } from 'vitest'
import type { AgentPrompt, PromptAnswer, PromptOption } from '../../../shared/conversation/agent-prompt'
import { answerSteps, confirmTarget } from './answer-steps'

const option = (index: number, fields: Partial<PromptOption> = {}): PromptOption => ({
  index,
  number: index + 1,
  label: `Option ${index}`,
  selected: false,
  ...fields,
})
const card = (options: PromptOption[], fields: Partial<AgentPrompt> = {}): AgentPrompt => ({
  agent: 'claude',
  kind: 'question',
  question: 'Which?',
  context: [],
  options,
  multi: false,
  answerable: true,
  signature: 's',
  ...fields,
})
/**
 * The highlight starts on option 1, so the option tables reach both directions: option 2 is one
 * down and option 0 is one up.
 */
const choices = card([option(0), option(1, { selected: true }), option(2), option(3, { custom: true })])
const codex = card([option(0, { selected: true }), option(1, { custom: true })], { agent: 'codex' })
const approval = card([option(0, { selected: true }), option(1, { escape: true })])
/** The row that goes on stands between the options and one more of them. */
const boxes = card(
  [
    option(0, { checked: true, selected: true }),
    option(1, { checked: false }),
    option(2, { checked: true }),
    option(3, { checked: false, custom: true }),
    option(4),
  ],
  { multi: true, submitRow: { label: 'Next', selected: false, after: 3 } },
)

// The fourth column spells the steps in order, with typed text in quotes; the last is the target,
// -1 for the row that goes on. For `boxes` with [1, 2], options 0 and 1 change and 2 stays: Enter
// on row 0, down and Enter on row 1, then three down to the row after option 3.
test.each([
  ['an option further down', choices, { optionIndex: 2 }, 'down enter', 2],
  ['an option further up', choices, { optionIndex: 0 }, 'up enter', 0],
  ['an option that Esc chooses', approval, { optionIndex: 1 }, 'esc', 0],
  ['words', choices, { customText: ' a\n\x1b b ' }, 'down down "a b" enter', 3],
  ['words for Codex', codex, { customText: 'a' }, 'down tab "a" enter', 1],
  ['boxes', boxes, { optionIndices: [1, 2] }, 'enter down enter down down down enter', 0],
  ['boxes as they are', boxes, { optionIndices: [0, 2] }, 'down down down down enter', -1],
  ['boxes and words', boxes, { optionIndices: [0, 2], customText: 'a' }, 'down down down "a" down enter', 3],
  ['an option below the boxes', boxes, { optionIndex: 4 }, 'down down down down down enter', 4],
])('types %s', (_, prompt, fields, keys, target) => {
  const answer = { signature: 's', ...fields } as PromptAnswer
  // Quoting typed text keeps it apart from key names once the steps are joined.
  const steps = answerSteps(prompt, answer).map(step =>
    'key' in step ? step.key : JSON.stringify(step.text),
  )
  expect(steps.join(' ')).toBe(keys)
  expect(confirmTarget(prompt, answer)).toBe(target)
})

test.each([
  [choices, null, 'Pick an option or type an answer.'],
  [choices, { optionIndex: 1.5 }, 'Pick an option or type an answer.'],
  [choices, { optionIndex: 9 }, 'That option is not on screen.'],
  [choices, { optionIndex: 3 }, 'Type the answer for this option.'],
  [choices, { optionIndices: [1] }, 'This question takes one answer.'],
  [choices, { customText: ' ' }, 'Type an answer first.'],
  [approval, { customText: 'a' }, 'This question takes no typed answer.'],
  [boxes, { optionIndex: 0 }, 'Tick the options, then go on.'],
  [boxes, { customText: 'a' }, 'Tick the options, then go on.'],
  [boxes, { optionIndices: [4] }, 'That option is not on screen.'],
  [boxes, { optionIndices: [] }, 'Pick one or more options.'],
  [boxes, { optionIndices: [0], customText: 1 }, 'Type the answer as text.'],
  [card([option(0)]), { optionIndex: 0 }, 'No option is highlighted on screen.'],
  [{ ...choices, answerable: false }, { optionIndex: 0 }, 'Answer this question in the terminal.'],
])('refuses what does not fit', (prompt, fields, message) => {
  // Null must stay null to reach the check for a missing answer; the casts let fields of the wrong
  // shape through the type checker.
  const answer = fields && ({ signature: 's', ...fields } as never)
  expect(() => answerSteps(prompt, answer as never)).toThrow(message)
})

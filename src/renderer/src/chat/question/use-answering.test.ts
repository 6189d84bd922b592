/*
 * Runs `ownWordsBack` for one session through two rounds of questions and a closing review. The
 * calls build on each other through the words kept per session, so their order matters.
 */
import { expect, test } from 'vitest'
import type { AgentPrompt, AnswerWords } from '../../../../shared/conversation/agent-prompt'
import { ownWordsBack } from './use-answering'

const question = (answered: number) =>
  ({
    kind: 'question',
    steps: [0, 1].map(step => ({ label: `${step}`, answered: step < answered })),
  }) as AgentPrompt
const review = { kind: 'review' } as AgentPrompt

test('cancelled answers give the own words back, of these questions alone', () => {
  const answer = (prompt: AgentPrompt, words: AnswerWords) => ownWordsBack('a', prompt, words)
  // `question(0)` has no answered step and so starts a new list: 'Left behind' is dropped by the
  // next line.
  expect(answer(question(0), { customText: 'Left behind' })).toBe('')
  expect(answer(question(0), { customText: 'Pink ' })).toBe('')
  expect(answer(question(1), { optionIndices: [0], customText: 'And the cart' })).toBe('')
  expect(answer(review, { optionIndex: 1 })).toBe('Pink\nAnd the cart')

  answer(question(0), { customText: 'Pink' })
  answer(question(1), { optionIndex: 0 })
  // Option 0 sends the answers off, so nothing comes back, and the list is emptied for the next
  // line.
  expect(answer(review, { optionIndex: 0 })).toBe('')
  expect(answer(review, { optionIndex: 1 })).toBe('')
})

/*
 * Checks which stopped prompts a chat hides, and how a prompt that came back is matched to its
 * turn. Turns are built from short texts, and the index of each makes its start: `t0`, `t1` and so
 * on.
 */
import { expect, test } from 'vitest'
import { apiReplyTurns } from './own-words'
import { returnedPromptTurns, settleReturnedDraft, stoppedPromptTurns } from './stopped-prompts'
import { type ConversationTurn, STOPPED_MARKER } from './turns'

/** "a" is the agent's answer, "x" the mark of a stop, ">b" a message of another session, anything else the person's. */
const turnsOf = (...texts: string[]): ConversationTurn[] =>
  texts.map((text, index) => ({
    role: text === 'a' ? 'assistant' : 'user',
    ts: `t${index}`,
    parts: [{ kind: 'text', text: text === 'x' ? STOPPED_MARKER : text }],
    ...(text.startsWith('>') && { via: { kind: 'api' } }),
  }))

// A prompt is hidden with its marks only if a mark follows it directly and a person's message
// follows the marks. In the second row the prompt at 0 takes 1 with it, and the one at 2 takes 3
// and 4.
test.each([
  ['written anew', ['one', 'x', 'two', 'a'], [0, 1]],
  ['written anew twice', ['one', 'x', 'two', 'x', 'x', 'three'], [0, 1, 2, 3, 4]],
  ['left by an agent that was killed', ['one', 'two', 'a'], []],
  ['stopped at last', ['one', 'a', 'two', 'x'], []],
  ['stopped at work', ['one', 'a', 'x', 'two'], []],
  ['a command', ['/model', 'one'], []],
  ['another session’s', ['>one', 'two'], []],
])('a prompt that was %s', (_, texts, hidden) => {
  expect([...stoppedPromptTurns(turnsOf(...texts))]).toEqual(hidden)
})

test('the prompt in the message box is found at the end of the chat', () => {
  const turns = turnsOf('one', 'a', 'mend  it\nall', 'x')
  expect(returnedPromptTurns(turns, ' mend it all')).toEqual([2, 3])
  expect(returnedPromptTurns(turns, 'mend it all', 't2')).toEqual([2, 3])
  // The words fit, but the turn that holds them starts at `t2`.
  expect(returnedPromptTurns(turns, 'mend it all', 't0')).toBeNull()
  expect(returnedPromptTurns(turns, 'one')).toBeNull()
  expect(returnedPromptTurns(turnsOf('x'), ' ')).toBeNull()
})

test('a prompt waits for its turn and gives way to another message', () => {
  const prompt = { text: 'two', ts: null, after: 't0' }
  // No message of the person follows `t0` yet, so the same object comes back.
  expect(settleReturnedDraft(turnsOf('one', 'a'), prompt)).toBe(prompt)
  expect(settleReturnedDraft(turnsOf('one', 'a', 'two'), prompt)).toEqual({ text: 'two', ts: 't2' })
  expect(settleReturnedDraft(turnsOf('one', 'a', 'three', 'two'), prompt)).toBeNull()
  // Without `after`, the person's first message is the one compared.
  expect(settleReturnedDraft(turnsOf('two'), { text: 'two', ts: null })).toEqual({ text: 'two', ts: 't0' })
})

test('answers belong to the message before them', () => {
  // The mark at 4 is no message of a person, so the reply goes on until "three".
  expect([...apiReplyTurns(turnsOf('one', 'a', '>two', 'a', 'x', 'a', 'three', 'a'))]).toEqual([3, 4, 5])
})

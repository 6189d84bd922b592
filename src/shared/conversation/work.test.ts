/*
 * Checks how work in a turn is sorted, unfolded and judged finished. The shared parts below are
 * combined by `turn` and `tool` into small assistant turns, and their order matters: several of
 * the functions look only at the last part, or at what follows the last answer.
 */
import { expect, test } from 'vitest'
import type { ConversationTurn, TurnPart } from './turns'
import {
  categorize,
  endedOnAnswer,
  hasEndedTurn,
  isLiveWorkTurn,
  isTodoTool,
  workBlockStartsOpen,
  workFailed,
  workStartsOpen,
} from './work'

const commentary: TurnPart = { kind: 'text', text: 'Looking.', phase: 'commentary' }
const answer: TurnPart = { kind: 'text', text: 'Done.', phase: 'final_answer' }
/**
 * Whitespace alone doesn't count as the agent saying something.
 */
const blank: TurnPart = { kind: 'text', text: ' \n' }
/**
 * Without an argument `error` is undefined, so the call doesn't count as failed.
 */
const tool = (error?: true): TurnPart => ({
  kind: 'tool',
  name: 'Bash',
  summary: '',
  input: '',
  output: '',
  error,
})
const turn = (...parts: TurnPart[]): ConversationTurn => ({ role: 'assistant', ts: null, parts })

// The patterns are tried in order, edit first: "read_and_write" is an edit although it begins with
// "read". "catalog" counts as a read because only the beginning "cat" is compared.
test.each([
  ['edit', 'Write MultiEdit apply_patch read_and_write TodoWrite'],
  ['read', 'Grep list_dir ReadFile catalog'],
  ['command', 'Bash exec_command'],
  ['other', 'WebFetch Task'],
])('counts as %s: %s', (category, names) => {
  // The name is compared along with its category so that a failure shows which one was wrong.
  for (const name of names.split(' ')) expect([name, categorize(name)]).toEqual([name, category])
})

test('knows the tools that agents plan with', () => {
  expect(['TodoWrite', 'todo_write', 'UPDATE_PLAN'].every(isTodoTool)).toBe(true)
  expect(['TodoWriter', 'plan'].some(isTodoTool)).toBe(false)
})

test('work starts unfolded when the agent says something in it after its answer', () => {
  expect(workStartsOpen([answer, tool(), commentary])).toBe(true)
  // The commentary stands before the last answer, and only a tool and a blank text follow it.
  expect(workStartsOpen([commentary, tool(), answer, tool(), blank])).toBe(false)

  const last = { live: false, waiting: false, last: true }
  expect(workBlockStartsOpen(last, [answer, commentary], false)).toBe(true)
  // With folding on, only waiting opens a block, so neither being live nor the late commentary
  // helps.
  expect(workBlockStartsOpen({ ...last, live: true }, [answer, commentary], true)).toBe(false)
  expect(workBlockStartsOpen({ ...last, waiting: true }, [], true)).toBe(true)
})

test('a turn is live until it ends on its answer', () => {
  expect(endedOnAnswer(turn(answer, commentary))).toBe(false)
  expect(isLiveWorkTurn(turn(answer, commentary), true, true)).toBe(true)
  expect(isLiveWorkTurn(turn(commentary, answer), true, true)).toBe(false)
  expect(isLiveWorkTurn(turn(commentary), false, true)).toBe(false)
  // These two carry `error` as well, but the person caused them. Of the three calls with an error,
  // one is counted.
  const byPerson = [{ refused: true }, { stopped: true }].map(how => ({ ...tool(true), ...how }) as TurnPart)
  expect(workFailed([tool(), tool(true), ...byPerson, commentary])).toBe(1)
})

test('a conversation rests on an answer, on a turn that the agent calls finished, and where it was stopped', () => {
  const stopped: TurnPart = { kind: 'text', text: '[Request interrupted by user]' }
  const asked: ConversationTurn = { role: 'user', ts: null, parts: [commentary] }
  // An empty `at` is enough here, since only the presence of `done` is looked at.
  expect([turn(answer), { ...turn(tool()), done: { at: '' } }, { ...asked, parts: [stopped] }]).toSatisfy(
    (turns: ConversationTurn[]) => turns.every(hasEndedTurn),
  )
  expect([turn(commentary), turn(tool()), asked].some(hasEndedTurn)).toBe(false)
})

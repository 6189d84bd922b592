/*
 * Checks how a conversation is shortened to 5000 characters: which parts are cut, in what order,
 * and that the result keeps to the limit. Small builders make turns of known length, and the
 * table's results are reduced to their texts for comparison.
 */
import { expect, test } from 'vitest'
import type { ConversationTurn, TurnPart } from '../../../shared/conversation/turns'
import { fittingTurns } from './fitting-turns'

const MOST = 5000
const text = (text: string): TurnPart => ({ kind: 'text', text })
const tool = (length: number): TurnPart => {
  // The repeated piece has four characters, so tool(4000) repeats it 1000 times. Its two quotes
  // and the line break are escaped in JSON, which makes seven characters of four.
  const long = '"x"\n'.repeat(length / 4)
  return { kind: 'tool', name: 'Bash', summary: 'ls', input: long, output: long }
}
const turn = (role: ConversationTurn['role'], ...parts: TurnPart[]): ConversationTurn => ({
  role,
  ts: null,
  parts,
})
const task = (name: string, ...work: TurnPart[]) => [
  turn('user', text(`Do ${name}`)),
  turn('assistant', ...work, text(`Done ${name}`)),
]
/** What was said, with "…" where texts of tools were cut. */
const said = (turns: readonly ConversationTurn[]) =>
  turns.map(({ parts }) =>
    parts.map(part => (part.kind === 'text' ? part.text : part.kind === 'tool' && part.output.slice(-1))),
  )

test('what fits stays as it is', () => {
  // Input and output have 1000 characters each, or 1750 once escaped, so about 3500 of the 5000
  // are taken and nothing has to be cut.
  const turns = task('a', tool(1000))
  expect(fittingTurns(turns, MOST)).toEqual(turns)
})

test.each<[string, ConversationTurn[], unknown[]]>([
  [
    'texts of tools are cut before anything is left out',
    [...task('a', tool(4000)), ...task('b', tool(4000))],
    [['Do a'], ['…', 'Done a'], ['Do b'], ['…', 'Done b']],
  ],
  [
    'the oldest turns go first',
    [...task('a', text('x'.repeat(4000))), ...task('b', text('y'.repeat(3500)))],
    [[expect.stringMatching(/^…x+$/), 'Done a'], ['Do b'], ['y'.repeat(3500), 'Done b']],
  ],
  [
    'of a turn that is too long alone, its end stays, also behind another question',
    [...task('a', ...Array.from({ length: 100 }, () => tool(4000))), turn('user', text('And b?'))],
    [expect.arrayContaining(['Done a']), ['And b?']],
  ],
  [
    'and so does the end of an answer that is too long',
    task('a', text(`${'"\n😀'.repeat(4000)} That is all.`)),
    [[expect.stringMatching(/^….{500,} That is all\.$/su), 'Done a']],
  ],
])('%s', (_, turns, expected) => {
  const fitting = fittingTurns(turns, MOST)
  expect(said(fitting)).toEqual(expected)
  // Measured as indented JSON, since the limit covers escapes and indentation and not only the
  // bare texts.
  expect(JSON.stringify({ turns: fitting }, null, 1).length).toBeLessThanOrEqual(MOST)
})

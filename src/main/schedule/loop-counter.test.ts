/*
 * Feeds the round counter with status changes and printed chunks at made-up times, and notes each
 * counted round as “index@time”. Rounds come from the status or, with a usable pattern, from whole
 * lines; either way, one that follows the last too closely is dropped.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../test/processor-time'
import type { LoopDetectionConfig } from '../../shared/records/settings'
import type { LoopStatus } from '../../shared/schedule/loops'
import { LoopCounter } from './loop-counter'

const DETECTION: LoopDetectionConfig = { countMode: 'settle', debounceMs: 3000 }

function counter(config: Partial<LoopDetectionConfig> = {}) {
  const rounds: string[] = []
  const counter = new LoopCounter({ ...DETECTION, ...config }, ({ index, at }) =>
    rounds.push(`${index}@${at}`),
  )
  return { counter, rounds }
}

// The first matching change only prepares the count. In the second case, ready at 1 prepares,
// 10000 counts, 12999 is 2999 ms later and dropped, and 13001 counts.
test.each<[string, Partial<LoopDetectionConfig>, string, string[]]>([
  ['the end of work', {}, '0 running, 10 ready, 11 running, 20000 ready', ['1@20000']],
  [
    'no sooner than after a while',
    {},
    '0 running, 1 ready, 2 running, 10000 ready, 10001 running, 12999 ready, 13000 running, 13001 ready',
    ['1@10000', '2@13001'],
  ],
  ['its beginning', { countMode: 'start' }, '0 running, 1 ready, 5000 running, 5001 ready', ['1@5000']],
  [
    'no new start after a stop',
    { countMode: 'start' },
    '0 running, 1 stopped, 2 running, 3 ready, 4 running',
    ['1@4'],
  ],
  ['no stop', {}, '0 running, 1 ready, 2 running, 3 stopped, 4 running, 5 ready', ['1@5']],
  [
    'nothing by its status where lines count',
    { customPattern: 'x' },
    '0 running, 1 ready, 2 running, 9 ready',
    [],
  ],
  [
    'by its status where the pattern makes no sense',
    { customPattern: '(' },
    '0 running, 1 ready, 2 running, 9 ready',
    ['1@9'],
  ],
])('a round is counted by its status: %s', (_, config, changes, expected) => {
  const { counter: loops, rounds } = counter(config)
  for (const change of changes.split(', ')) {
    const [at, status] = change.split(' ')
    loops.recordStatus('a', status as LoopStatus, Number(at))
  }
  expect(rounds).toEqual(expected)
})

test('lines count once they are whole', () => {
  const { counter: loops, rounds } = counter({ customPattern: '^Round \\d+$', debounceMs: 0 })
  const chunks = ['Round 1', '2\nRound', ' 3\r\nRound 4\nRound 5\nno Round 6\nRound 7']
  for (const [at, chunk] of chunks.entries()) loops.recordOutput('a', chunk, at)
  // “Round 1” waits for its line break and becomes “Round 12”. “Round 3” keeps its carriage
  // return, so $ doesn't match; 4 and 5 count, and “Round 7” stays in the buffer.
  expect(rounds).toEqual(['1@1', '2@2', '3@2'])

  // What was begun is finished, and the count starts anew.
  loops.reset('a')
  loops.updateConfig({ ...DETECTION, customPattern: 'Round' })
  // The leading break completes “Round 7”, which counts at 5000 and absorbs “Round 8”.
  loops.recordOutput('a', '\nRound 8\n', 5000)
  loops.recordOutput('a', 'Round 9\n', 7999)
  loops.recordOutput('a', 'Round 10\n', 8000)
  // The clock was set back.
  loops.recordOutput('a', 'Round 11\n', 100)
  expect(rounds.slice(3)).toEqual(['1@5000', '2@8000', '3@100'])
})

test('an unlucky pattern and endless lines hold nothing up', () => {
  // A backtracking engine would need exponential time for this pattern once the line ends in “b”.
  // The buffer is cut to 2000 characters per chunk.
  const { counter: loops, rounds } = counter({ customPattern: '(a+)+$' })
  const taken = processorTime(() => {
    for (let chunk = 0; chunk < 200; chunk++) loops.recordOutput('a', 'a'.repeat(65_536), chunk)
    loops.recordOutput('a', 'b\n', 200)
  })
  expect(taken).toBeLessThan(1000)
  expect(rounds).toEqual([])
})

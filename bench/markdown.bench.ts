import { parseMarkdown } from '../src/shared/markdown/blocks'
import { processorTime } from '../test/processor-time'
import { type Measurement, median } from './measurement'
import { openPiecePage } from './piece-page'

/** What `many-answers.tsx` offers. */
declare function drawAnswers(count: number): void

const ANSWERS = 200
const ROUNDS = 5

/** How long a person waits for the text of a long conversation, and how long a hostile text holds up the terminals. */
export default async function markdown(): Promise<Measurement[]> {
  const parts = [
    '`',
    '[',
    '_a ',
    '**a _b ~~c ',
    '[a](b',
    '<http://',
    '$a ',
    '$$ a\n',
    '> '.repeat(33),
    '- a\n',
    'a|b\n',
  ]
  const slowest = (length: number) =>
    Math.max(...parts.map(part => fastest(() => parseMarkdown(part.repeat(length / part.length)))))
  const [one, two] = [slowest(1e6), slowest(2e6)]

  const page = await openPiecePage('many-answers.tsx')
  try {
    const draws: number[] = []
    const additions: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      await page.reload()
      // A window has used its fonts long before.
      await page.evaluate(() => Promise.all([...document.fonts].map(font => font.load())).then(() => {}))
      await page.evaluate(timeToDraw, 0)
      draws.push(await page.evaluate(timeToDraw, ANSWERS))
      for (let count = ANSWERS + 1; count < ANSWERS + 10; count++) {
        additions.push(await page.evaluate(timeToDraw, count))
      }
    }
    return [
      { name: `draw the text of ${ANSWERS} answers`, value: Math.min(...draws), unit: 'ms', atMost: 300 },
      { name: 'draw one more answer below them', value: median(additions), unit: 'ms', atMost: 16 },
      { name: 'read 1 MB of nothing but openers', value: one, unit: 'ms', atMost: 200 },
      { name: 'read 2 MB of them, against 1 MB', value: two / one, atMost: 3 },
    ]
  } finally {
    await page.browser().close()
  }
}

/** On a processor of its own: what else the machine does meanwhile isn't the parser's. The first rounds are slow in any case. */
const fastest = (act: () => void) => Math.min(...Array.from({ length: 5 }, () => processorTime(act)))

/** Until everything has its place on the page. */
function timeToDraw(count: number): number {
  const start = performance.now()
  drawAnswers(count)
  document.body.getBoundingClientRect()
  return performance.now() - start
}

/*
 * Builds turns and their parts for example conversations, with times counted back from now. Tool
 * parts are made by `tool`, and go into a turn as the work before its answer. The picture is drawn
 * on a canvas, so it needs a browser's document.
 */
import type { ConversationTurn, ToolPart, TurnPart } from '../../../../shared/conversation/turns'

/** Turns as the readers of conversations make them. */

const MINUTE = 60_000

/** So many minutes ago. */
export const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString()

/**
 * Extra parts come before the text. The default time is worked out at each call.
 */
export const userSays = (text: string, ts = ago(5), ...more: TurnPart[]): ConversationTurn => ({
  role: 'user',
  ts,
  parts: [...more, { kind: 'text', text }],
})

/**
 * Work comes before the answer. An empty answer adds no text part, which leaves a turn of work
 * alone.
 */
export function agentAnswers(
  answer: string,
  work: TurnPart[] = [],
  ts = ago(4),
  ms = 72_000,
): ConversationTurn {
  // A start at 12:00:00 with the default 72,000 ms ends at 12:01:12. The same end is used for
  // end_ts and done.
  const end = new Date(Date.parse(ts) + ms).toISOString()
  return {
    role: 'assistant',
    ts,
    end_ts: end,
    done: { at: end, ms },
    parts: [...work, ...(answer ? [{ kind: 'text' as const, text: answer }] : [])],
  }
}

/**
 * The input is JSON as a string, not an object. Fields in `more` win over the defaults, as `edit`
 * relies on for its input and output.
 */
export const tool = (name: string, summary: string, more: Partial<ToolPart> = {}): ToolPart => ({
  kind: 'tool',
  name,
  summary,
  input: JSON.stringify({ command: summary }, null, 2),
  output: '',
  state: 'ok',
  ...more,
})

export const edit = (path: string, before: string, after: string) =>
  tool('Edit', path, {
    input: JSON.stringify({ file_path: path, old_string: before, new_string: after }),
    output: `${path} has been updated.`,
  })

/**
 * The list of tasks sits inside the JSON input, so a reader has to parse it.
 */
export const PLAN = tool('TodoWrite', '', {
  input: JSON.stringify({
    todos: [
      { content: 'Write a test that fails', status: 'completed' },
      { content: 'Give refunds the key of their order', status: 'completed' },
      { content: 'Mend the test gateway', activeForm: 'Mending the test gateway', status: 'in_progress' },
      { content: 'Give old refunds a key', status: 'pending' },
    ],
  }),
})

/**
 * Order 10422 is there twice on purpose: it is the mistake the picture marks.
 */
const ROWS = [
  ['10418', 'Shoes, 1 pair', '€ 79.00'],
  ['10422', 'Lamp', '€ 140.00'],
  ['10422', 'Lamp', '€ 140.00'],
  ['10431', '2 mugs', '€ 18.00'],
]

/** A table with something wrong in it, as a data URL. */
export function picture(): string {
  const canvas = document.createElement('canvas')
  canvas.width = 392
  canvas.height = 176
  const paint = canvas.getContext('2d')!
  // Draws at double density: 392 by 176 pixels become 196 by 88 units, which all numbers below are
  // in.
  paint.scale(2, 2)
  paint.fillStyle = '#20222a'
  paint.fillRect(0, 0, 196, 88)
  paint.font = '500 8px Inter Variable, sans-serif'
  for (const [index, [id, name, price]] of ROWS.entries()) {
    // Baselines at 18, 36, 54 and 72.
    const y = 18 + index * 18
    const isWrong = id === '10422'
    paint.fillStyle = '#8f939e'
    paint.fillText(id!, 12, y)
    paint.fillText(name!, 48, y)
    paint.fillStyle = isWrong ? '#f2828b' : '#c9ccd4'
    // Ends each price at 184, as far from the right edge as the ids are from the left: 196 - 184 =
    // 12. The font must be set before the width is measured.
    paint.fillText(price!, 184 - paint.measureText(price!).width, y)
  }
  paint.strokeStyle = '#f2727d'
  // Frames y from 25 to 60, which takes in the two 10422 rows at 36 and 54. Moving or adding rows
  // means moving this too.
  paint.strokeRect(5, 25, 186, 35)
  return canvas.toDataURL()
}

/*
 * Checks the texts and positions that the chips show, by calling the functions behind them
 * directly, without rendering a component. Tables of cases cover the context label and the model
 * names; single tests cover background work and the place of a panel. Times and boxes are made up
 * in the tests, so the results don't depend on the clock or a layout.
 */
import { expect, test } from 'vitest'
import type { BackgroundTask } from '../../../../shared/conversation/background-task'
import { modelLabel } from '../../../../shared/conversation/model-label'
import { formatElapsed } from '../../../../shared/text/elapsed'
import { describeBackground, describeTask } from './background-chip'
import { placeOverChip } from './chip-panel'
import { describeContext } from './context-chip'

// The cases sit around the limits: use beyond the window is capped at 100%, and without a window
// the label falls back to a token count. Rounding makes 1499 read "1k", while 999 stays as it is.
test.each([
  [170_000, 200_000, 'ctx 85%', '170,000 of 200,000 tokens'],
  [250_000, 200_000, 'ctx 100%', '250,000 of 200,000 tokens'],
  [1_234_567, null, 'ctx 1.2M', '1,234,567 tokens (the transcript does not record the window size)'],
  [12_345_678, null, 'ctx 12M', expect.anything()],
  [1499, null, 'ctx 1k', expect.anything()],
  [999, null, 'ctx 999', expect.anything()],
])('%i tokens of %s are shown as they are', (used, window, label, detail) => {
  expect(describeContext({ used, window })).toMatchObject({ label, detail })
})

// A null name means that the id isn't recognised: the test then expects the id itself as the text
// and named to be false.
test.each([
  ['claude-opus-4-5', 'Opus 4.5'],
  ['anthropic/claude-sonnet-4', 'Sonnet 4'],
  ['claude-haiku-4-0', 'Haiku 4.0'],
  ['gpt-5.2-sol', 'GPT-5.2-Sol'],
  ['glm-4.6', 'GLM-4.6'],
  ['claude-opus-4-5-20251101', null],
  ['gpt-05', null],
])('the model %s is called %s', (id, text) => {
  expect(modelLabel(id)).toEqual({ text: text ?? id, named: text !== null })
})

test('what runs in the background is counted and timed', () => {
  expect(describeBackground({ shells: 1, agents: 2 })).toBe('1 shell · 2 agents')
  expect(describeBackground({ shells: 0, agents: 1 })).toBe('1 agent')

  // Takes seconds since the epoch, so the clock of 175,000 ms below lies 75 s after the start at
  // 100.
  const at = (seconds: number) => new Date(seconds * 1000).toISOString()
  const task: BackgroundTask = {
    id: '1',
    kind: 'agent',
    title: '',
    agent: null,
    status: 'running',
    startedAt: at(100),
    endedAt: null,
  }
  expect(describeTask(task, 175_000)).toBe('agent · 1m 15s')
  // No end is recorded, so the duration is left out although a clock is given.
  expect(describeTask({ ...task, status: 'lost', agent: 'Explore' }, 175_000)).toBe('lost · Explore')
  // The clock of 0 shows that an ended task is timed by its own end: 145 - 100 = 45 s.
  expect(describeTask({ ...task, kind: 'shell', status: 'completed', endedAt: at(145) }, 0)).toBe(
    'shell · 45s',
  )
  expect([59_999, 125_000, 3_900_000].map(formatElapsed)).toEqual(['59s', '2m 05s', '1h 05m'])
})

test('a panel stands over its chip and within the message box', () => {
  const composer = { left: 100, right: 500, top: 0, bottom: 300 }
  const chip = (left: number) => ({ left, right: left + 50, top: 270, bottom: 294 })
  // The box is 400 wide, which leaves 180 of room for a panel of 220. The chip starts 50 in, which
  // fits; bottom is 300 - 270 plus the gap of 6.
  expect(placeOverChip(composer, chip(150), 220, 'start')).toEqual({ bottom: 36, left: 50 })
  // The chip starts 300 in, past the room of 180, so the panel is held at 180.
  expect(placeOverChip(composer, chip(400), 220, 'start')).toEqual({ bottom: 36, left: 180 })
  expect(placeOverChip(composer, chip(440), 220, 'end')).toEqual({ bottom: 36, right: 10 })
  // Scrolled half out of the row.
  expect(placeOverChip(composer, chip(480), 600, 'end')).toEqual({ bottom: 36, right: 0 })
})

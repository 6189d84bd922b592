/*
 * Runs small made-up records through `FORMATS[agent].foldMeta`, the way a transcript is folded,
 * and compares the metadata at the end. Each agent has its own record shapes, so the cases are
 * grouped by agent. They cover what names a setting, what must be ignored, and which settings
 * outlive a later record.
 */
import { describe, expect, test } from 'vitest'
import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import type { JsonRecord } from '../../disk/json-record'
import { FORMATS, type TranscriptAgent } from '../formats'

const fold = (agent: TranscriptAgent, ...records: object[]) => foldAfter(null, agent, ...records)
/**
 * Starts from metadata already known, so a test can check both the result and that the starting
 * object was left alone.
 */
const foldAfter = (before: TranscriptMeta | null, agent: TranscriptAgent, ...records: object[]) =>
  records.reduce<TranscriptMeta | null>(
    (meta, record) => FORMATS[agent].foldMeta(meta, record as JsonRecord),
    before,
  )

// Each record has a type that the fold reads but a value it can't use: a text for a message, a
// number for a mode, a list for a payload, no settings, a blank model. Metadata must stay null
// instead of becoming an object of nulls.
test.each([
  ['claude', { type: 'assistant', message: 'x' }],
  ['claude', { type: 'user', message: { content: [null] }, permissionMode: 7 }],
  ['codex', { type: 'turn_context', payload: [] }],
  ['codex', { type: 'event_msg', payload: { type: 'thread_settings_applied' } }],
  ['agy', { type: 'PLANNER_RESPONSE', model: ' ' }],
] as const)('%s: %o tells nothing', (agent, record) => {
  expect(fold(agent, record)).toBeNull()
})

describe('Claude Code', () => {
  // The three counts add up to `used`: `used - 1` plus 1, with the -5 counting as none. For 10
  // that is 9 + 1 + 0.
  const answer = (used: number, model = 'claude-opus-4-1', more = {}) => ({
    type: 'assistant',
    message: {
      model,
      usage: { input_tokens: used - 1, cache_creation_input_tokens: 1, cache_read_input_tokens: -5 },
    },
    ...more,
  })
  const clear = { type: 'user', message: { role: 'user', content: '<command-name>/clear</command-name>' } }
  const mode = (permissionMode: string, more = {}) => ({ type: 'user', permissionMode, ...more })

  test('the long window shows once it is needed and stays until the context is cleared', () => {
    const windows = (model: string, ...steps: (number | 'clear')[]) => {
      const records = steps.map(step => (step === 'clear' ? clear : answer(step, model)))
      // Folds from the start for each step, so every entry shows the window as it stood after that
      // record.
      return steps.map((_, index) => fold('claude', ...records.slice(0, index + 1))?.context?.window)
    }
    // 200,000 still fits the standard window, so the size is unknown; one token more proves the
    // long one. It holds at 50 because the previous context had it, and the clear removes that
    // context.
    expect(windows('claude-x', 200_000, 200_001, 50, 'clear', 50)).toEqual([
      null,
      1_000_000,
      1_000_000,
      undefined,
      null,
    ])
    // A model whose name doesn't start with `claude` never gets a guessed window, however large
    // its use.
    expect(windows('other', 200_001, 50)).toEqual([null, null])
  })

  test('settings come from the latest record that names them, and what was given stays as it was', () => {
    const before = fold('claude', answer(10, 'claude-a', { effort: 'high' }), mode('bypassPermissions'))
    expect(before).toEqual({
      model: 'claude-a',
      effort: 'high',
      mode: 'bypass',
      context: { used: 10, window: null },
    })
    const given = structuredClone(before)
    // The side chain passes on its model and null effort, but not its 20 tokens. The synthetic
    // answer changes nothing, `default` takes the mode away, and the side chain's plan is ignored.
    const next = [
      answer(20, 'claude-b', { isSidechain: true, effort: null }),
      answer(30, '<synthetic>'),
      mode('default'),
      mode('plan', { isSidechain: true }),
    ]
    expect(foldAfter(before, 'claude', ...next)).toEqual({
      model: 'claude-b',
      effort: null,
      mode: null,
      context: { used: 10, window: null },
    })
    // A plan was approved in the middle of a turn.
    expect(fold('claude', mode('plan'), mode('default', { type: 'permission-mode' }))?.mode).toBeNull()
    expect(before).toEqual(given)
    // Clearing drops the context altogether, while the mode outlives it.
    expect(foldAfter(before, 'claude', clear)).toEqual({
      model: null,
      effort: null,
      mode: 'bypass',
    })
  })

  // Where no effort is named, the null comes from the defaults of a first record. `04` fails since
  // a version can't begin with 0, `maximal` since a space or the end must follow the effort, and
  // the quoted sentence since the patterns match from the start of the answer.
  test.each([
    ['Set model to Opus 4.1 (default)', { model: 'claude-opus-4-1', effort: null }],
    [
      'Set model to `Sonnet 4.5 (1M context)` with `high` effort',
      { model: 'claude-sonnet-4-5', effort: 'high' },
    ],
    ['Set model to haiku 4 for this session', { model: 'claude-haiku-4', effort: null }],
    ['Set model to Opus 5 and saved as your default\nmore', { model: 'claude-opus-5', effort: null }],
    ['Set model to Opus 04', null],
    ['Set model to `my-own` with `high` effort', null],
    ['Set effort level to max', { model: null, effort: 'max' }],
    ['Set effort level to maximal', null],
    ['I said: Set effort level to max', null],
  ])('the answer of a command: %s', (said, meta) => {
    const content = `<local-command-stdout>${said}</local-command-stdout>`
    expect(fold('claude', { type: 'system', subtype: 'local_command', content })).toEqual(meta)
    // The same answer may also stand in a user record, and must then give the same result.
    expect(fold('claude', { type: 'user', message: { content } })).toEqual(meta)
    // A person may quote such an answer, and a command of another name may print it.
    expect(fold('claude', { type: 'user', origin: { kind: 'human' }, message: { content } })).toBeNull()
    expect(fold('claude', { type: 'user', message: { content }, commandRun: { command: 'x' } })).toBeNull()
  })
})

describe('Codex', () => {
  const context = (payload: object) => ({ type: 'turn_context', payload })

  test.each([
    [
      'a collaboration mode wins over the sandbox',
      { collaboration_mode: { mode: 'plan' }, sandbox_policy: { type: 'read-only' } },
      { mode: 'plan' },
    ],
    [
      'the default one does not',
      { collaboration_mode: { mode: 'default' }, sandbox_policy: { type: 'danger-full-access' } },
      { mode: 'full access' },
    ],
    ['another sandbox', { sandbox_policy: { type: 'workspace-write' } }, { mode: 'workspace write' }],
    [
      'settings of the collaboration mode',
      { collaboration_mode: { settings: { model: 'm', reasoning_effort: 'low' } } },
      { model: 'm', effort: 'low' },
    ],
    ['a field that is null counts', { model: 'n', effort: null, reasoning_effort: 'low' }, { model: 'n' }],
  ])('%s', (_, payload, meta) => {
    // The expected nulls stand for the settings that a payload leaves out.
    expect(fold('codex', context(payload))).toEqual({ model: null, effort: null, ...meta })
  })

  test('a model without an effort takes the old effort away; other settings stay', () => {
    const settings = (thread_settings: object) => ({
      type: 'event_msg',
      payload: { type: 'thread_settings_applied', thread_settings },
    })
    const first = context({ model: 'a', effort: 'high', sandbox_policy: { type: 'read-only' } })
    expect(fold('codex', first, context({ model: 'b' }))).toEqual({
      model: 'b',
      effort: null,
      mode: 'read only',
    })
    // Applied thread settings change just the fields they name, so `high` outlives the new model
    // here.
    expect(fold('codex', first, settings({ model: 'b' }))).toMatchObject({ model: 'b', effort: 'high' })
    expect(fold('codex', first, settings({ reasoning_effort: null }))).toMatchObject({
      model: 'a',
      effort: null,
    })
  })

  test('token counts tell the context', () => {
    const tokens = (total_tokens: number, model_context_window?: number) => ({
      type: 'event_msg',
      payload: { type: 'token_count', info: { last_token_usage: { total_tokens }, model_context_window } },
    })
    // A use of 0 tells no context, even though the window is known.
    expect(fold('codex', tokens(0, 9))).toEqual({ model: null, effort: null })
    // The second record counts nothing, so the whole earlier context stays, including its window
    // of 9 rather than 8.
    expect(fold('codex', tokens(5, 9), tokens(0, 8))?.context).toEqual({ used: 5, window: 9 })
    // The long window is inferred for Claude models alone, so without a reported size it stays
    // unknown.
    expect(fold('codex', tokens(300_000))?.context).toEqual({ used: 300_000, window: null })
  })
})

// `-high` is no suffix here, because at least one character must stand before the hyphen; the
// whole text stays the model.
test.each([
  ['gemini-3-pro-xhigh', { model: 'gemini-3-pro', effort: 'xhigh' }],
  ['gemini-3-pro', { model: 'gemini-3-pro', effort: null }],
  ['-high', { model: '-high', effort: null }],
])('Antigravity’s model %s', (model, meta) => {
  // The second record isn't a planner response, so its model `x` must not replace the first.
  expect(fold('agy', { type: 'PLANNER_RESPONSE', model }, { type: 'USER_INPUT', model: 'x' })).toEqual(meta)
})

import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../../shared/records/settings'
import { HiddenTerminalStatus } from './hidden-status'
import { TerminalPatternMatcher } from './pattern-matcher'
import { startupPromptAnswer, watchStartupPrompts } from './startup-prompts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const DOWN = '\x1b[B'
const UP = '\x1b[A'

test.each([
  ['Claude Code trust', ['❯ 1. No, exit', '', '  2. Yes, I trust this folder'], [DOWN, DOWN, '\r']],
  ['Claude Code trust, cursor below', ['  1. Yes, I trust this folder', '> 2. No, exit'], [UP, '\r']],
  ['Claude Code trust, no cursor near', ['❯ x', '', '', '', 'Yes, I trust this folder'], null],
  ['Codex update', ['✨ Update available! 1 -> 2', '› 1. Update now', '  2. Skip'], ['2']],
  ['Codex update without that option', ['Update available!', '2. Skip until next version'], null],
  [
    'Codex trust',
    ['Do you trust the contents of this directory?', '› 1. Yes, continue', '  2. No, quit'],
    ['\r'],
  ],
  ['a shell', ['~ % '], null],
])('%s is answered', (_screen, lines, keys) => {
  expect(startupPromptAnswer(lines)).toEqual(keys)
})

test('a prompt is answered when the screen is at rest, five times at most', async () => {
  const terminal = new headless.Terminal({ cols: 80, rows: 10, allowProposedApi: true })
  const print = async (text: string) => {
    terminal.write(text)
    await vi.advanceTimersByTimeAsync(10)
  }
  const sent: [string, number][] = []
  const begun = Date.now()
  watchStartupPrompts(terminal as unknown as Terminal, key => sent.push([key, Date.now() - begun]))
  await print('❯ 1. No, exit\r\n')
  await vi.advanceTimersByTimeAsync(1000)
  await print('  2. Yes, I trust this folder')
  await vi.advanceTimersByTimeAsync(1480)
  expect(sent).toEqual([])
  await vi.advanceTimersByTimeAsync(200)
  expect(sent.map(([key]) => key)).toEqual([DOWN, '\r'])
  expect(sent[1]![1] - sent[0]![1]).toBe(120)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(sent).toHaveLength(10)
})

function matcherThatRead(...chunks: string[]): TerminalPatternMatcher {
  const matcher = new TerminalPatternMatcher()
  for (const chunk of chunks) matcher.processWithStatus(chunk)
  return matcher
}

test.each([
  ['the banner', ['\x1b[1mClaude Code v2\x1b[0m'], true],
  ['a typed start', ['$ \r\nclaude \r\n'], true],
  ['its end', ['Claude Code v2', 'bye!'], false],
  ['a start and an end at once', ['Welcome to Claude Code\nBye!'], true],
  ['another agent', ['Claude Code v2', 'OpenAI Codex'], false],
  ['another agent, named by Claude Code', ['Claude Code v2', 'Thinking… about OpenAI Codex'], true],
  ['a title without its end', ['\x1b]0;claude', 'ls'], false],
])('after %s, Claude Code runs or not', (_what, chunks, runs) => {
  expect(matcherThatRead(...chunks).pollStatus().isClaudeCode).toBe(runs)
})

test('an agent of which nothing was heard for ten minutes is forgotten with the next output', () => {
  const matcher = matcherThatRead('Claude Code v2')
  vi.advanceTimersByTime(600_001)
  expect(matcher.pollStatus().isClaudeCode).toBe(true)
  matcher.processWithStatus(' ')
  expect(matcher.pollStatus()).toEqual({ status: 'idle', isClaudeCode: false })
})

test('only what can be seen counts as activity', () => {
  const matcher = matcherThatRead('Claude Code v2')
  expect(matcher.pollStatus().status).toBe('running')
  matcher.processWithStatus('\x1b[?25l\x1b[2K\r\n \x1b[?25h')
  expect(matcher.pollStatus().status).toBe('ready')
  matcher.processWithStatus('more')
  matcher.syncHash()
  expect(matcher.pollStatus().status).toBe('ready')
})

test('a hidden terminal reports rest at once and work when it lasts', () => {
  const { hooks } = DEFAULT_SETTINGS
  const status = new HiddenTerminalStatus()
  const poll = (settings = hooks) => {
    vi.advanceTimersByTime(500)
    return status.poll(settings)
  }
  const work = (settings = hooks) => {
    status.hear(`working ${Date.now()}`)
    return poll(settings)
  }
  status.hear('Claude Code v2')
  status.noteHidden()
  // For a while after the person left, and once more to take note of what was drawn until then.
  expect([poll(), poll(), poll()]).toEqual([null, null, null])
  expect(poll()).toBe('ready')
  expect([work(), work(), work(), work()]).toEqual([null, null, null, 'running'])
  expect(poll()).toBe('ready')
  const withoutReady = { ...hooks, claudeCode: { ...hooks.claudeCode, detectReady: false } }
  expect(poll(withoutReady)).toBe('idle')
  expect(work({ ...hooks, enabled: false })).toBeNull()
})

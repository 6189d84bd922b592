/*
 * Feeds pieces of terminal output to the matcher and to the status of a hidden terminal, and
 * checks what the following polls answer. The matcher keeps the agent it detected and the last
 * text seen from one chunk to the next, so the order of chunks and polls decides each result. Time
 * is faked throughout, since timeouts, cooldown and rest are all measured with Date.now().
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../../shared/records/settings'
import { HiddenTerminalStatus } from './hidden-status'
import { TerminalPatternMatcher } from './pattern-matcher'

// Comes before any matcher is made, because its constructor already reads the clock.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function matcherThatRead(...chunks: string[]): TerminalPatternMatcher {
  const matcher = new TerminalPatternMatcher()
  for (const chunk of chunks) matcher.processWithStatus(chunk)
  return matcher
}

// A start wins over an end in the same chunk, as ends are looked for only where no start is found.
// Drawing typical of Claude Code is tested before both, so "Thinking…" keeps it even beside
// another agent's name.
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

// The limit is 600,000 ms and is checked only when output comes in. The poll one millisecond past
// it therefore still says true, and a single blank is enough to forget the agent.
test('an agent of which nothing was heard for ten minutes is forgotten with the next output', () => {
  const matcher = matcherThatRead('Claude Code v2')
  vi.advanceTimersByTime(600_001)
  expect(matcher.pollStatus().isClaudeCode).toBe(true)
  matcher.processWithStatus(' ')
  expect(matcher.pollStatus()).toEqual({ status: 'idle', isClaudeCode: false })
})

// A chunk that leaves only white space once its control sequences are gone doesn't enter the
// buffer, so the hash stays the same.
test('only what can be seen counts as activity', () => {
  const matcher = matcherThatRead('Claude Code v2')
  expect(matcher.pollStatus().status).toBe('running')
  matcher.processWithStatus('\x1b[?25l\x1b[2K\r\n \x1b[?25h')
  expect(matcher.pollStatus().status).toBe('ready')
  matcher.processWithStatus('more')
  matcher.syncHash()
  expect(matcher.pollStatus().status).toBe('ready')
})

// Hidden at 0 ms: polls at 500 and 1000 fall into the cooldown, the one at 1500 only syncs the
// hash, and the one at 2000 reports.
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
  // What it prints comes twice a second, so there may be none of it between two polls.
  vi.advanceTimersByTime(450)
  status.hear('working')
  vi.advanceTimersByTime(50)
  // The polls come 50, 550 and 1050 ms after the last output. The first still reads running, which
  // is reported already; the second finds rest too early, and the third is past the 1000 ms.
  expect([status.poll(hooks), poll(), poll()]).toEqual([null, null, 'ready'])
  const withoutReady = { ...hooks, claudeCode: { ...hooks.claudeCode, detectReady: false } }
  expect(poll(withoutReady)).toBe('idle')
  expect(work({ ...hooks, enabled: false })).toBeNull()
})

/*
 * Pins down how a start command is split into what is stored and what is typed. Commands
 * understood whole come back in both fields without their conversation id and prompt; the rest are
 * stored untouched while only the agent's bare name is typed. All cases share the same aliases
 * through `resolveAlias`.
 */
import { describe, expect, test } from 'vitest'
import { commandAgent, decideAgentCommand, templateOpensInChat } from './agent-command'

const ID = '01234567-89ab-cdef-0123-456789ABCDEF'

/**
 * `a1` reaches `claude` in four steps and is understood; `a0` needs a fifth and isn't. `fix` and
 * `again` bring a prompt or a conversation of their own, so flags added behind them aren't
 * understood.
 */
const ALIASES: Record<string, string> = {
  cc: 'claude --dangerously-skip-permissions',
  fix: 'claude "fix it"',
  again: `codex resume ${ID}`,
  a1: 'a2',
  a2: 'a3',
  a3: 'a4',
  a4: 'claude',
  a0: 'a1',
}
const resolveAlias = (name: string) => ALIASES[name]

describe('a start command that is understood', () => {
  // `kept` is the expected text. An empty command yields the agent's name. Prefixes such as `cd
  // app &&` and quoted flag values stay as written, and `'do $5'` counts as a plain prompt because
  // single quotes prevent expansion; its double-quoted twin is in the next table.
  test.each<[agent: 'claude' | 'codex', command: string, kept: string]>([
    ['claude', '', 'claude'],
    ['codex', '', 'codex'],
    ['claude', `claude --resume ${ID} --model opus`, 'claude --model opus'],
    ['claude', `claude --session-id=${ID}`, 'claude'],
    ['claude', "cd app && FOO=1 claude --model opus 'fix it'", 'cd app && FOO=1 claude --model opus'],
    ['claude', 'claude --add-dir ../a ../b --verbose -- hello', 'claude --add-dir ../a ../b --verbose'],
    ['claude', 'claude --settings=\'{"a": 1}\' "go"', 'claude --settings=\'{"a": 1}\''],
    [
      'claude',
      'env A=1 B=2 /opt/bin/claude --model "opus plan"',
      'env A=1 B=2 /opt/bin/claude --model "opus plan"',
    ],
    ['codex', `codex -m o3 resume ${ID} --yolo`, 'codex -m o3 --yolo'],
    ['codex', `codex --resume=${ID}`, 'codex'],
    ['codex', "node /lib/codex.js -c a=b 'do $5'", 'node /lib/codex.js -c a=b'],
    ['codex', 'codex-aarch64-apple-darwin --full-auto', 'codex-aarch64-apple-darwin --full-auto'],
    ['codex', 'codex --no-daemon --approve-for-me "go"', 'codex --no-daemon --approve-for-me'],
    ['codex', 'codex --worktree --approve-for-me "go"', 'codex --approve-for-me'],
    ['claude', 'cc --model opus', 'cc --model opus'],
    ['claude', 'a1 --verbose', 'a1 --verbose'],
  ])('%s: %j', (agent, command, kept) => {
    // For an empty command the comparison falls back to the agent, so `claude` against `claude`
    // gives false; `claude --session-id=…` cut to `claude` gives true.
    expect(decideAgentCommand(command, agent, resolveAlias)).toEqual({
      storedCommand: kept,
      inputCommand: kept,
      recognized: true,
      confident: true,
      stripped: kept !== (command || agent),
    })
  })
})

describe('a command that is not understood whole leaves the bare name to type', () => {
  // `recognized` says whether the wanted agent was found at all: `claude -p hi` gives true though
  // it isn't understood, while `codex` where `claude` is wanted gives false.
  test.each<[agent: 'claude' | 'codex', command: string, recognized: boolean]>([
    ['claude', 'claude -p hi', true],
    ['claude', 'claude --continue', true],
    ['claude', 'claude --resume', true],
    ['claude', 'claude --resume my-name', true],
    ['claude', 'claude mcp list', true],
    ['claude', 'claude --model', true],
    ['claude', 'claude --model=', true],
    ['claude', 'claude --verbose=1', true],
    ['claude', 'claude --unknown-flag', true],
    ['claude', 'claude $(pick-model)', true],
    ['claude', 'claude --model opus | tee log', true],
    ['codex', 'node /lib/codex.js -c a=b "do $5"', true],
    ['claude', 'claude "half', true],
    ['codex', 'codex exec x', true],
    ['codex', 'codex agents', true],
    ['codex', 'codex resume', true],
    ['codex', 'codex --help', true],
    ['claude', 'fix --model opus', true],
    ['codex', 'again --yolo', true],
    ['claude', '$AGENT --model opus', false],
    ['claude', 'codex', false],
    ['claude', 'vim notes', false],
    ['claude', 'a0', false],
    ['claude', 'cd app &&', false],
  ])('%s: %j', (agent, command, recognized) => {
    expect(decideAgentCommand(command, agent, resolveAlias)).toEqual({
      storedCommand: command,
      inputCommand: agent,
      recognized,
      confident: false,
      stripped: false,
    })
  })
})

test('a template opens in the chat only when it starts an agent that has one', () => {
  expect(commandAgent('cd x && a1', resolveAlias)).toBe('claude')
  expect(commandAgent('a0', resolveAlias)).toBeNull()
  // `cc` resolves to `claude`. The two cases below each change one field of this one, and either
  // change is enough for false.
  expect(templateOpensInChat({ openIn: 'chat', command: 'cc' }, resolveAlias)).toBe(true)
  expect(templateOpensInChat({ openIn: 'terminal', command: 'cc' }, resolveAlias)).toBe(false)
  expect(templateOpensInChat({ openIn: 'chat', command: 'opencode' }, resolveAlias)).toBe(false)
})

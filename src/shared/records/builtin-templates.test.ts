import { expect, test } from 'vitest'
import { agentOfCommand, builtinTemplatesFor } from './builtin-templates'

test.each([
  ['claude --resume', 'claude'],
  ['  /opt/bin/codex\t--search', 'codex'],
  ['claude-dev', null],
  ['Claude', null],
  ['npx codex', null],
  [' ', null],
  [undefined, null],
])('the agent of %j is %s', (command, agent) => {
  expect(agentOfCommand(command)).toBe(agent)
})

test('a template of one’s own takes the place of the built-in one that starts the same agent', () => {
  const idsFor = (...commands: string[]) =>
    builtinTemplatesFor(commands.map(command => ({ id: command, name: command, command }))).map(
      ({ id }) => id,
    )
  expect(idsFor()).toEqual([
    'builtin-claude-code',
    'builtin-codex',
    'builtin-antigravity',
    'builtin-opencode',
  ])
  expect(idsFor('/usr/bin/opencode', 'claude --model opus', 'vim')).toEqual([
    'builtin-codex',
    'builtin-antigravity',
  ])
})

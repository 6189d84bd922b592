/*
 * Checks how a command line is matched to an agent, and how that match decides which built-in
 * templates remain.
 */
import { expect, test } from 'vitest'
import { AGENT_KINDS } from '../agents'
import { agentOfCommand, builtinTemplatesFor } from './builtin-templates'

// Only the first word counts, so "npx codex" is looked up as "npx".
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
  const agentsFor = (...commands: string[]) =>
    builtinTemplatesFor(commands.map(command => ({ id: command, name: command, command }))).map(
      ({ agent }) => agent,
    )
  expect(agentsFor()).toEqual(AGENT_KINDS)
  const others = AGENT_KINDS.filter(agent => agent !== 'opencode' && agent !== 'claude')
  // Path and arguments fall away, so two agents are covered; "vim" names none and removes nothing.
  expect(agentsFor('/usr/bin/opencode', 'claude --model opus', 'vim')).toEqual(others)
})

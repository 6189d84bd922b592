/*
 * Checks that `canResume` accepts an id only in the agent's own form, and refuses appended shell
 * text, a missing id or no agent.
 */
import { expect, test } from 'vitest'
import { canResume } from './agents'

const ID = '1C9F03AA-5b7e-4d0c-9a51-0c2f6a1d7e42'

test.each([
  ['claude', ID, true],
  ['opencode', 'ses_abc123', true],
  ['agy', 'ses_abc123', false],
  ['opencode', ID, false],
  ['codex', `${ID}; ls`, false],
  ['codex', undefined, false],
  [undefined, ID, false],
] as const)('%s can resume %s: %s', (agent, id, expected) => {
  expect(canResume(agent, id)).toBe(expected)
})

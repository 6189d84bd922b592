import { expect, test } from 'vitest'
import { startsAgent } from './starts-agent'

test.each([
  ['git pull && claude', true],
  ['cd ~/work; MODE=fast opencode --model x', true],
  ['ssh box -t claude --continue', true],
  ['tmux new -A -s work "cd app && codex"', true],
  ["bash -lc 'agy; exec bash'", true],
  ['docker run -it image /usr/local/bin/claude', true],
  ['c --yolo', true],
  ['cd claude && npm start', false],
  ['vim notes/claude', false],
  ['claude-notes', false],
  ['python3', false],
  ['', false],
])('%j starts an agent: %j', (line, expected) => {
  expect(startsAgent(line, name => (name === 'c' ? 'claude --verbose' : undefined))).toBe(expected)
})

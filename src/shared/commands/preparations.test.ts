/*
 * Checks which commands before a line's last one are kept for typing it again.
 */
import { expect, test } from 'vitest'
import { withPreparationsOnly } from './preparations'

// In "A=1 make deploy; codex" not every word is an assignment, so that whole command goes, "A=1"
// included.
test.each([
  ['claude --model opus', 'claude --model opus'],
  ['cd app && FOO=1 claude', 'cd app && FOO=1 claude'],
  ['git pull && claude', 'claude'],
  [
    'cd app && git stash; source .venv/bin/activate && claude',
    'cd app && source .venv/bin/activate && claude',
  ],
  ['A=1 B=2; export C="x y" && make deploy && codex', 'A=1 B=2; export C="x y" && codex'],
  ['A=1 make deploy; codex', 'codex'],
  ['cd app > log; cd "$HOME/my app"; codex', 'cd "$HOME/my app"; codex'],
  ["echo 'a; b' && claude", 'claude'],
])('%j is typed again as %j', (line, again) => {
  expect(withPreparationsOnly(line)).toBe(again)
})

/*
 * Tests two questions about a typed line: whether it starts an agent, and whether it also tells
 * that agent what to do. Both are asked with the same alias lookup, and both are expected to see
 * through wrappers such as ssh, tmux and "bash -lc", where the agent stands inside another
 * command's arguments.
 */
import { expect, test } from 'vitest'
import { givesTask, startsAgent } from './starts-agent'

/**
 * Only "c" has an expansion, so "c 'fix it'" must be read as claude with a task.
 */
const resolveAlias = (name: string) => (name === 'c' ? 'claude --verbose' : undefined)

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
  expect(startsAgent(line, resolveAlias)).toBe(expected)
})

// Input from a pipe or a file counts as a task, too, even with no words behind the agent's name.
test.each([
  "claude --permission-mode acceptEdits 'write the release notes'",
  'claude fix',
  "claude '- fix it'",
  "claude '…'; exit",
  'claude "$(cat task.md)"',
  'claude "$(<task.md)"',
  'claude < task.md',
  'cat task.md | claude',
  "claude -p '…'",
  "claude -c 'go on'",
  `claude --resume 01234567-89ab-cdef-0123-456789abcdef "what's next?"`,
  "claude --new-flag 'write it'",
  "claude --new-flag='write it'",
  'claude 2>errors.log fix',
  'codex exec fix',
  "codex -m o3 'fix it'",
  'codex resume --last fix',
  'opencode run fix',
  'opencode --prompt fix',
  'agy -i fix',
  "agy --prompt='fix it'",
  "c 'fix it'",
  "ssh box -t claude 'fix it'",
  `bash -lc "cd app && claude 'fix it'; exec bash"`,
])('%j gives an agent a task', line => expect(givesTask(line, resolveAlias)).toBe(true))

// These rows resemble tasks: "||" is no pipe into claude, "2>errors.log" sends output away, and
// 'release notes' names the conversation to resume.
test.each([
  'claude --model opus',
  'claude -c',
  "claude --append-system-prompt 'Be brief.' --allowedTools 'Bash(git log:*)' Edit --verbose",
  'claude --append-system-prompt "$(cat rules.md)"',
  "claude --resume 'release notes'",
  'claude --new-flag value',
  'claude 2>errors.log',
  'git pull || claude',
  "git commit -m 'before claude' && claude",
  'codex -i screen.png -c model="a b"',
  'codex resume 01234567-89ab-cdef-0123-456789abcdef',
  'codex resume --last',
  'opencode --continue',
  'opencode ~/app',
  'agy --model x',
  'ssh box -t claude',
  'tmux new -A -s work "cd app && codex"',
  'c --model opus',
  'npm run release',
])('%j gives none', line => expect(givesTask(line, resolveAlias)).toBe(false))

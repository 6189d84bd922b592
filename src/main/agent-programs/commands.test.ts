/*
 * Checks how command lines are read for two agents: whether one holds a conversation, and which
 * command would start it again. A last test covers the parsing of a process's open files.
 */
import { expect, test } from 'vitest'
import { isInteractiveAgy, resumableAgyCommand } from './agy/command'
import {
  isInteractiveOpencode,
  namedSession,
  opencodeArguments,
  resumableOpencodeCommand,
} from './opencode/command'
import { parseOpenFiles } from './processes/open-files'

test.each<[argv: string, interactive: boolean, command?: string]>([
  ['agy', true, 'agy'],
  ['/opt/bin/agy --model x --continue --yolo src', true, 'agy --model x --yolo'],
  ['node /opt/bin/agy --conversation 1 --add-dir /a --resume=2 -r 3', true, 'agy --add-dir /a'],
  ['agy --settings {"a":1}', true, 'agy'],
  ['agy --model a;reboot', true, 'agy'],
  ['agy --model', true, 'agy --model'],
  ['agy --model x --print=1', false],
  ['agy --model x mcp', false],
  ['node --inspect agy', false],
  ['vim agy', false],
])('%j holds an Antigravity conversation: %j', (argv, interactive, command) => {
  expect(isInteractiveAgy(argv)).toBe(interactive)
  // Rows without a command skip this check.
  if (command) expect(resumableAgyCommand(argv)).toBe(command)
})

// "run" ends a session's row as a subcommand, but not as the value of --agent. Behind --prompt the
// quoting is lost, so "run it & reboot --port 1" must vanish whole while "-m x" stays.
test.each<[argv: string, interactive: boolean, command?: string, session?: string]>([
  ['opencode', true, 'opencode'],
  ['opencode.exe /my/app', true, 'opencode'],
  ['bun /x/opencode -m a/b --session ses_1 -c /my/app', true, 'opencode -m a/b', 'ses_1'],
  ['opencode --session=ses_2 --port 80 run', false, undefined, 'ses_2'],
  ['opencode --agent run', true, 'opencode --agent run'],
  ['opencode -m x --prompt run it & reboot --port 1', true, 'opencode -m x'],
  ['opencode --prompt=show --help', true, 'opencode'],
  ['opencode -m x|y', true, 'opencode'],
  ['opencode -s nothing -s ses_1', true, 'opencode'],
  ['opencode --log-level=x -s', true, 'opencode --log-level=x'],
  ['opencode --version=1', false],
  ['opencode serve --stdio', false],
  ['node server.js opencode', false],
])('%j holds an OpenCode session: %j', (argv, interactive, command, session) => {
  expect(isInteractiveOpencode(argv)).toBe(interactive)
  if (command) expect(resumableOpencodeCommand(argv)).toBe(command)
  // A row that names no session expects null, even "-s nothing -s ses_1", where a valid id follows
  // an invalid one.
  expect(namedSession(opencodeArguments(argv) ?? [])).toBe(session ?? null)
})

test('the working folder is not among the open files', () => {
  // The escapes are literal text here: the two bytes \xc3\xa9 must be joined before decoding to
  // give one "é". The blank in "/a b.db" belongs to the path.
  expect(parseOpenFiles('p12\nfcwd\nn/my/\\xc3\\xa9t\\xc3\\xa9\nftxt\nn/bin/x\nf3\nn/a b.db\n')).toEqual({
    cwd: '/my/été',
    files: ['/bin/x', '/a b.db'],
  })
})

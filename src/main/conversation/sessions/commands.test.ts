import { expect, test, vi } from 'vitest'
import { type ChatCommand, terminalCommand } from '../../../shared/conversation/chat-command'
import type { RemoteCommands } from '../dependencies'
import { Commands } from './commands'

const command = (name: string, fields: Partial<ChatCommand> = {}): ChatCommand => ({
  name,
  description: '',
  source: 'builtin',
  ...fields,
})
const builtins = [
  command('config', { terminal: 'always' }),
  command('model', { terminal: 'bare' }),
  command('review', { terminal: 'always' }),
]

// A `bare` command needs the terminal only without arguments, on the same line or further down,
// while an `always` command needs it with them too. The `$` command of the same name stands first
// in the list and must not be taken for `/config`.
test.each([
  ['/model', '/model'],
  ['/model opus', null],
  ['/model\n\nopus', null],
  [' /config theme ', '/config'],
  ['/deploy', null],
  ['/gone', null],
  ['config', null],
  ['$config', null],
])('%s needs the terminal: %s', (text, expected) => {
  const commands = [
    command('config', { trigger: '$' }),
    command('deploy', { source: 'project' }),
    ...builtins,
  ]
  expect(terminalCommand(text, commands)).toBe(expected)
})

test('a session on another machine has that machine’s commands', async () => {
  const own = command('review', { source: 'project' })
  const names = (commands: readonly ChatCommand[]) =>
    commands.map(({ name, description }) => name || description)
  const listWith = async (read: RemoteCommands['read']) => {
    const commands = new Commands({
      session: () => ({ name: 'Far', remoteHost: 'me@build', cliToolName: 'claude' }),
      // Built-in commands come only when no folder is passed, so passing the far session's folder
      // would empty that part of the menu.
      listCommands: async (_, cwd) => (cwd === undefined ? builtins : []),
      remoteCommands: { read, cached: () => [command('old', { source: 'skill' })], waitMs: 20 },
    })
    return names(await commands.list('far'))
  }
  // The host's own `review` comes first and hides the built-in one, which would otherwise stand
  // last.
  expect(await listWith(async () => ({ commands: [own] }))).toEqual(['review', 'config', 'model'])
  // This read never settles, so the 20 ms wait runs out and the cached commands appear below the
  // notice.
  expect(await listWith(() => new Promise(() => {}))).toEqual([
    'Reading skills on build…',
    'old',
    'config',
    'model',
    'review',
  ])
  // A failed read counts as an empty list from the host, so the cached `old` is missing here.
  expect(await listWith(vi.fn().mockRejectedValue(new Error()))).toEqual([
    'Host skills unavailable.',
    'config',
    'model',
    'review',
  ])
})

/*
 * Compares whole results of readRemoteTarget, with null where the value must be refused.
 */
import { expect, test } from 'vitest'
import type { RemoteTarget } from '../../../shared/records/workspaces'
import { readRemoteTarget } from './target'

// A hostId of 65 characters, one too many, is only left out, whereas a bad cwd, command or tmux
// refuses everything. A valid tmux makes cwd and command disappear from the result.
test.each<[unknown, RemoteTarget | null]>([
  [{ host: ' build ', cwd: ' ~ ', command: ' ', conversation: { id: 'x' } }, { host: 'build' }],
  [
    { host: 'a@b@c', hostId: 'x'.repeat(65), cwd: ' ~/a b ' },
    { host: 'a@b@c', cwd: '~/a b' },
  ],
  [
    { host: 'a', cwd: '/x', command: 'y', tmux: { socket: 'default', name: 'n', more: 1 } },
    { host: 'a', tmux: { socket: 'default', name: 'n' } },
  ],
  [{ host: '-oProxyCommand=x' }, null],
  [{ host: 'a', cwd: 'x\ny' }, null],
  [{ host: 'a', command: 'x'.repeat(4097) }, null],
  [{ host: 'a', tmux: { socket: 'other', name: 'n' } }, null],
  [{ host: 'a', tmux: { socket: 'default', name: 'a;b' } }, null],
  ['build', null],
])('reads the target %j', (value, target) => {
  expect(readRemoteTarget(value)).toEqual(target)
})

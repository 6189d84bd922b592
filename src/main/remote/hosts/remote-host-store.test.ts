/*
 * Tests the list of saved hosts and what is built on it: choosing the host of a new session,
 * withholding tmux sessions already shown, and offering names from an ssh configuration. Each test
 * gets a fresh `RemoteHostStore` over a single variable, `stored`, which a test may also fill by
 * hand to play a damaged file. `told` collects each list that the store announces.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import type { RemoteHost } from '../../../shared/remote/hosts'
import { heldTmuxSessions, resolveNewSessionHost } from './new-session-host'
import { RemoteHostStore } from './remote-host-store'
import { importableAliases, sshConfigHosts } from './ssh-config'

let stored: unknown
let told: RemoteHost[][]
let hosts: RemoteHostStore
beforeEach(() => {
  stored = undefined
  told = []
  // Ignores the key, so whatever the store saves last is the whole of `stored`.
  const store = {
    get: () => stored,
    set: (_key: string, value: unknown) => {
      stored = value
    },
  }
  hosts = new RemoteHostStore(store as never, list => told.push(list))
})

const BUILD = { name: 'Build box', target: 'me@build:2222' }

describe('a saved host', () => {
  test('is stored tidily, told to everybody, and keeps what a change leaves out', () => {
    // The given id is replaced, runs of blanks in the name become one space, and a folder of "~"
    // isn't kept, as the expected host shows.
    const added = hosts.add({ ...BUILD, name: ' Build \t box ', defaultCwd: ' ~ ', id: 'mine' }, 5, 'api')
    expect(added).toEqual({
      ok: true,
      host: { ...BUILD, id: expect.any(String), enabled: true, createdAt: 5, addedBy: 'api' },
    })
    const { id } = hosts.list()[0]!
    expect(hosts.update(id, { enabled: false, claudeAccount: { mode: 'fixed', name: 'work' } }, 7)).toEqual({
      ok: true,
      host: {
        ...BUILD,
        id,
        enabled: false,
        claudeAccount: { mode: 'fixed', name: 'work' },
        createdAt: 5,
        updatedAt: 7,
        addedBy: 'api',
      },
    })
    // A host may take its own name in other capitals; `name_taken` is for the names of others.
    expect(hosts.update(id, { name: 'build BOX' })).toMatchObject({ ok: true, host: { enabled: false } })
    expect(told).toHaveLength(3)
    // The entries are evaluated in order, so `told.at(-1)` is the list after the removal, now
    // empty.
    expect([hosts.remove('other'), hosts.remove(id), told.at(-1)]).toEqual([false, true, []])
  })

  // Each change spoils one field of a host that would else be accepted. "build BOX" collides with
  // "Build box", as capitals don't count, and ssh would read a target with a leading dash as an
  // option.
  test.each<[object, string]>([
    [{ name: '' }, 'bad_name'],
    [{ name: 'two\nlines' }, 'bad_name'],
    [{ name: 'build BOX' }, 'name_taken'],
    [{ target: '-oProxyCommand=x' }, 'bad_target'],
    [{ target: 'build:0' }, 'bad_target'],
    [{ target: '::1:22' }, 'bad_target'],
    [{ defaultCwd: 'a\nb' }, 'bad_cwd'],
    [{ claudeAccount: { mode: 'fixed', name: 'a b' } }, 'bad_account'],
    [{ claudeAccount: 'work' }, 'bad_account'],
  ])('%j is refused', (change, error) => {
    hosts.add(BUILD)
    expect(hosts.add({ name: 'Other', target: 'other', ...change })).toEqual({ ok: false, error })
    // Only the first `add` was announced; a refused one tells nobody.
    expect(told).toHaveLength(1)
  })

  test('is read from a damaged list, as far as it can be used', () => {
    const host = { id: 'a', name: 'A', target: 'a' }
    // The second "a" falls to its repeated id, "b" to its target, and null is skipped. "c" stays
    // although its name is a repeat, and a missing `enabled` reads as true.
    stored = [
      host,
      { ...host, name: 'Again' },
      { ...host, id: 'b', target: '-x' },
      null,
      { ...host, id: 'c' },
    ]
    expect(hosts.list().map(({ id, name, enabled }) => [id, name, enabled])).toEqual([
      ['a', 'A', true],
      ['c', 'A', true],
    ])
    // Of 60 stored hosts 50 are read. At that limit adding is refused, while a change to an
    // existing host still works.
    stored = Array.from({ length: 60 }, (_, index) => ({ ...host, id: `${index}`, name: `${index}` }))
    expect(hosts.list()).toHaveLength(50)
    expect(hosts.add(BUILD)).toEqual({ ok: false, error: 'too_many' })
    expect(hosts.update('0', { enabled: false }).ok).toBe(true)
  })
})

test('a new session finds its host by id, name or address, or calls ssh with the text', () => {
  hosts.add({ ...BUILD, defaultCwd: '~/code' })
  hosts.add({ name: 'Off', target: 'off', enabled: false })
  const [{ id }] = hosts.list() as [RemoteHost]
  const found = { ok: true, host: 'ssh://me@build:2222', hostId: id, defaultCwd: '~/code' }
  // `host` may hold an id, a name in any capitals with blanks around it, or the full address; all
  // lead to the same saved host.
  for (const request of [
    { hostId: id },
    { host: id },
    { host: ' build BOX ' },
    { host: 'ssh://me@build:2222' },
  ]) {
    expect(resolveNewSessionHost(hosts, request)).toMatchObject(found)
  }
  // A saved host that is switched off is refused, not handed to ssh as plain text.
  expect(resolveNewSessionHost(hosts, { host: 'off' })).toEqual({ ok: false, error: 'host_disabled' })
  expect(resolveNewSessionHost(hosts, { host: ' you@there ' })).toEqual({ ok: true, host: 'you@there' })
  for (const request of [{ hostId: 'gone' }, {}]) {
    expect(resolveNewSessionHost(hosts, request)).toEqual({ ok: false, error: 'unknown_host' })
  }
})

test('on whatever name a host is asked, it offers no session that Orvane has begun', () => {
  const tmux = { socket: 'default' as const, name: 'work' }
  const sessions = [
    { id: '1234-5678-9', remote: { host: 'build' } },
    { id: 'b', remote: { host: 'build', tmux } },
  ] as TerminalSession[]
  const workspaces = [{ id: 'w', sessions }] as Workspace[]
  const own = { socket: 'orvane', name: 'orva-12345678' }
  expect(heldTmuxSessions(workspaces, 'build')).toEqual([own, tmux])
  // Under another address the session "work" is no longer withheld, since its name could belong to
  // a different machine. The one named from the session's id still is.
  expect(heldTmuxSessions(workspaces, 'me@10.0.0.1')).toEqual([own])
})

test('names of the ssh configuration are offered until they are hosts', () => {
  // Patterns, negated names and comments give no names, the keyword may be in capitals, a Windows
  // line end does no harm, and the second "gpu" is dropped.
  const config =
    'Host gpu  build *.lab !bad # none\r\n  HostName 10.0.0.1\n host=x\n#Host no\nHOST gpu mini\nMatch host m\n'
  expect(sshConfigHosts(config)).toEqual(['gpu', 'build', 'mini'])
  // "build" is withheld because a host has it as target; that the host is called "Any" doesn't
  // matter.
  hosts.add({ name: 'Any', target: 'build' })
  expect(importableAliases(sshConfigHosts(config), hosts.list())).toEqual(['gpu', 'mini'])
})

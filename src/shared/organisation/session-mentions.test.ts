/*
 * Pins which sessions can be mentioned in a message, in what order, and how a mention is written
 * and read back. Two small workspaces and a set of relations around the session "me" are shared by
 * the tests that list sessions. The name tests fill the session catalog first, because
 * mentionNameFor looks the reference up there.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../records/workspaces'
import type { SessionRelation } from './relations'
import { mentionNameFor, setSessionCatalog } from './session-catalog'
import { addableSessions, sessionMentionsFor, sessionMentionText } from './session-mentions'

const workspaceOf = (name: string, ...sessions: string[]) =>
  ({ id: name, name, sessions: sessions.map(id => ({ id, name: `Name ${id}` })) }) as unknown as Workspace
const workspaces = [workspaceOf('Shop', 'me', 'p', 's', 'c', 't'), workspaceOf('Mail', 'o', 'v', 'x')]
const opened = (from: string, to: string): SessionRelation => ({ from, to, kind: 'opened', at: 0 })
const relations: SessionRelation[] = [
  opened('p', 'me'),
  opened('p', 's'),
  opened('me', 'c'),
  { ...opened('me', 't'), anchor: { turnTs: null } },
  opened('me', 'o'),
  { from: 'x', to: 'o', kind: 'manual', at: 1 },
]

// The hand-made pair puts o under x, so o is merely "also" for me although me opened it. The
// viewed "gone" is in no workspace, and c keeps its earlier place as a related session. The
// anchored t is not offered at all.
test('offers related sessions, then those viewed recently, then the others', () => {
  const search = { relations, sessionId: 'me', workspaces, viewedIds: ['gone', 'v', 'c'] }
  const mentions = sessionMentionsFor(search)
  expect(mentions.map(({ id, relation }) => (relation ? `${id} ${relation}` : id))).toEqual([
    'c below',
    's beside',
    'p above',
    'o also',
    'v',
    'x',
  ])
  // The limit counts matches: o, v and x all fit the query, and the first two remain.
  expect(sessionMentionsFor({ ...search, query: ' MAIL  name ', limit: 2 }).map(({ id }) => id)).toEqual([
    'o',
    'v',
  ])
})

// Length counts graphemes, so 60 joined emoji stay whole. The last name has 61 characters: it is
// cut to 59, loses the space now at its end, and gets the ellipsis after 58.
test.each([
  ['  two\n words ', 'two words'],
  ['  ', 'session'],
  ['👩‍💻'.repeat(60), '👩‍💻'.repeat(60)],
  [`${'x'.repeat(58)} yz`, `${'x'.repeat(58)}…`],
])('mentions "%s"', (name, shown) => {
  const id = '1c9f03aa-5b7e-4d0c'
  expect(sessionMentionText({ id, name })).toBe(`${shown} (orvane://session/1c9f03aa)`)
  setSessionCatalog({
    workspaces: [{ ...workspaceOf('w', id), sessions: [{ id, name }] } as unknown as Workspace],
    relations: [],
  })
  expect(mentionNameFor('1C9F03AA')).toBe(shown)
})

// A full id still finds its session, even though its first eight characters fit two.
test('names nobody for the beginning of two ids', () => {
  setSessionCatalog({ workspaces: [workspaceOf('w', 'aaaaaaaa-1', 'aaaaaaaa-2')], relations: [] })
  expect(mentionNameFor('aaaaaaaa')).toBeNull()
  expect(mentionNameFor('aaaaaaaa-2')).toBe('Name aaaaaaaa-2')
})

// Here t is offered, since just the session itself, the given related ids and the query leave
// anything out.
test('offers every session that is not related yet', () => {
  const found = (query: string) =>
    addableSessions(workspaces, 'me', new Set(['o']), query).map(it => it.session.id)
  expect(found(' mail ')).toEqual(['v', 'x'])
  expect(found('')).toEqual(['p', 's', 'c', 't', 'v', 'x'])
})

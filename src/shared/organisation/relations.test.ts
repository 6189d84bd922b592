/*
 * Covers which sessions lists leave out, from the relations and the hidden flag through to the
 * filtered workspaces, and how role and name settle whether a session is for talking.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../records/workspaces'
import { type SessionRelation, unlistedSessionIds, withoutThreadSessions } from './relations'
import { isTalkSession } from './talk-sessions'

/**
 * The object's presence is what marks a fork, so a null turnTs still counts.
 */
const anchor = { turnTs: null }
/**
 * Only the first pair makes a reply thread: the others each break one condition, with no anchor, a
 * manual kind or a dismissal.
 */
const relations: SessionRelation[] = [
  { from: 'a', to: 'thread', kind: 'opened', at: 0, anchor },
  { from: 'a', to: 'opened', kind: 'opened', at: 0 },
  { from: 'a', to: 'tied', kind: 'manual', at: 0, anchor },
  { from: 'a', to: 'removed', kind: 'opened', at: 0, anchor, dismissed: true },
]

test('lists leave out reply threads and background sessions, but not what is on screen', () => {
  const ids = ['thread', 'opened', 'tied', 'removed', 'cron']
  const workspace = { id: 'w', sessions: ids.map(id => ({ id, hidden: id === 'cron' })) }
  const other = { id: 'x', sessions: [{ id: 'opened' }] }
  const workspaces = [workspace, other] as unknown as Workspace[]

  const unlisted = unlistedSessionIds(relations, workspaces)
  expect([...unlisted]).toEqual(['thread', 'cron'])

  // Being on screen keeps thread in the list although it is unlisted, so only cron goes. A
  // workspace that loses nothing is returned as the same object.
  const [listed, unchanged] = withoutThreadSessions(workspaces, unlisted, ['thread'])
  expect(listed!.sessions.map(session => session.id)).toEqual(['thread', 'opened', 'tied', 'removed'])
  expect(unchanged).toBe(other)
})

test('a role decides whether a session is for talking in; without one its name does', () => {
  expect(isTalkSession({ name: ' 대화: plans' })).toBe(true)
  expect(isTalkSession({ name: '대화: plans', role: 'work' })).toBe(false)
  expect(isTalkSession({ name: 'plans', role: 'talk' })).toBe(true)
})

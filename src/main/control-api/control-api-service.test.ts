/*
 * Tests the control API service as a whole. `startService` gives the service with its store and
 * the list of events it tells, and takes replacements for single dependencies. Most cases put
 * workspaces straight into the store, call one part of the service, then check the answer, the
 * stored records and the events. Where a terminal has to exist, `openShell` opens one and its id
 * serves as the session's id.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type { Workspace } from '../../shared/records/workspaces'
import { startService } from './test-service'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
// One test below runs on fake timers. The real ones come back even if it fails, as the tests that
// wait for a terminal need them.
afterEach(() => void vi.useRealTimers())

/**
 * `workspace('a')` is named 'A', lies at '/home/a' and holds one session 'a1'. `fields` comes last
 * and so replaces any of this, the sessions included.
 */
function workspace(id: string, fields: Partial<Workspace> = {}): Workspace {
  const session = { id: `${id}1`, name: `Session of ${id}`, cwd: `/home/${id}`, type: 'regular' as const }
  return { id, name: id.toUpperCase(), path: `/home/${id}`, createdAt: 0, sessions: [session], ...fields }
}

test('the first who works in a session marks it, and looking leaves no mark', async () => {
  const { service, store, events } = startService()
  store.set('workspaces', [workspace('a'), workspace('b')])
  const { descriptions, listings, screens, aiControl } = service
  expect(descriptions.getSession('a1')).toMatchObject({ state: 'starting', aiControlled: false })
  // Answers come in the order asked for, and the unknown 'gone' is left out rather than refused.
  expect(await listings.peekSessions(['b1', 'gone', 'a1'])).toMatchObject([
    { sessionId: 'b1', lastOutputAt: 0 },
    { sessionId: 'a1' },
  ])
  // Without a scope only marked sessions are listed, so an empty list shows that neither
  // describing nor peeking has marked one.
  expect([listings.listSessions(), events]).toEqual([[], []])

  await screens.readOutput('a1', { client: 'first' })
  // The mark stays with 'first', and this second reading tells no event: three readings, two
  // events. A reader that gives no name is marked as 'api'.
  await screens.readOutput('a1', { client: 'second' })
  await screens.readOutput('b1')
  expect(listings.listSessions().map(({ controlledBy }) => controlledBy)).toEqual(['first', 'api'])
  expect(events).toMatchObject([
    { type: 'updated', workspaceId: 'a', session: { aiControl: { client: 'first' } } },
    { type: 'updated', workspaceId: 'b' },
  ])
  // The answer says whether there was a mark to remove, so the second call gives false.
  expect([aiControl.clearAiControl('a1'), aiControl.clearAiControl('a1')]).toEqual([true, false])
  expect(() => aiControl.releaseSession('gone')).toThrow('No session with id gone. It may have been closed.')
})

test('sessions and workspaces are found by what they are', () => {
  const activity = vi.fn(() => ({ state: 'waiting' as const }))
  // The mocked reading stands in for the agents' states and lets the test count how often they are
  // read.
  const { service, store } = startService({
    activities: { read: activity, ownState: () => null, restsSince: () => 0 },
  })
  const [session] = workspace('a').sessions
  store.set('workspaces', [
    workspace('a', { sessions: [{ ...session!, role: 'lead', tags: ['Urgent'] }], isHome: true }),
    workspace('b', { parentWorkspaceId: 'a', branchName: 'next' }),
  ])
  const found = (filter: object) =>
    service.listings.listSessions({ scope: 'all', ...filter }).map(({ id }) => id)
  expect(found({})).toEqual(['a1', 'b1'])
  // Whoever looks at a screen reads all of it.
  expect(activity).toHaveBeenCalledTimes(2)
  // Spaces around the query and upper case don't matter: ' /HOME/B ' finds b1 by its folder
  // '/home/b'.
  expect(found({ query: ' /HOME/B ' })).toEqual(['b1'])
  // Tags are compared without regard to case, so 'urgent' finds the session tagged 'Urgent'.
  expect(found({ role: 'lead', tag: 'urgent' })).toEqual(['a1'])
  expect(found({ role: 'work' })).toEqual([])
  // `isHome` makes the first a home, and a parent workspace makes the second a worktree.
  expect(service.listings.listWorkspaces().map(({ kind }) => kind)).toEqual(['home', 'worktree'])
  expect(service.listings.listWorkspaces('b')).toMatchObject([{ branchName: 'next', registeredBy: 'user' }])
})

test('a closed session leaves nothing behind but what its successor takes over', async () => {
  const forgotten = vi.fn()
  const { service, store, events, relations, host, openShell } = startService({
    // Describing the session inside the callback proves the order: it would throw if the session
    // had already left the store.
    forgetSession: id => forgotten(id, service.descriptions.getSession(id).name),
  })
  const id = await openShell()
  store.set('workspaces', [...store.get('workspaces')!, workspace('a'), workspace('b')])
  relations.add('a1', id)
  // Both refusals must come before any change, which the terminal and the relation still being
  // there confirm.
  expect(() => service.closeSession(id, id)).toThrow('handTo must be a different session.')
  expect(() => service.closeSession(id, 'gone')).toThrow('No session with id gone.')
  expect([host.hasTerminal(id), relations.list()]).toMatchObject([true, [{ to: id }]])

  // Emptied in place, because the service goes on adding to this same array. Only what the closing
  // tells is left to check.
  events.length = 0
  // The one relation, from a1 to the closed session, now leads from a1 to b1, hence 1.
  expect(service.closeSession(id, 'b1')).toEqual({ handedOver: 1 })
  expect(forgotten).toHaveBeenCalledExactlyOnceWith(id, 'AI Terminal')
  expect(host.hasTerminal(id)).toBe(false)
  expect(relations.list()).toMatchObject([{ from: 'a1', to: 'b1' }])
  expect(events).toEqual([{ type: 'closed', workspaceId: 'w', sessionId: id }])
  expect(() => service.closeSession(id)).toThrow('It may have been closed.')
})

test('what the person has written in a memo isn’t deleted by an agent', () => {
  const { service, store } = startService()
  const [session] = workspace('a').sessions
  // The memo itself is blank, but one of its pages has words, and that is enough to refuse.
  store.set('workspaces', [
    workspace('a', { sessions: [{ ...session!, memo: ' ', memoPages: ['Ask Ann'] }] }),
  ])
  expect(() => service.closeForClient('a1')).toThrow('release_session')
  // With nothing but a space left the session may be closed, though no terminal was ever opened
  // for it.
  store.set('workspaces', [workspace('a', { sessions: [{ ...session!, memo: ' ' }] })])
  service.closeForClient('a1')
  expect(store.get('workspaces')![0]!.sessions).toEqual([])
})

test('lists tell a memo’s first line, and whoever describes one session all of it', () => {
  const { service, store } = startService()
  const [session] = workspace('a').sessions
  // Starts with an empty line, which the list skips: its row shows 'Ask Ann', the first line with
  // words.
  const memo = '\nAsk Ann\nabout the logs'
  store.set('workspaces', [workspace('a', { sessions: [{ ...session!, memo, memoPages: ['Later'] }] })])
  const [row] = service.listings.listSessions({ scope: 'all' })
  expect(row).toMatchObject({ memo: 'Ask Ann' })
  expect(row).not.toHaveProperty('memoPages')
  // In the full description the memo itself is the first page, followed by the stored ones.
  expect(service.descriptions.getSession('a1')).toMatchObject({ memo, memoPages: [memo, 'Later'] })
})

test('a background session that is brought to the front is hidden no longer', () => {
  const { service, store, events } = startService()
  const [session] = workspace('a').sessions
  // Workspace b is there so that the ids can be seen to come from hidden sessions only.
  store.set('workspaces', [workspace('a', { sessions: [{ ...session!, hidden: true }] }), workspace('b')])
  expect(service.hiddenSessionIds()).toEqual(['a1'])
  const terminal = { command: 'claude' }
  expect(service.focusSession('a1', { client: 'me', terminal })).toMatchObject({ controlledBy: 'me' })
  expect(service.hiddenSessionIds()).toEqual([])
  // Only the last event is compared, as marking and revealing the session come before the notice.
  // The terminal is passed on unchanged.
  expect(events.at(-1)).toEqual({ type: 'focus', workspaceId: 'a', sessionId: 'a1', terminal })
})

test('a workspace for an agent’s sessions goes away with the last one, unless it has worktrees', () => {
  const { service, store, events } = startService()
  const aiRegistration = { client: 'me', since: 0 }
  const ephemeral = { sessions: [], aiRegistration: { ...aiRegistration, ephemeral: true } }
  // One workspace for each case: 'spent' is empty and may go, 'used' has a session, 'parent' has
  // the worktree 'tree', and 'lasting' is registered by an agent but not ephemeral.
  store.set('workspaces', [
    workspace('spent', ephemeral),
    workspace('used', { ...ephemeral, sessions: workspace('used').sessions }),
    workspace('parent', ephemeral),
    workspace('tree', { sessions: [], parentWorkspaceId: 'parent' }),
    workspace('lasting', { sessions: [], aiRegistration }),
  ])
  service.workspaces.pruneSpentEphemeral()
  expect(store.get('workspaces')!.map(({ id }) => id)).toEqual(['used', 'parent', 'tree', 'lasting'])
  expect(events).toEqual([{ type: 'workspaceRemoved', workspaceId: 'spent' }])
})

test('who opens sessions is an orchestrator while it is heard of', () => {
  // Comes before the service starts, so all its times and timers run on the fake clock.
  vi.useFakeTimers()
  const { service, store } = startService()
  store.set('workspaces', [workspace('a'), workspace('b')])
  const { orchestrators, descriptions } = service
  // A session that is recorded as opening itself doesn't become an orchestrator, nor does it count
  // later.
  orchestrators.recordOpened('a1', 'a1', 'me')
  expect(descriptions.getSession('a1').orchestrator).toBeNull()
  orchestrators.recordOpened('a1', 'b1', 'me')
  vi.advanceTimersByTime(29 * 60_000)
  // Being heard of starts the time anew. The check 30 minutes later is 59 after the opening and
  // still finds the orchestrator; 2 minutes more make 32 since the call, and it is one no longer.
  orchestrators.noteCaller('a1')
  vi.advanceTimersByTime(30 * 60_000)
  expect(descriptions.getSession('a1').orchestrator).toMatchObject({ client: 'me', openedCount: 1 })
  vi.advanceTimersByTime(2 * 60_000)
  expect(descriptions.getSession('a1').orchestrator).toBeNull()
  // Who opened a session is remembered beyond the orchestrator's time, until that session is
  // forgotten.
  expect(descriptions.getSession('b1').openedBy).toBe('a1')
  // Once the time has run out, no timer may be left behind.
  expect(vi.getTimerCount()).toBe(0)
  service.orchestrators.forget('b1')
  expect(descriptions.getSession('b1').openedBy).toBeNull()
})

// Each row pairs what the reading gives with the code that callers get for it.
test.each([
  [{ agent: null }, 'no_conversation'],
  [{ agent: 'claude', unavailable: 'not-found' }, 'conversation_not_found'],
  [{ agent: 'claude', unavailable: 'read-failed' }, 'read_failed'],
])('a conversation that can’t be read (%j) is refused', async (reading, code) => {
  const conversationSnapshot = vi.fn().mockResolvedValue(reading)
  const { service, store } = startService({ conversationSnapshot })
  store.set('workspaces', [workspace('a')])
  // A limit of 0 is refused as a bad request, whereas 500 is lowered to 200 and goes through to
  // the reading.
  await expect(service.turns.readTurns('a1', { limit: 0 })).rejects.toMatchObject({ code: 'bad_request' })
  await expect(service.turns.readTurns('a1', { limit: 500 })).rejects.toMatchObject({ code })
  expect(conversationSnapshot).toHaveBeenCalledWith('a1', 200)
})

test('loops are told with what became of their terminals', async () => {
  // Each project is named for its case: one without a session, one whose terminal runs and one
  // whose terminal has ended.
  const projects = ['none', 'running', 'ended'].map(id => ({
    id,
    name: id,
    path: `/${id}`,
    sourceWorkspaceId: id,
    createdAt: 0,
  }))
  // Filled only after the service has started. `loops` builds its answer at each call, so the ids
  // are seen all the same.
  const ids = new Map<string, string>()
  const { service, host, mirror, openShell } = startService({
    loops: () => ({
      projects,
      sessions: [...ids].map(([loopProjectId, terminalId]) => ({
        id: loopProjectId,
        loopProjectId,
        terminalId,
        cliToolName: 'claude',
        status: 'running',
        statusSince: 0,
        loopCount: 3,
        lastLoopAt: 1000,
        recentLoops: [],
        startedAt: 0,
      })),
    }),
  })
  ids.set('running', await openShell()).set('ended', await openShell())
  // The shell ends by itself here, and the mirror learns of it some time later, hence the waiting.
  host.writeInput(ids.get('ended')!, 'exit\r')
  await eventually(() => expect(mirror.hasExited(ids.get('ended')!)).toBe(true))
  // Both records still say 'running'. Only `running` in the answer tells them apart, as it follows
  // the terminal and not the recorded status.
  const counted = { status: 'running', loopCount: 3, lastLoopAt: '1970-01-01T00:00:01.000Z' }
  expect(service.overviews.listLoops().projects).toEqual([
    { id: 'none', name: 'none', cwd: '/none', running: false, status: null, loopCount: 0, lastLoopAt: null },
    { id: 'running', name: 'running', cwd: '/running', running: true, ...counted },
    { id: 'ended', name: 'ended', cwd: '/ended', running: false, ...counted },
  ])
})

test('usage is told with its times', () => {
  const { service } = startService({
    usage: () => ({ claude: { contextPercent: 5, updatedAt: 1000 } }),
  })
  const updatedAt = '1970-01-01T00:00:01.000Z'
  // 1000 milliseconds become one second past the epoch. The context's percentage is left out, and
  // a tool without data is null.
  expect(service.overviews.getUsage()).toEqual({ claude: { updatedAt }, codex: null, updatedAt })
})

test('a long conversation is read as far as an agent can take it in, or whole', async () => {
  // Thirty turns of 4000 characters make 120,000, three times what is allowed. Ten would already
  // be too many with the JSON around them.
  const turns = Array.from({ length: 30 }, (_, index) => ({
    role: 'assistant' as const,
    ts: null,
    parts: [{ kind: 'text' as const, text: `${index}`.padStart(4000) }],
  }))
  const reading = { agent: 'claude', turns, totalTurns: 30, truncated: false, working: false }
  const { service, store } = startService({ conversationSnapshot: async () => reading })
  store.set('workspaces', [workspace('a')])
  const read = await service.turns.readTurns('a1')
  expect(JSON.stringify(read, null, 1).length).toBeLessThanOrEqual(40_000)
  // The cut is made at the old end: the newest turn is still there, word for word.
  expect([read.truncated, read.turns.at(-1)]).toEqual([true, turns.at(-1)])
  expect(await service.turns.readTurns('a1', { full: true })).toMatchObject({ truncated: false, turns })
})

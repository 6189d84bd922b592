/*
 * Checks what is asked before a session ends, what ends with it and which session the window shows
 * afterwards. The first test calls the question's builder directly, without a window. The others
 * put workspaces into the shared model, give the fake window its answers, run one of the two end
 * handlers and read the model again. Where the order or absence of requests matters, they look at
 * the recorded calls, so a change in what the handlers ask can break a test although the model
 * ends up the same.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { SessionRelation } from '../../../../shared/organisation/relations'
import { onTerminalKilled } from '../../terminal/page-events'
import { changeModel, readModel } from '../model'
import { useSessionTabState } from '../tabs/session-tabs'
import { openTestWindow, testWorkspace } from '../test-window'
import { endChoice, endSessionPrompt } from './end-prompt'
import { handleCloseSession, handleRemoveSession } from './end-sessions'

vi.mock('../session-view/input-focus')

afterEach(() => vi.unstubAllGlobals())

/**
 * With these answers nothing runs and no session is under another, so no question comes up. Tests
 * that need one spread this object and replace single answers.
 */
const answers = {
  killTerminal: () => undefined,
  removeSession: () => true,
  hasRunningProcess: () => false,
  getSessionRelations: (): SessionRelation[] => [],
}

test('asks only when something would be lost, and names what is under the session', () => {
  expect(endSessionPrompt('a', [], false)).toBeNull()
  expect(endSessionPrompt('a', [], true)?.buttons).toEqual(['Cancel', 'Terminate'])

  // Five names are written out and the rest counted, 7 - 5 = 2. The last button counts the session
  // itself too, 7 + 1 = 8.
  const seven = endSessionPrompt('a', ['1', '2', '3', '4', '5', '6', '7'], true)!
  expect(seven.message).toBe('End “a”?')
  expect(seven.buttons).toEqual(['Cancel', 'End This Only', 'End All 8'])
  expect(seven.detail!.split('\n')).toEqual([
    '7 sessions sit under it:',
    ...['1', '2', '3', '4', '5'].map(name => `• ${name}`),
    '…and 2 more',
    '',
    'End This Only leaves them running.',
    'End All stops whatever runs in them too.',
    'Its running processes will be terminated.',
  ])
  const memos = endSessionPrompt('a', ['1', '2'], false, { own: true, below: 1 })!
  expect(memos.detail!.split('\n').slice(-2)).toEqual([
    'End All deletes 1 memo there.',
    'Its memo will be deleted.',
  ])
  // The numbers are button indexes. -1 and 3 lie outside the three buttons and count as
  // cancelling, so nothing ends without a real press.
  expect([-1, 0, 1, 2, 3].map(response => endChoice(seven, response))).toEqual([
    'cancel',
    'cancel',
    'this',
    'all',
    'cancel',
  ])
})

test.each([
  ['the one before it in its workspace', 'neighbor', 'b', 'a'],
  ['the one after it when it was the first', 'neighbor', 'a', 'b'],
  ['the tab that takes its place', 'tab', 'b', 'x'],
  ['the one viewed before it, also in another workspace', 'recent', 'b', 'x'],
] as const)('an ended session gives way to %s', async (_, landing, ending, next) => {
  // The list starts with the ending session and one that is in no workspace. The 'recent' case has
  // to pass over both to reach x.
  openTestWindow({ ...answers, getRecentSessions: () => [ending, 'gone', 'x', 'c'] })
  useSessionTabState.setState({ ids: ['a', 'b', 'x'], activeId: null, previewIds: [] })
  changeModel({
    workspaces: [testWorkspace('w', ['a', 'b', 'c']), testWorkspace('other', ['x'])],
    activeWorkspaceId: 'w',
    activeSessionId: ending,
  })
  await handleRemoveSession('w', ending, false, landing)
  expect(readModel().activeSessionId).toBe(next)
  // x lives in the other workspace, so the active workspace has to move along with the session.
  expect(readModel().activeWorkspaceId).toBe(next === 'x' ? 'other' : 'w')
})

test('of two sessions that end at once, neither gives way to the other', async () => {
  openTestWindow(answers)
  changeModel({
    workspaces: [testWorkspace('w', ['a', 'b', 'c'])],
    activeWorkspaceId: 'w',
    activeSessionId: 'b',
  })
  // Alone, b would give way to a, the one before it. Both are ending here before either has
  // finished, so a is left out and c remains.
  await Promise.all([handleRemoveSession('w', 'b'), handleRemoveSession('w', 'a')])
  expect(readModel().activeSessionId).toBe('c')
})

test('asks once however often it is pressed, and a cancelled question ends nothing', async () => {
  const { calls } = openTestWindow({
    ...answers,
    hasRunningProcess: () => true,
    showMessageBox: () => ({ response: 0 }),
  })
  changeModel({ workspaces: [testWorkspace('w', ['a'])], activeSessionId: 'a' })
  // The second call comes while the first is still waiting. Each request is recorded once, and
  // after response 0, Cancel, no request to kill or remove follows.
  await Promise.all([handleRemoveSession('w', 'a'), handleRemoveSession('w', 'a')])
  expect(calls.map(([name]) => name)).toEqual(['getSessionRelations', 'hasRunningProcess', 'showMessageBox'])
  expect(readModel()).toMatchObject({ activeSessionId: 'a' })
})

test('letting go of the person’s own tmux on another machine ends nothing there, and asks nothing', async () => {
  const { calls } = openTestWindow({ ...answers, hasRunningProcess: () => true })
  const workspace = testWorkspace('w', ['a'])
  // The socket named 'default' makes endsPrograms answer false before it asks for running
  // processes, so the true above never leads to a question.
  workspace.sessions[0]!.remote = { host: 'build-box', tmux: { socket: 'default', name: 'nightly' } }
  changeModel({ workspaces: [workspace] })
  expect(await handleRemoveSession('w', 'a')).toBe(true)
  expect(calls.map(([name]) => name)).not.toContain('showMessageBox')
})

test.each([
  ['the shortcut', handleCloseSession],
  ['the bin', handleRemoveSession],
])('a memo is not deleted without a question, also by %s', async (_, end) => {
  // The fake box reads this variable at each call, so the same window can first cancel and later
  // agree.
  let response = 0
  const { calls } = openTestWindow({ ...answers, showMessageBox: () => ({ response }) })
  const workspace = testWorkspace('w', ['a', 'b'])
  // Words stand only on the second page. Looking at the memo field or the first page alone would
  // miss them.
  Object.assign(workspace.sessions[0]!, { memo: ' ', memoPages: ['', 'the key is under the mat'] })
  changeModel({ workspaces: [workspace] })
  expect(await end('w', 'a')).toBe(false)
  // The box is the last call, so nothing was ended after the refusal. Enter presses button 0,
  // which cancels.
  expect(calls.at(-1)).toMatchObject(['showMessageBox', { message: 'End “a”?', defaultId: 0 }])
  response = 1
  expect(await end('w', 'a')).toBe(true)
  expect(readModel().workspaces[0]!.sessions).toMatchObject([{ id: 'b' }])
})

test('those under a session end with it when the person says so, and one that resists stays', async () => {
  const under = (from: string, to: string, at: number): SessionRelation => ({ from, to, kind: 'opened', at })
  const { calls } = openTestWindow({
    ...answers,
    // a opened b and d, and b opened c. So c is under a through b, and End All counts 4 with a
    // itself.
    getSessionRelations: () => [under('a', 'b', 1), under('b', 'c', 2), under('a', 'd', 3)],
    showMessageBox: () => ({ response: 2 }),
    removeSession: (_: string, id: string) => {
      if (id === 'b') throw new Error('No')
      return true
    },
  })
  changeModel({
    workspaces: [testWorkspace('w', ['a', 'b', 'c', 'd', 'e'])],
    splitLayout: { sessionIds: ['a', 'c', 'e'] },
  })
  await handleRemoveSession('w', 'a')
  const boxes = calls.filter(([name]) => name === 'showMessageBox')
  expect(boxes).toMatchObject([
    [{}, { buttons: ['Cancel', 'End This Only', 'End All 4'] }],
    [{}, { message: 'Could not end 1 session under it.' }],
  ])
  // c and d end although b, which stands between a and c, throws. e stays because it was never
  // under a.
  expect(readModel().workspaces[0]!.sessions.map(({ id }) => id)).toEqual(['b', 'e'])
  // Of the split's panes a, c and e only e is left. One pane is no split, so e becomes the single
  // session on screen.
  expect(readModel()).toMatchObject({ splitLayout: null, activeSessionId: 'e' })
})

test('a session that could not be ended stays, and its terminal says so', async () => {
  // There is no answer for removeSession, so that request fails with an error that carries its
  // name. The handler passes the error on, and the session has to stay in the list and on screen.
  openTestWindow({ killTerminal: () => undefined })
  const told = vi.fn()
  onTerminalKilled('a', told)
  changeModel({ workspaces: [testWorkspace('w', ['a', 'b'])], activeSessionId: 'a' })
  await expect(handleCloseSession('w', 'a')).rejects.toThrow('removeSession')
  expect(told).toHaveBeenCalledOnce()
  expect(readModel().workspaces[0]!.sessions).toHaveLength(2)
  expect(readModel().activeSessionId).toBe('a')
})

/*
 * Runs the edit handlers against a faked window.api and checks both sides of each edit: what
 * reaches the main process and what the window's model then holds. A test hands its answers to
 * openTestWindow, puts a starting state into the model with changeModel, calls a handler and reads
 * the result from readModel or from the recorded calls. Handlers that ask first leave a
 * confirmation in the model, and the test plays the person by calling its onConfirm. That starts
 * work nobody returns a promise for, so such tests poll with eventually.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import { withNewSession } from '../../../../shared/records/lists'
import type { AppSettings } from '../../../../shared/records/settings'
import type { WorktreeLoss } from '../../../../shared/records/worktree-loss'
import { changeModel, readModel } from '../model'
import { focusSessionInput } from '../session-view/input-focus'
import { openTestWindow, testSession, testSettings, testWorkspace } from '../test-window'
import { handleReorderSessions } from './orders'
import { handleIgnorePort, handleKillProcess } from './port-monitor'
import { handleAddSession, handleSetSessionLabels } from './sessions'
import { changeSettings, handleSaveSettings, storeAtOnce } from './settings'
import { handleAddWorktreeWorkspace, handleRemoveWorkspace, refreshWorkspacesFromStore } from './workspaces'

// Vitest replaces the module's functions with spies, so the test of new sessions can check which
// input was focused without any being rendered.
vi.mock('../session-view/input-focus')

// The dragging test switches to fake timers; left in place, they would stop the clock for the
// tests after it.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Settings that someone else changes too. */
function storedSettings(stored: AppSettings) {
  // Reading hands out a copy, so a handler that alters what it got cannot change the store without
  // saving. Saving replaces the whole object, which is why read is a function and why a save based
  // on old settings would show up as a lost change.
  return {
    getSettings: async () => structuredClone(stored),
    saveSettings: (settings: AppSettings) => {
      stored = settings
      return true
    },
    read: () => stored,
  }
}

// All three changes start before any has finished. Had they read the same settings, the last save
// would win and one port or the font size would be missing. Port 3000 is in the list twice because
// both calls must leave a trace.
test('every change of the settings starts from what is stored, and none overwrites another', async () => {
  const { read, ...answers } = storedSettings({ ...testSettings, theme: 'changed elsewhere' })
  openTestWindow(answers)
  await Promise.all([
    handleIgnorePort(3000),
    handleIgnorePort(3000),
    changeSettings(settings => ({ ...settings, fontSize: 20 })),
  ])
  expect(read()).toMatchObject({ theme: 'changed elsewhere', ignoredPorts: [3000, 3000], fontSize: 20 })
  expect(read().portActionLogs).toHaveLength(2)
  expect(readModel().settings).toEqual(read())
})

// Here setControlApi writes to the store itself, between two ordinary changes. If the change for
// port 3000 saved settings read before that write, controlApi would vanish; if storeAtOnce put
// older settings into the model, the last comparison would fail.
test('what the main process stores by itself is not written back by a change that began before', async () => {
  const { read, ...answers } = storedSettings(testSettings)
  const controlApi = { enabled: true }
  openTestWindow({ ...answers, setControlApi: () => answers.saveSettings({ ...read(), controlApi }) })
  await Promise.all([
    handleIgnorePort(3000),
    storeAtOnce({ controlApi }, () => window.api.setControlApi(controlApi as never)),
    handleIgnorePort(3001),
  ])
  expect(read()).toMatchObject({ controlApi, ignoredPorts: [3000, 3001] })
  expect(readModel().settings).toEqual(read())
})

// Three states meet: what the person opened, what is stored by now, and what they edited. The
// ports stay [1, 2] because the edit left [1] as it was opened. The keyboard is merged key by key:
// scrollShortcuts comes from the edit, showScrollButtons from the store.
test('saving edited settings changes the edited keys only', async () => {
  const keyboard = { scrollShortcuts: true, showScrollButtons: true }
  const opened = { ...testSettings, worktreePath: '/trees', ignoredPorts: [1], keyboard }
  const elsewhere = { ...keyboard, showScrollButtons: false }
  const { read, ...answers } = storedSettings({
    ...opened,
    ignoredPorts: [1, 2],
    theme: 'light',
    keyboard: elsewhere,
  })
  openTestWindow(answers)
  changeModel({ settings: opened })
  // Leaving worktreePath out stands for clearing it, so the key has to disappear from the store
  // instead of being kept as unedited.
  const { worktreePath: _, ...edited } = {
    ...opened,
    fontSize: 18,
    keyboard: { ...keyboard, scrollShortcuts: false },
  }
  await handleSaveSettings(edited, opened)
  expect(read()).toEqual({
    ...testSettings,
    ignoredPorts: [1, 2],
    theme: 'light',
    fontSize: 18,
    keyboard: { scrollShortcuts: false, showScrollButtons: false },
  })
})

// The worktree in view would drop out of the list, so the view moves to its parent w and to that
// workspace's session w1.
test('hiding worktrees while one is shown turns to its parent', async () => {
  const { read: _, ...answers } = storedSettings(testSettings)
  openTestWindow(answers)
  const tree = testWorkspace('tree', ['t1'], { parentWorkspaceId: 'w' })
  changeModel({
    workspaces: [testWorkspace('w', ['w1']), tree],
    settings: testSettings,
    activeWorkspaceId: 'tree',
    activeSessionId: 't1',
  })
  await handleSaveSettings({ ...testSettings, showWorktrees: false })
  expect(readModel()).toMatchObject({ activeWorkspaceId: 'w', activeSessionId: 'w1' })
})

test('saved once more after the new home could not be shown, it is shown', async () => {
  const { read: _, ...answers } = storedSettings(testSettings)
  const getWorkspaces = vi.fn(() => [testWorkspace('new home')])
  // Only the first reading of the workspaces fails. The second save passes the same two settings
  // again, so it must read them anew even though the person edited nothing further.
  getWorkspaces.mockImplementationOnce(() => {
    throw new Error('no answer')
  })
  openTestWindow({ ...answers, getWorkspaces, getFolders: () => [] })
  const edited = { ...testSettings, homeWorkspacePath: '/new' }
  await expect(handleSaveSettings(edited, testSettings)).rejects.toThrow('no answer')
  await handleSaveSettings(edited, testSettings)
  expect(readModel().workspaces).toHaveLength(1)
})

// The fake ends process 1 only. The log is compared as a whole array, so an entry for the failed
// attempt on process 2 would make it too long.
test('a process is logged as terminated only when it has ended', async () => {
  const { read, ...answers } = storedSettings(testSettings)
  openTestWindow({ ...answers, killProcess: (pid: number) => pid === 1 })
  expect(await handleKillProcess(2, 3000)).toBe(false)
  expect(await handleKillProcess(1, 3000)).toBe(true)
  expect(read().portActionLogs).toMatchObject([{ action: 'kill', target: '1', port: 3000 }])
})

test('a deleted workspace takes its terminals with it; its worktrees stay', async () => {
  const { calls } = openTestWindow({ killTerminal: () => undefined, removeWorkspace: () => true })
  const tree = testWorkspace('tree', ['t1'], { parentWorkspaceId: 'w' })
  changeModel({
    workspaces: [testWorkspace('w', ['a', 'b']), tree],
    activeWorkspaceId: 'w',
    activeSessionId: 'a',
  })

  handleRemoveWorkspace('w')
  // Nothing may be ended or removed while the question is still open.
  expect(calls).toEqual([])
  expect(questionText()).toContain(`The folder ${readModel().workspaces[0]!.path} stays`)
  readModel().confirmation!.onConfirm()
  await eventually(() => expect(readModel().workspaces).toEqual([tree]))
  // The terminals end before the workspace is removed. The worktree's own terminal t1 is not among
  // the calls.
  expect(calls).toEqual([
    ['killTerminal', 'a'],
    ['killTerminal', 'b'],
    ['removeWorkspace', 'w'],
  ])
  expect(readModel()).toMatchObject({ activeWorkspaceId: null, activeSessionId: null })
})

/**
 * The starting point for the cases below, each of which overrides just the losses it is about.
 */
const noLoss: WorktreeLoss = {
  lock: null,
  workers: [],
  others: [],
  uncommittedFiles: 0,
  commits: 0,
  unpushedCommits: 0,
  ignored: [],
}
const tree = testWorkspace('feature/refunds', ['a'], {
  parentWorkspaceId: 'w',
  branchName: 'refunds',
  path: '/t',
})
/**
 * Strips the tags from the rendered message, so that a sentence can be compared even where markup
 * divides it.
 */
const questionText = () => renderToStaticMarkup(readModel().confirmation!.message).replace(/<[^>]*>/g, '')

// The cases cover singular and plural, the joining of one, two and three losses, and the cut in
// the list of ignored files: of five names three are shown, which leaves "2 more". With null the
// lookup fails, and the question is still asked but says so.
test.each<[Partial<WorktreeLoss> | null, string]>([
  [{}, 'No uncommitted files and no commits will be lost.'],
  [
    { workers: ['Main (shop)', 'Claude Code outside Orvane'] },
    'Main (shop) and Claude Code outside Orvane still work there. No uncommitted',
  ],
  [{ uncommittedFiles: 2 }, '2 uncommitted files will be lost.'],
  [{ commits: 1 }, '1 commit that is on no other branch will be lost.'],
  [
    { uncommittedFiles: 1, commits: 3, unpushedCommits: 1 },
    '1 uncommitted file, 3 commits that are on no other branch and 1 commit of submodules that was never pushed will be lost.',
  ],
  [
    { ignored: ['.env', 'dist/'] },
    'will be lost. Files that git ignores will be deleted, too: .env and dist/.',
  ],
  [{ ignored: ['a', 'b', 'c', 'd', 'e'] }, 'too: a, b, c and 2 more.'],
  [null, 'could not find out whether there are any: git is gone'],
])('before a worktree is deleted, the question says what is lost: %j', async (loss, sentence) => {
  openTestWindow({
    getWorktreeLoss: () =>
      loss ? { success: true, data: { ...noLoss, ...loss } } : { success: false, error: 'git is gone' },
  })
  changeModel({ workspaces: [testWorkspace('w'), tree] })
  await handleRemoveWorkspace(tree.id)
  const { title, confirmText } = readModel().confirmation!
  expect([title, confirmText]).toEqual(['Delete worktree feature/refunds?', 'Delete Worktree'])
  expect(questionText()).toContain(sentence)
  expect(questionText()).toContain('The folder /t and the branch refunds will be deleted.')
})

test('what agents add to a worktree while the question is open is asked about, and others in its folder are never deleted', async () => {
  // The fake reads this variable at each call, so assigning to it changes what the next look at
  // the worktree finds.
  let loss = { ...noLoss, uncommittedFiles: 1 }
  const { calls } = openTestWindow({
    getWorktreeLoss: () => ({ success: true, data: loss }),
    killTerminal: () => undefined,
    removeWorkspace: () => true,
    showMessageBox: () => ({ response: 0 }),
  })
  changeModel({ workspaces: [testWorkspace('w'), tree] })
  // Clears the question before confirming, so that any question found afterwards must be a new
  // one.
  const confirm = () => {
    const { onConfirm } = readModel().confirmation!
    changeModel({ confirmation: null })
    onConfirm()
  }
  await handleRemoveWorkspace(tree.id)
  loss = { ...noLoss, commits: 1 }
  confirm()
  await eventually(() => expect(questionText()).toMatch(/^Work went on there meanwhile. 1 commit /))

  // Others working in the folder end the attempt with a message box, even after a confirmation. A
  // lock does so before any question is asked.
  loss = { ...noLoss, others: ['/t/.agent/inner'] }
  confirm()
  await eventually(() => expect(calls.at(-1)).toMatchObject(['showMessageBox', { title: 'Delete Worktree' }]))
  loss = { ...noLoss, lock: 'on a disk of its own' }
  await handleRemoveWorkspace(tree.id)
  expect(calls.at(-1)).toMatchObject([
    'showMessageBox',
    { message: expect.stringContaining('locked, with the words “on a disk of its own”') },
  ])
  // Up to here two confirmations and a locked attempt have gone by without a terminal being ended.
  expect(calls.map(([name]) => name)).not.toContain('killTerminal')

  // What is found on confirming now equals what the question said, so the deletion goes through.
  loss = noLoss
  await handleRemoveWorkspace(tree.id)
  confirm()
  await eventually(() => expect(readModel().workspaces).toHaveLength(1))
})

test('a workspace whose terminals cannot be ended stays, and the person hears why', async () => {
  // No answer for killTerminal is given, so ending the terminal fails, and the removal must not go
  // on to removeWorkspace.
  const { calls } = openTestWindow({ showMessageBox: () => ({ response: 0 }) })
  changeModel({ workspaces: [testWorkspace('w', ['a'])] })
  handleRemoveWorkspace('w')
  readModel().confirmation!.onConfirm()
  await eventually(() => expect(calls.at(-1)![0]).toBe('showMessageBox'))
  expect(calls.map(([name]) => name)).not.toContain('removeWorkspace')
  expect(readModel().workspaces).toHaveLength(1)
})

test('a new session comes last in its workspace and is shown', async () => {
  const answers = { addSession: () => ({ success: true, data: testSession('new') }) }
  openTestWindow(answers)
  changeModel({ workspaces: [testWorkspace('w', ['a', 'b'])], sessionOrders: { w: ['b', 'a'] } })
  expect(await handleAddSession('w')).toEqual(testSession('new'))
  expect(readModel()).toMatchObject({ activeWorkspaceId: 'w', activeSessionId: 'new' })
  expect(focusSessionInput).toHaveBeenCalledWith('new')

  openTestWindow({ addSession: () => ({ success: false, error: 'That host is turned off' }) })
  expect(await handleAddSession('w')).toBeNull()
})

// A known error type gets a sentence of its own; for another one, git's message is passed on. The
// handler returns the reason and doesn't throw it.
test.each([
  ['BRANCH_EXISTS', 'Branch already exists. Please use a different name.'],
  ['UNKNOWN_ERROR', 'git says no'],
])('a worktree that git refuses is explained: %s', async (errorType, reason) => {
  openTestWindow({ addWorktreeWorkspace: () => ({ success: false, error: 'git says no', errorType }) })
  expect(await handleAddWorktreeWorkspace('w', 'main')).toBe(reason)
})

test('dragging stores the last order once', async () => {
  vi.useFakeTimers()
  const { calls } = openTestWindow({ reorderSessions: () => true })
  const [a, b] = [testSession('a'), testSession('b')]
  changeModel({ workspaces: [testWorkspace('w', ['a', 'b']), testWorkspace('other', ['b'])] })
  // Each list has its own timer. The order [b, a] would be sent after 300 ms, but the second drag
  // at 200 ms restarts the wait, so both lists are due at 500 ms: nothing is sent at 499, and both
  // go out one millisecond later.
  handleReorderSessions('w', [b, a])
  await vi.advanceTimersByTimeAsync(200)
  handleReorderSessions('w', [a, b])
  handleReorderSessions('other', [b])
  expect(readModel().sessionOrders).toEqual({ w: ['a', 'b'], other: ['b'] })
  await vi.advanceTimersByTimeAsync(299)
  expect(calls).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(calls).toEqual([
    ['reorderSessions', 'w', ['a', 'b']],
    ['reorderSessions', 'other', ['b']],
  ])
})

test('labels are taken as the main process stored them', async () => {
  openTestWindow({
    // The answer carries a null role although only tags were sent, so the lead role must go as
    // well. A null answer means refusal and leaves the session untouched.
    setSessionLabels: (_: string, change: { tags: string[] }) =>
      change.tags.includes('refused') ? null : { role: null, tags: change.tags },
  })
  const session = testSession('a', { role: 'lead', tags: ['old'] })
  changeModel({ workspaces: [testWorkspace('w', [], { sessions: [session] })] })
  expect(await handleSetSessionLabels('a', { tags: ['refused'] })).toBe(false)
  expect(readModel().workspaces[0]!.sessions[0]).toEqual(session)
  expect(await handleSetSessionLabels('a', { tags: [] })).toBe(true)
  expect(readModel().workspaces[0]!.sessions[0]).toEqual(testSession('a'))
})

// Session b and the workspace gone are missing from the answer, so their ids leave both orders.
// The view stays on w, without a session.
test('reading the workspaces again keeps the order and what is shown, as far as they still exist', async () => {
  openTestWindow({ getWorkspaces: () => [testWorkspace('w', ['a'])], getFolders: () => [] })
  changeModel({
    workspaces: [testWorkspace('w', ['a', 'b']), testWorkspace('gone', ['c'])],
    workspaceOrder: ['gone', 'w'],
    sessionOrders: { w: ['b', 'a'], gone: ['c'] },
    activeWorkspaceId: 'w',
    activeSessionId: 'b',
  })
  await refreshWorkspacesFromStore()
  expect(readModel()).toMatchObject({ activeWorkspaceId: 'w', activeSessionId: null, workspaceOrder: ['w'] })
  expect(readModel().sessionOrders).toEqual({ w: ['a'] })
})

test('a session that opens while the folders are read stays', async () => {
  openTestWindow({
    getWorkspaces: () => [testWorkspace('w', ['a'])],
    getFolders: () => {
      // Adds session b to the model while the refresh is under way; the workspaces answered by the
      // fake know only a, and must not push it out.
      changeModel(({ workspaces }) => ({ workspaces: withNewSession(workspaces, 'w', testSession('b')) }))
      return []
    },
  })
  await refreshWorkspacesFromStore()
  expect(readModel().workspaces).toEqual([testWorkspace('w', ['a', 'b'])])
})

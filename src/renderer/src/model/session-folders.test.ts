/*
 * Checks that changes to session folders show at once, are sent only when there is something to
 * change, and are taken back when they can't be stored. The test window answers the api calls and
 * records them in `calls`. Several actions are deliberately not awaited, because the store or the
 * model must have changed before the answer comes. The last test needs no window, as it calls
 * withSessionFolders directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { changeModel, readModel } from './model'
import { readSessionFolders, sessionFolderActions, withSessionFolders } from './session-folders'
import { openTestWindow, testSession, testWorkspace } from './test-window'

vi.mock('./session-view/input-focus')
afterEach(() => void vi.unstubAllGlobals())

const folder = (id: string) => ({ id, name: id, isExpanded: true, createdAt: 0 })
const { create, rename, remove, toggleExpanded, reorder, moveSession } = sessionFolderActions

test('folders change at once, and only as far as there is something to change', async () => {
  let made = 0
  const { calls } = openTestWindow({
    // An empty name answers null and uses up no number, so the four calls below make f1 to f3.
    createSessionFolder: (name: string) => (name ? folder(`f${++made}`) : null),
    renameSessionFolder: () => true,
    setSessionFoldersExpanded: () => true,
    reorderSessionFolders: () => true,
    removeSessionFolder: () => true,
  })
  for (const name of ['one', '', 'two', 'three']) await create(name)
  const ids = () => readSessionFolders().map(({ id }) => id)
  expect(ids()).toEqual(['f1', 'f2', 'f3'])

  calls.length = 0
  // Trimming leaves nothing of this name, so no request may go out.
  await rename('f1', '  ')
  expect(calls).toEqual([])
  await rename('f1', ' Week ')
  expect(readSessionFolders()[0]!.name).toBe('Week')
  // Each toggle reads the store and publishes before it waits. The first turns true into false,
  // the second already sees false and sends true, and the unknown folder sends nothing.
  await Promise.all([toggleExpanded('f1'), toggleExpanded('f1'), toggleExpanded('gone')])
  // The first call is the rename from above.
  expect(calls.slice(1)).toEqual([
    ['setSessionFoldersExpanded', ['f1'], false],
    ['setSessionFoldersExpanded', ['f1'], true],
  ])
  // 'f2' is not named, so it goes behind those that are.
  void reorder(['f3', 'f1'])
  expect(ids()).toEqual(['f3', 'f1', 'f2'])

  const filed = testWorkspace('w', [], { sessions: [testSession('s', { sessionFolderId: 'f3' })] })
  changeModel({ workspaces: [filed] })
  void remove('f3')
  // Removing the folder also takes its id off the session, in the model and not just in the list
  // of folders.
  expect(readModel().workspaces[0]!.sessions[0]).toEqual(testSession('s'))
})

test('a change that is not stored is taken back', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stored = testWorkspace('w', ['s'])
  openTestWindow({
    getSessionFolders: () => [folder('f')],
    getWorkspaces: () => [stored],
    getFolders: () => [],
  })
  changeModel({ workspaces: [stored] })
  // Not awaited yet, so that the next line sees the move before its failure is known.
  const moved = moveSession('s', 'f')
  expect(readModel().workspaces[0]!.sessions[0]!.sessionFolderId).toBe('f')
  // A failed request answers null, which moveSession turns into false once the stored records have
  // been read again.
  expect(await moved).toBe(false)
  expect(readModel().workspaces).toEqual([stored])
})

test('records that do not change stay the same ones', () => {
  const workspaces = [testWorkspace('a', ['a1', 'a2']), testWorkspace('b', ['b1'])]
  // 'a2' and 'b1' get undefined, which they had before, so they count as unchanged.
  const changed = withSessionFolders(workspaces, (_, id) => (id === 'a1' ? 'f' : undefined))
  expect(changed[0]!.sessions[0]!.sessionFolderId).toBe('f')
  expect(changed[0]!.sessions[1]).toBe(workspaces[0]!.sessions[1])
  // With no changed session, even the workspace around them is the same object.
  expect(changed[1]).toBe(workspaces[1])
})

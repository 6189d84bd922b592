/*
 * Checks what createSession does with the dialog and the notices when a session is filed, when it
 * is made but can't be filed, and when none is made. openTestWindow answers the window's calls
 * with the handlers given to it and records them by name.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { changeModel } from '../model/model'
import { openTestWindow, testSession, testWorkspace } from '../model/test-window'
import { PLAIN_TERMINAL } from '../session-parts/new-session/plain-terminal'
import { createSession } from './create-session'
import { openDialog, useSidebar } from './sidebar-state'

vi.mock('../model/session-view/input-focus')
afterEach(() => void vi.unstubAllGlobals())

const folder = { id: 'f', name: 'Today', isExpanded: true, createdAt: 0 }

// Both cases expect the answer true and a closed dialog, because the session exists either way;
// just the notice differs.
test.each([
  ['is filed', true, []],
  ['stays when its folder is gone, and the person is told', false, ['notes is open, but not in Today']],
])('a new session %s', async (_, isFiled, told) => {
  const { calls } = openTestWindow({
    // Hands back the name it was called with, so the notice can be checked for what was typed.
    addSession: (...args: unknown[]) => ({
      success: true,
      data: testSession('s', { name: args[4] as string }),
    }),
    moveSessionToSessionFolder: () => isFiled,
  })
  changeModel({ workspaces: [testWorkspace('w')] })
  openDialog({ kind: 'new-session', folderId: 'f' })
  const notices: string[] = []
  expect(await createSession(folder, text => notices.push(text), 'w', PLAIN_TERMINAL, 'notes')).toBe(true)
  expect(notices).toEqual(told)
  expect(useSidebar.getState().dialog).toBeNull()
  // The session has to exist before it can be moved, and a failed move must not start a second
  // one.
  expect(calls.map(([name]) => name)).toEqual(['addSession', 'moveSessionToSessionFolder'])
})

test('the dialog stays when there is no session', async () => {
  openTestWindow({ addSession: () => ({ success: false, error: 'refused' }) })
  openDialog({ kind: 'new-session', folderId: null })
  // The failure makes createSession return before it closes the dialog, so the person can try
  // again.
  expect(await createSession(undefined, () => {}, 'w', PLAIN_TERMINAL, '')).toBe(false)
  expect(useSidebar.getState().dialog).not.toBeNull()
})

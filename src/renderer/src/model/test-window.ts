import { vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../shared/records/settings'
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { changeModel, useWindow } from './model'

type Answers = Record<string, (...args: never[]) => unknown>

/**
 * A window without a page: requests get the given answers and are listed in `calls`. Sending a request that has no
 * answer fails, as in a main process that doesn't know it.
 */
export function openTestWindow(answers: Answers = {}): { calls: unknown[][] } {
  const calls: unknown[][] = []
  const api = new Proxy(
    {},
    {
      get:
        (_, name: string) =>
        async (...args: never[]) => {
          calls.push([name, ...args])
          const answer = answers[name]
          if (!answer) throw new Error(`${name} has no answer`)
          return answer(...args)
        },
    },
  )
  vi.stubGlobal('window', Object.assign(new EventTarget(), { api }))
  changeModel(useWindow.getInitialState(), true)
  return { calls }
}

export const testSession = (id: string, more: Partial<TerminalSession> = {}): TerminalSession => ({
  id,
  name: id,
  cwd: '/',
  type: 'regular',
  ...more,
})

export const testWorkspace = (
  id: string,
  sessionIds: string[] = [],
  more: Partial<Workspace> = {},
): Workspace => ({
  id,
  name: id,
  path: `/${id}`,
  createdAt: 0,
  sessions: sessionIds.map(sessionId => testSession(sessionId)),
  ...more,
})

export const testSettings = DEFAULT_SETTINGS

/*
 * Opens forks through the real service with scripted agents and checks both what is recorded and
 * what the agent hears. The first test follows a fork that succeeds, from the parent's folder to
 * the relation and the event. The table covers the ways in which the first message stays unsent,
 * by a note or by a refusal.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { findSession } from '../../shared/records/lists'
import { startService } from '../control-api/test-service'
import type { OpenForkInput } from './fork-session'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

/**
 * The parent's id and the command are left out because they exist only once a test has started its
 * service.
 */
const fork: Omit<OpenForkInput, 'parentId' | 'command'> = {
  anchor: { turnTs: null, turnIndex: 3 },
  agent: 'codex',
  name: 'Parent · thread',
  cliCommand: 'codex',
  prompt: 'And this?',
  watchCodex: true,
}

test('a fork opens behind its parent and gets its first message', async () => {
  // `watchCodex` is true in the shared input, so the watcher will be called and is replaced here.
  const started = startService({ watchCodexStart: vi.fn() })
  const { hands, store, agentCommand, openShell, relations, events, inputs, sessionFolders } = started
  const parentId = await openShell()
  const { id: folderId } = sessionFolders.create('Today')!
  // The parent has to be in the folder before the fork opens, since the fork copies the folder's
  // id at that moment.
  sessionFolders.moveSession(parentId, folderId)
  const { command, heard } = agentCommand('codex')
  const onOpened = vi.fn()
  const opened = await hands.forks.openFork({ ...fork, parentId, command, onOpened })
  const { sessionId } = opened
  expect(opened).toEqual({ sessionId, name: 'Parent · thread', messageSent: true })
  await eventually(() => expect(heard()).toEqual(['And this?']))
  const { session } = findSession(store.get('workspaces')!, sessionId)!
  expect(session).toMatchObject({
    role: 'work',
    cliToolName: 'codex',
    cliCommand: 'codex',
    sessionFolderId: folderId,
  })
  // The person asked, not an agent.
  expect(session).not.toHaveProperty('aiControl')
  // Without an `aiClient` the message is not noted as input that came through the API.
  expect(inputs.entries(sessionId)).toEqual([])
  expect(relations.list()).toMatchObject([{ from: parentId, to: sessionId, anchor: fork.anchor }])
  expect(events.at(-1)).toMatchObject({ type: 'opened', sessionId, focus: false })
  expect(onOpened).toHaveBeenCalledWith(sessionId)
})

// The first two cases resolve with a note, because the session is there and can be used. The third
// has no note: permission is withdrawn, so the call itself is rejected.
test.each([
  ['asks a question', `await agent.choose('trust', { folder: '/' })`, true, /is asking a question/],
  ['loses every Enter', 'agent.loseEnters(3)', true, /in the new session's input box/],
  ['outlives the device that asked', '', false, null],
])('a fork whose agent %s says so', async (_what, script, allowed, note) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { hands, agentCommand, openShell } = startService()
  const { command, heard } = agentCommand('claude', script)
  const input = { ...fork, agent: 'claude' as const, watchCodex: false, allowed: () => allowed }
  const opening = hands.forks.openFork({ ...input, parentId: await openShell(), command })
  if (note) expect(await opening).toMatchObject({ messageSent: false, note: expect.stringMatching(note) })
  else await expect(opening).rejects.toMatchObject({ code: 'revoked' })
  // Whatever the reason, no message was submitted.
  expect(heard()).toEqual([])
})

/*
 * Checks the functions that turn news from the main process into changes of the window's model.
 * Each takes a notice and gives back a function from the model to the changed fields, so the tests
 * need no window: they spread the result over a model and compare.
 */
import { expect, test } from 'vitest'
import type { ControlApiSessionEvent } from '../../../shared/control-api/session-event'
import { useWindow, type WindowModel } from './model'
import { conversationLinkChange, remoteConversationChange, sessionEventChange } from './pushed-changes'
import { testSession, testWorkspace } from './test-window'

const model: WindowModel = {
  ...useWindow.getInitialState(),
  workspaces: [testWorkspace('w', ['a', 'b'])],
  activeWorkspaceId: 'w',
  activeSessionId: 'a',
}

/** Applied twice, as an event is that arrives during the first load. */
function after(event: ControlApiSessionEvent, before = model): WindowModel {
  // The same change runs on its own result, so a change that adds or removes something twice would
  // show up in every test that uses this helper.
  const change = sessionEventChange(event)
  const once = { ...before, ...change(before) }
  return { ...once, ...change(once) }
}

/**
 * Writes each workspace as one line, such as 'w: a b', so that order and duplicates are compared
 * too.
 */
const ids = ({ workspaces }: WindowModel) =>
  workspaces.map(({ id, sessions }) => `${id}: ${sessions.map(session => session.id).join(' ')}`)

const common = { type: 'opened', sessionId: 'new', session: testSession('new') } as const

test('a session opened elsewhere joins its workspace, or comes with it', () => {
  expect(ids(after({ ...common, workspaceId: 'w' }))).toEqual(['w: a b new'])
  const folder = { id: 'f', name: 'AI Work', isExpanded: true, createdAt: 0 }
  // The workspace that comes along contains the new session already, so it must not be added to it
  // again.
  const made = after({ ...common, workspaceId: 'x', workspace: testWorkspace('x', ['new']), folder })
  expect(ids(made)).toEqual(['w: a b', 'x: new'])
  expect(made.folders).toEqual([folder])
  // An unknown workspace that does not come with the event leaves the list as it was.
  expect(ids(after({ ...common, workspaceId: 'unknown' }))).toEqual(['w: a b'])
})

test('an updated session is replaced whole', () => {
  const labelled = {
    ...model,
    workspaces: [testWorkspace('w', [], { sessions: [testSession('a', { role: 'lead' })] })],
  }
  const session = testSession('a', { name: 'renamed' })
  const updated = after({ type: 'updated', workspaceId: 'w', sessionId: 'a', session }, labelled)
  // The role 'lead' is gone because the new record has none. Merging the two would have kept it.
  expect(updated.workspaces[0]!.sessions).toEqual([session])
})

test('what is closed elsewhere is no longer shown', () => {
  const closed = after({ type: 'closed', workspaceId: 'w', sessionId: 'a' })
  expect(ids(closed)).toEqual(['w: b'])
  // Closing the viewed session leaves none active, and no neighbor is chosen here. Closing b,
  // which is not viewed, leaves a active.
  expect(closed.activeSessionId).toBeNull()
  expect(after({ type: 'closed', workspaceId: 'w', sessionId: 'b' }).activeSessionId).toBe('a')

  const removed = after({ type: 'workspaceRemoved', workspaceId: 'w' })
  expect(removed).toMatchObject({ workspaces: [], activeWorkspaceId: null, activeSessionId: null })
})

test('a found conversation is linked to its session', () => {
  const link = { workspaceId: 'w', sessionId: 'a', cliSessionId: 'c', cliToolName: 'codex' } as const
  const linked = { ...model, ...conversationLinkChange(link)(model) }
  expect(linked.workspaces[0]!.sessions[0]).toMatchObject({ cliSessionId: 'c', cliToolName: 'codex' })

  const conversation = { agent: 'claude', id: 'c' } as const
  const remote = {
    ...model,
    workspaces: [
      testWorkspace('w', [], { sessions: [testSession('a', { remote: { host: 'h' } }), testSession('b')] }),
    ],
  }
  const notice = { workspaceId: 'w', sessionId: 'a', conversation }
  const found = { ...remote, ...remoteConversationChange(notice)(remote) }
  // The conversation is added to the remote record, and the host has to survive that.
  expect(found.workspaces[0]!.sessions[0]!.remote).toEqual({ host: 'h', conversation })
  // b has no remote record, so the same notice leaves it unchanged and does not create one.
  const local = remoteConversationChange({ ...notice, sessionId: 'b' })(remote)
  expect(local.workspaces![0]!.sessions[1]).toEqual(testSession('b'))
})

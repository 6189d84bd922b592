/*
 * Runs the control service from startService against workspaces put in its store, and checks
 * answers, refusals, stored data and recorded events. Each test starts a service of its own
 * through startWith, so nothing carries over between tests. Within a test the steps build on each
 * other, so moving or removing one can change what later lines should expect. Where a test needs
 * something the person did, it goes to the underlying store instead of the service.
 */
import { mkdtempSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { RemoteHost } from '../../../shared/remote/hosts'
import { startService } from '../test-service'
import { checkLabels } from './check-labels'
import type { RemoteHosts } from './host-edits'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

/** Sessions a, b, c and so on, in a project each. */
function startWith(ids: string, dependencies?: Parameters<typeof startService>[0]) {
  // 'ab' is spread into its letters and gives project-a with session a and project-b with session
  // b; '' gives no workspaces at all. The paths are real folders, which lets a test point a
  // symlink at one.
  const started = startService(dependencies)
  const workspaces = [...ids].map(id => ({
    id: `project-${id}`,
    name: `Project ${id}`,
    path: mkdtempSync(join(homedir(), 'project-')),
    createdAt: 0,
    sessions: [{ id, name: `Session ${id}`, cwd: '/', type: 'regular' as const }],
  }))
  started.store.set('workspaces', workspaces)
  // session reads the description anew on each call, so it shows the state after the latest
  // change.
  return { ...started, workspaces, session: (id: string) => started.service.descriptions.getSession(id) }
}

/**
 * Matches an error by its code; the message is compared only when one is given.
 */
const refusal = (code: string, message?: string) =>
  expect.objectContaining({ code, ...(message && { message }) })

test('names, labels, memos and pins are written on a session without marking it', () => {
  const { service, events, session, store } = startWith('a')
  const { renameSession, setSessionLabels, setSessionMemo, setSessionPinned } = service.edits
  // The name is checked before the session is looked up, so even an unknown session gets the
  // complaint about the name. A zero-width space counts as blank.
  expect(() => renameSession('gone', ' \u200b')).toThrow('name must not be empty.')
  expect(() => renameSession('gone', 'x')).toThrow(refusal('not_found'))
  // The leading space is dropped and the 100 letters are cut to 80.
  expect(renameSession('a', ` ${'é'.repeat(100)}`).name).toBe('é'.repeat(80))
  // The line break and tab become one space. Of the escape sequence only the control character
  // goes, and its printable rest stays.
  expect(renameSession('a', 'Fix\r\n\tthe \x1b[1mtests').name).toBe('Fix the [1mtests')
  expect(() => checkLabels({ role: 'boss' })).toThrow(refusal('bad_role'))
  expect(() => checkLabels({ tags: 'x' })).toThrow('tags must be an array of strings.')
  // 7 is dropped because it is no string, and 'X' because it repeats 'x' in another case.
  expect(setSessionLabels('a', checkLabels({ role: 'lead', tags: ['x', 7, 'X'], name: 'a' }))).toMatchObject({
    role: 'lead',
    tags: ['x'],
  })
  // Emptied in place, since the service keeps recording into this same array. Writing the role
  // that is already there must then record no event.
  events.length = 0
  expect(setSessionLabels('a', { role: 'lead' })).toMatchObject({ role: 'lead', tags: ['x'] })
  expect(events).toEqual([])
  // Null and an empty list clear a label, while leaving out tags above kept them.
  expect(setSessionLabels('a', { role: null, tags: [] })).toMatchObject({ role: null, tags: [] })

  expect(setSessionMemo('a', ['one', 'two'])).toBe(true)
  // The stored memoPages holds just the pages after the first; 'one' is in memo.
  expect(events.at(-1)).toMatchObject({ type: 'updated', memoWritten: true, session: { memoPages: ['two'] } })
  expect(setSessionMemo('a', [])).toBe(true)
  expect([setSessionPinned('a', true), setSessionPinned('a', true)]).toEqual([true, true])
  expect(store.get('workspaces')![0]!.sessions[0]).toMatchObject({ memo: '', isPinned: true })
  expect(setSessionPinned('a', false)).toBe(true)
  // The exact key list shows that cleared labels, extra pages and the pin are deleted and not left
  // behind as empty values.
  expect(Object.keys(store.get('workspaces')![0]!.sessions[0]!)).toEqual([
    'id',
    'name',
    'cwd',
    'type',
    'memo',
  ])
  expect([setSessionMemo('gone', []), setSessionPinned('gone', true)]).toEqual([false, false])
  // A description lists the pages together with the first, so an empty memo reads as one empty
  // page.
  expect(session('a')).toMatchObject({ aiControlled: false, memoPages: [''] })
})

test('session folders are found by name, and their sessions outlive them', () => {
  const { service, events, sessionFolders, session } = startWith('ab')
  const { folders } = service
  const { folder, created } = folders.createSessionFolder(' Reviews ')
  expect([folder.name, created]).toEqual(['Reviews', true])
  // Folder names match in any case, and creating one that exists answers with the same folder.
  expect(folders.createSessionFolder('reviews')).toEqual({ folder, created: false })
  expect(() => folders.createSessionFolder(' \u200e')).toThrow('name must not be empty.')
  folders.createSessionFolder('Other')
  expect(() => folders.renameSessionFolder('other', 'REVIEWS')).toThrow(
    refusal('name_taken', 'Another session folder is already named "REVIEWS".'),
  )
  // A folder may change the case of its own name; the clash above is with another folder.
  expect(folders.renameSessionFolder('reviews', 'REVIEWS').name).toBe('REVIEWS')

  expect(folders.moveSessionToFolder('a', 'reviews').sessionFolder).toEqual({
    id: folder.id,
    name: 'REVIEWS',
  })
  folders.moveSessionToFolder('b', folder.id)
  expect(folders.moveSessionToFolder('b', null).sessionFolder).toBeNull()
  expect(folders.listSessionFolders()[0]!.sessions).toEqual([
    { id: 'a', name: 'Session a', workspaceName: 'Project a' },
  ])
  expect(() => folders.moveSessionToFolder('a', 'none')).toThrow(refusal('folder_not_found'))
  // Goes to the store directly, because createSessionFolder would have answered with the existing
  // 'Other'. With two of them, the name no longer settles which is meant.
  sessionFolders.create('Other')
  expect(() => folders.moveSessionToFolder('a', 'Other')).toThrow(refusal('ambiguous_folder'))

  events.length = 0
  // Session b was taken out of the folder before, so one session is released and one event
  // recorded.
  expect(folders.deleteSessionFolder('reviews')).toEqual({ removed: true, releasedSessions: 1 })
  expect(events).toMatchObject([{ type: 'updated', sessionId: 'a' }])
  expect(session('a')).toMatchObject({ sessionFolder: null, aiControlled: false })
})

test('agents relate sessions, but what the person decided about a pair stays', () => {
  const { service, relations } = startWith('abcd')
  const { addRelation, removeRelation, sessionRelations } = service.relations
  expect(() => addRelation('a', ' ')).toThrow('Give child: the id of the session to put under this one.')
  expect(() => addRelation('a', 'a')).toThrow('A session cannot be related to itself.')
  expect(() => addRelation('a', 'gone')).toThrow('No session with id gone.')
  expect(addRelation('a', 'b')).toMatchObject({
    added: true,
    sessionId: 'a',
    relations: [{ sessionId: 'b', name: 'Session b', kind: 'manual', direction: 'outgoing' }],
  })
  // The same pair seen from its other end: nothing is added, and the existing relation shows as
  // incoming for b.
  expect(addRelation('b', 'a')).toMatchObject({ added: false, relations: [{ direction: 'incoming' }] })
  addRelation('b', 'c')
  // By now a is above b and b above c, so putting a under c would close the circle.
  expect(() => addRelation('c', 'a')).toThrow(
    refusal('would_loop', 'c already sits below a in the tree; putting a under it would make a loop.'),
  )
  expect(removeRelation('c', 'b').removed).toBe(true)
  // A pair removed through the API can be added again through it, unlike the pair that the person
  // removes below.
  expect(addRelation('b', 'c').added).toBe(true)
  expect(removeRelation('a', 'a')).toMatchObject({ removed: false })
  expect(removeRelation('a', 'gone').removed).toBe(false)

  // Calls on the relation store itself stand for the person's own edits, which the API then must
  // not undo in either direction.
  relations.add('a', 'd')
  expect(() => removeRelation('d', 'a')).toThrow(refusal('added_by_user'))
  relations.remove('a', 'd')
  expect(() => addRelation('d', 'a')).toThrow(refusal('removed_by_user'))
  // Recorded at time 0, which is why the relation is dated to the start of 1970 below.
  relations.recordOpened('b', 'd', 0, { turnTs: null })
  expect(() => removeRelation('b', 'd')).toThrow(refusal('reply_thread'))
  expect(sessionRelations('d').relations).toMatchObject([{ sessionId: 'b', at: '1970-01-01T00:00:00.000Z' }])
})

test('a request reaches the inbox in the name of a session', () => {
  const { service } = startWith('a')
  const { notifyInbox, listInbox, readInbox } = service.inbox
  const ask = (input: object) => notifyInbox({ text: 'Look', client: 'me', ...input })
  expect(() => ask({})).toThrow(refusal('session_required'))
  expect(() => ask({ caller: 'gone' })).toThrow(refusal('not_found'))
  expect(() => ask({ caller: 'a', url: 'javascript:x' })).toThrow('"javascript:" links are not allowed')
  // The blank sessionId is ignored and the caller is used.
  const { request } = ask({ caller: 'a', sessionId: ' ' })
  expect(request).toMatchObject({ kind: 'other', sessionName: 'Session a', read: false, readAt: null })
  // The same text from the same session finds the earlier request, whose id stays while the link
  // is added to it.
  expect(ask({ sessionId: 'a', url: 'https://x.test' })).toMatchObject({
    created: false,
    request: { id: request.id, url: 'https://x.test' },
  })
  ask({ caller: 'a', text: 'Other' })
  expect(readInbox(request.id)).toMatchObject({ read: true })
  expect(() => readInbox('gone')).toThrow('No inbox request with id gone.')
  // Two requests exist, and the first was read above, so one is left unread.
  expect(listInbox()).toMatchObject({ unreadCount: 1, requests: [{}, {}] })
  expect(listInbox({ unreadOnly: true }).requests).toMatchObject([{ text: 'Other' }])
})

test('checklists are kept by title and number, for projects found in any way', async () => {
  const { service, store, workspaces } = startWith('ab')
  const { checklists } = service
  // The link lies outside the project's folder, so the project can only be found by following it.
  const link = join(mkdtempSync(join(homedir(), 'link-')), 'project')
  symlinkSync(workspaces[1]!.path, link)
  const create = (fields: object) => checklists.createChecklist({ title: 'Ship', client: 'me', ...fields })

  // A single string becomes a list of one trimmed item. The project given wins over the caller's
  // own, so the list belongs to Project b although session a made it.
  expect(await create({ items: ' One ', project: link, caller: 'a', due: '2020-01-01' })).toMatchObject({
    created: true,
    checklist: {
      workspaceName: 'Project b',
      overdue: true,
      createdByName: 'Session a',
      items: [{ n: 1, text: 'One' }],
    },
  })
  // ' ship' is the same title as 'Ship', and 'one' the same item as 'One', so only 'Two' is new
  // and the total is 2. The unknown caller is no error here and does not replace the creator.
  expect(await create({ title: ' ship', items: ['one', 'Two'], caller: 'gone' })).toMatchObject({
    created: false,
    checklist: { total: 2, done: 0, createdBy: 'a' },
  })
  await expect(create({ items: [1] })).rejects.toThrow('items must be a string or a list of strings')
  await expect(create({ project: 7 })).rejects.toThrow('project must be a workspace id, name or path')
  await expect(create({ project: 'none' })).rejects.toThrow(refusal('workspace_not_found'))
  await expect(create({ items: Array.from({ length: 101 }, (_, n) => `${n}`) })).rejects.toThrow(
    refusal('too_many'),
  )

  const tick = (item: unknown, done: unknown = true) => checklists.updateChecklistItem('SHIP', item, { done })
  const [first] = tick('1').items
  // The number may come as text or as a number. Ticking a ticked item leaves it exactly as it was.
  expect(tick(1).items[0]).toEqual(first)
  // Items count from 1 and there are two, so both 0 and 3 miss.
  for (const item of ['0', 0, 1.5, 3, 'x']) expect(() => tick(item)).toThrow(refusal('item_not_found'))
  expect(() => tick('')).toThrow('item is required (its number from 1, or its id)')
  expect(() => tick(1, 'yes')).toThrow('done must be true or false')
  expect(() => checklists.updateChecklistItem('Ship', 1, {})).toThrow('Send text or done.')
  expect(() => checklists.updateChecklistItem('Ship', 1, { text: ' ' })).toThrow(
    'text must be a non-empty string',
  )
  // Ticking the second item completes the list, which then no longer counts as overdue despite its
  // past date.
  expect(tick(2)).toMatchObject({ complete: true, overdue: false, done: 2 })
  // Finished lists are left out unless a status asks for them.
  expect(await checklists.listChecklists()).toEqual({ checklists: [] })
  const listed = await checklists.listChecklists({ status: 'done', project: 'project B' })
  expect(listed.checklists).toHaveLength(1)

  // The items are checked before the checklist is looked up, so the missing title is not what gets
  // reported.
  expect(() => checklists.addChecklistItems('none', [' ', ''])).toThrow('items is empty')
  // 'one' is already on the list and 'three' repeats 'Three', so one item is added. That makes 3,
  // and removing the first by its id leaves 2.
  expect(checklists.addChecklistItems('Ship', ['one', 'Three', 'three'])).toMatchObject({ added: 1 })
  expect(checklists.removeChecklistItem('Ship', first!.id).total).toBe(2)
  await expect(checklists.updateChecklist('none', {})).rejects.toThrow(
    'Send at least one of title, due, project.',
  )
  expect(await checklists.updateChecklist('Ship', { project: null })).toMatchObject({ workspaceId: null })
  // Created under another title and then renamed, because creating 'Ship' again would have
  // answered with the existing list.
  await create({ title: 'Ship 2' })
  await checklists.updateChecklist('Ship 2', { title: 'Ship' })
  expect(() => checklists.getChecklist('Ship')).toThrow(refusal('ambiguous_checklist'))
  expect(() => checklists.removeChecklist('none')).toThrow(refusal('checklist_not_found'))
  // A second workspace with the name and path of the first makes the project name ambiguous.
  store.set('workspaces', [...workspaces, { ...workspaces[0]!, id: 'twin', sessions: [] }])
  await expect(create({ project: 'project a' })).rejects.toThrow(refusal('ambiguous_project'))
})

test('agents unregister only workspaces that an agent registered, once nothing is left there', () => {
  const { service, store, workspaces, events } = startWith('ab')
  const { unregisterWorkspace } = service.workspaces
  expect(() => unregisterWorkspace('gone')).toThrow(refusal('workspace_not_found'))
  expect(() => unregisterWorkspace('project-a')).toThrow(refusal('not_ai_registered'))
  const [own, worktree] = workspaces.map(workspace => ({
    ...workspace,
    aiRegistration: { client: 'me', since: 0 },
  }))
  // Both now count as registered by an agent, and project-b hangs below project-a. That leaves
  // open sessions and the worktree as the reasons to refuse.
  store.set('workspaces', [own!, { ...worktree!, parentWorkspaceId: 'project-a' }])
  // Sessions are reported before worktrees, so the second reason shows only after both sessions
  // are closed.
  expect(() => unregisterWorkspace('project-a')).toThrow(
    refusal('has_sessions', 'The workspace still has 1 open session(s). Close them first.'),
  )
  for (const id of ['a', 'b']) service.closeSession(id)
  expect(() => unregisterWorkspace('project-a')).toThrow(refusal('has_worktrees'))
  // The worktree has to go first; its parent is refused as long as it exists.
  unregisterWorkspace('project-b')
  unregisterWorkspace('project-a')
  expect(store.get('workspaces')).toEqual([])
  expect(events.at(-1)).toEqual({ type: 'workspaceRemoved', workspaceId: 'project-a' })
})

test('agents change the hosts that an agent added, and check any', async () => {
  // Has no addedBy, so the service treats it as the user's.
  const host = { id: '1', name: 'Mine', target: 'me@there', enabled: true, createdAt: 0 }
  const list: RemoteHost[] = [host, { ...host, id: '2', name: 'Theirs', addedBy: 'api' }]
  const remoteHosts: RemoteHosts = {
    list: () => list,
    find: name => list.find(host => host.name === name),
    destination: target => (target.includes(' ') ? null : target),
    // Spreads the input over the host, so an id that got through would replace '1'. The
    // expectation below relies on this to show that id is filtered out.
    add: (input, createdAt, addedBy) =>
      input['name'] === 'Mine'
        ? { ok: false, error: 'name_taken' }
        : { ok: true, host: { ...host, ...input, createdAt, addedBy } },
    update: (id, input) =>
      id === '2' ? { ok: true, host: { ...list[1]!, ...input } } : { ok: false, error: 'not_found' },
    remove: () => true,
    // Hands the destination back as tmux, which lets the test see what check was called with.
    check: async destination => ({ connected: true, tookMs: 0, tmux: destination }),
  }
  const { hosts } = startWith('', { remoteHosts }).service
  expect(hosts.listRemoteHosts()).toMatchObject({
    hosts: [
      { destination: 'me@there', defaultCwd: null, claudeAccount: { mode: 'none' }, addedBy: 'user' },
      { addedBy: 'api' },
    ],
  })
  expect(() => hosts.addRemoteHost({ name: 'Mine' })).toThrow(refusal('name_taken'))
  expect(hosts.addRemoteHost({ name: 'New', id: 'x', createdAt: 5 }).host).toMatchObject({
    id: '1',
    addedBy: 'api',
  })
  // Refused for its origin before the store's update is reached, even with nothing to change.
  expect(() => hosts.updateRemoteHost('Mine', {})).toThrow(refusal('added_by_user'))
  expect(hosts.updateRemoteHost('Theirs', { enabled: false }).host.enabled).toBe(false)
  expect(hosts.removeRemoteHost('Theirs')).toMatchObject({ removed: true, host: { id: '2' } })
  expect(await hosts.checkRemoteHost('Mine')).toMatchObject({ check: { tmux: 'me@there' } })
  await expect(hosts.checkRemoteHost('None')).rejects.toThrow(refusal('unknown_host'))
})

/*
 * Checks the stores for relations, folders, inbox and checklists against a real record store on
 * disk, and what each of them makes of damaged records. Every test gets a fresh folder and store,
 * and most describe blocks build their subject on top of it. The shared `changed` mock shows
 * whether a call really altered something: a store that has nothing to write must not tell of a
 * change. Times are mostly handed in as small numbers, so that order and age can be followed by
 * hand.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { SessionRelation } from '../../shared/organisation/relations'
import type { Workspace } from '../../shared/records/workspaces'
import { openStore, type RecordStore } from '../records/store'
import { ChecklistStore } from './checklist-store'
import { checkInboxInput } from './inbox-input'
import { INBOX_MAX_REQUESTS, INBOX_READ_RETENTION_MS, InboxStore } from './inbox-store'
import { RecentSessions } from './recent-sessions'
import { SessionFolders } from './session-folders'
import { SessionRelations } from './session-relations'

let folder: string
let store: RecordStore
const changed = vi.fn()

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'organisation-'))
  store = openStore(join(folder, 'config.json'), folder)
  // The mock outlives a test, so calls counted earlier would spoil the counts in the next one.
  changed.mockClear()
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

describe('relations', () => {
  let relations: SessionRelations
  beforeEach(() => {
    relations = new SessionRelations(store, changed)
  })
  // Writes a relation as `a>b opened thread`, where the last word stands for an anchor.
  const shown = () =>
    relations.list().map(({ from, to, kind, anchor }) => `${from}>${to} ${kind}${anchor ? ' thread' : ''}`)

  test('a pair is there once, in either direction, and comes back only by the person’s hand', () => {
    relations.recordOpened('a', 'b', 1, { turnTs: null })
    expect(relations.add('b', 'a')).toBe(false)
    expect(relations.add('a', 'a')).toBe(false)
    // The one call is from `recordOpened`. The reversed pair and the relation of a session with
    // itself were both refused without a change.
    expect(changed).toHaveBeenCalledTimes(1)

    expect(relations.remove('b', 'a')).toBe(true)
    expect(relations.remove('a', 'b')).toBe(false)
    expect(changed).toHaveBeenLastCalledWith([])
    // The removal by the person is remembered for the pair, so an agent can't bring it back. The
    // person's own `add` can, and the new relation takes the new direction.
    expect(relations.addFromApi('a', 'b')).toBe('removed_by_user')
    expect(relations.add('b', 'a')).toBe(true)
    expect(shown()).toEqual(['b>a manual'])
  })

  test('an agent takes apart what agents made, and nothing else', () => {
    relations.recordOpened('a', 'thread', 1, { turnTs: null })
    relations.add('a', 'mine')
    expect(relations.addFromApi('a', 'b')).toBe('added')
    expect(relations.addFromApi('b', 'a')).toBe('exists')
    // The calls run in this order, which is why the second `b` finds nothing: the first has
    // removed it. The pair is given the other way round here, as its direction doesn't matter.
    expect(['thread', 'mine', 'b', 'b'].map(id => relations.deleteFromApi(id, 'a'))).toEqual([
      'reply_thread',
      'added_by_user',
      'removed',
      'none',
    ])
    // Unlike a removal by the person, one by an agent doesn't block the pair.
    expect(relations.addFromApi('a', 'b')).toBe('added')
  })

  test('a successor gets what it lacks, without becoming a reply thread', () => {
    relations.recordOpened('parent', 'x', 1, { turnTs: 't' })
    relations.recordOpened('x', 'child', 2, { turnTs: 't' })
    relations.add('x', 'y', 3)
    relations.add('q', 'y', 4)
    relations.remove('q', 'y')
    relations.add('x', 'q', 5)
    // `y` gets the relations to `parent` and `child`. The one between `x` and `y` would tie `y` to
    // itself, and `q` was removed from `y` by the person, so neither is passed on. `child` stays a
    // reply thread, whereas `y` doesn't become one of `parent`.
    expect(relations.inherit('x', 'y')).toBe(2)
    relations.forget('x')
    expect(shown()).toEqual(['parent>y opened', 'y>child opened thread'])

    // `child` isn't among the existing sessions, so its relation goes. The same call again finds
    // nothing to drop and tells nobody.
    relations.prune(new Set(['parent', 'y']))
    expect(shown()).toEqual(['parent>y opened'])
    changed.mockClear()
    relations.prune(new Set(['parent', 'y']))
    relations.forget('gone')
    expect(changed).not.toHaveBeenCalled()
  })

  test('a successor is never put below what it opened itself', () => {
    // Makes the chain a, b, c, d, e, and gives `b` a second opener, `x`. The way up from `c`
    // therefore branches at `b`.
    for (const [from, to] of ['ab', 'bc', 'cd', 'de', 'xb']) relations.recordOpened(from!, to!, 1)
    // Of the two relations of `d`, only the one to `e` is passed on. Taking over the one from `c`
    // would put `a` below `c`, which descends from `a` by way of `b`.
    expect(relations.inherit('d', 'a')).toBe(1)
    relations.forget('d')
    expect(shown().toSorted()).toEqual(['a>b opened', 'a>e opened', 'b>c opened', 'x>b opened'])
  })
})

test('damaged entries are left out, and everything else stays', () => {
  const good: SessionRelation = { from: 'a', to: 'b', kind: 'opened', at: 1 }
  const request = { id: 'r', sessionId: 's', kind: 'other', text: 'x', at: 1, createdAt: 1, client: 'c' }
  const item = { id: 'i', text: 'Tag', createdAt: 1 }
  const checklist = {
    id: 'c',
    title: 'Release',
    items: [null, item],
    createdAt: 1,
    updatedAt: 1,
    client: 'app',
  }
  const file = join(folder, 'config.json')
  // Each list mixes whole entries with broken ones: null, missing fields, a number for an id, a
  // session related to itself. A broken item costs a checklist that item and not the whole list,
  // and something that is no list reads as an empty one.
  const document = {
    sessionRelations: [null, { from: 'a' }, { ...good, to: 7 }, good, { ...good, to: 'a' }],
    sessionFolders: [{ id: 'f' }, { id: 'g', name: 'Work', isExpanded: true, createdAt: 1 }],
    inbox: [null, 'x', request, { id: 'r' }],
    checklists: [null, { id: 'x', title: 'y' }, checklist],
    recentSessions: { not: 'a list' },
  }
  // Written before the store is opened again below, since the store from `beforeEach` was opened
  // without these records.
  writeFileSync(file, JSON.stringify(document))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  store = openStore(file, folder)
  expect(new SessionRelations(store).list()).toEqual([good])
  expect(new SessionFolders(store).list()).toEqual([document.sessionFolders[1]])
  expect(new InboxStore(store).list()).toEqual([request])
  expect(new ChecklistStore(store).list()).toEqual([{ ...checklist, items: [item] }])
  expect(new RecentSessions(store).list()).toEqual([])
})

test('session folders are found by name, keep their order and let their sessions go', () => {
  const folders = new SessionFolders(store)
  const sessions = ['s', 't'].map(id => ({ id, name: id, cwd: '/', type: 'regular' as const }))
  store.set('workspaces', [{ id: 'w', name: 'w', path: '/', createdAt: 0, sessions } as Workspace])
  expect(folders.create('  ')).toBeNull()
  const a = folders.create(' Work ')!
  // `create` allows a second folder of the same name. That makes the name ambiguous for `resolve`,
  // while `createOrGet` settles for the first.
  const b = folders.create('work')!
  const c = folders.create('Later')!
  expect(a).toMatchObject({ name: 'Work', isExpanded: true })
  expect(folders.resolve('WORK')).toBe('ambiguous')
  expect(folders.resolve(b.id)).toEqual(b)
  expect(folders.createOrGet(' WORK')).toEqual({ folder: a, created: false })

  // The repeated id and the unknown one are passed over, and `c`, which isn't mentioned, follows
  // behind those that are.
  expect(folders.reorder([b.id, a.id, b.id, 'gone'])).toBe(true)
  expect(folders.list().map(({ id }) => id)).toEqual([b.id, a.id, c.id])
  expect(folders.reorder([])).toBe(false)
  expect(folders.setExpanded(['gone', c.id], false)).toBe(true)
  // Joined by `||`, the result is false only if both calls refuse: an unknown folder and a blank
  // name.
  expect(folders.rename('gone', 'x') || folders.rename(a.id, ' ')).toBe(false)

  expect(folders.moveSession('s', a.id)).toBe(true)
  expect(folders.moveSession('t', 'gone') || folders.moveSession('gone', a.id)).toBe(false)
  expect(folders.sessionIdsIn(a.id)).toEqual(['s'])
  expect(folders.remove(a.id)).toBe(true)
  expect(folders.remove(a.id)).toBe(false)
  // With its folder removed, the session is again what it was at the start.
  expect(store.get('workspaces')![0]!.sessions[0]).toEqual(sessions[0])
})

describe('inbox', () => {
  // Session, kind and text decide whether a request is the same as an unread one.
  const ask = { sessionId: 's', kind: 'question', text: 'Deploy?', client: 'agent' } as const

  test('an unread request that is raised again comes to the top', () => {
    const inbox = new InboxStore(store, changed)
    const first = inbox.add({ ...ask, url: 'https://a.example' }, 1)
    inbox.add({ ...ask, text: 'Other' }, 2)
    // Raised without a link this time, so the earlier link stays. `at` moves to 3, while the id
    // and `createdAt` remain.
    const again = inbox.add(ask, 3)
    expect(again).toEqual({ request: { ...first.request, at: 3 }, created: false })
    expect(inbox.list().map(({ text }) => text)).toEqual(['Deploy?', 'Other'])

    expect(inbox.markRead(first.request.id, 4)?.readAt).toBe(4)
    changed.mockClear()
    // Marking it a second time keeps the first time of reading and writes nothing.
    inbox.markRead(first.request.id, 5)
    expect(inbox.markRead('gone')).toBeNull()
    expect(changed).not.toHaveBeenCalled()
    // A request that was read no longer matches, so the same question becomes a new one. Together
    // with `Other` that makes two unread.
    expect(inbox.add(ask, 6).created).toBe(true)
    expect(inbox.unreadCount()).toBe(2)
  })

  test('the oldest go first, and those that were read before all others', () => {
    const inbox = new InboxStore(store)
    const ids = Array.from(
      { length: INBOX_MAX_REQUESTS },
      (_, at) => inbox.add({ ...ask, text: `${at}` }, at).request.id,
    )
    inbox.markRead(ids[9]!)
    // Over the limit by one, the inbox gives up the read request 9, although 0 to 8 are older.
    // With the next one nothing read is left, and the oldest, 0, goes.
    inbox.add({ ...ask, text: 'one more' }, 1000)
    inbox.add({ ...ask, text: 'and one' }, 1001)
    const left = new Set(inbox.list().map(({ id }) => id))
    expect(ids.filter(id => !left.has(id))).toEqual([ids[0], ids[9]])
  })

  test('a talkative session doesn’t push out what others ask', () => {
    const inbox = new InboxStore(store)
    inbox.add({ ...ask, sessionId: 'quiet' }, 0)
    // The other two sessions end up with 100 requests each, 201 together with the quiet one. The
    // one to go is the oldest among those that have most, raised at 1, and not the still older
    // question of `quiet`.
    for (let at = 1; at <= INBOX_MAX_REQUESTS; at++)
      inbox.add({ ...ask, text: `${at}`, sessionId: `${at % 2}` }, at)
    const left = inbox.list()
    expect(left).toHaveLength(INBOX_MAX_REQUESTS)
    expect(left.at(-1)!.sessionId).toBe('quiet')
  })

  test('a start drops what was read long ago and what nobody asks any more', () => {
    const inbox = new InboxStore(store)
    const add = (text: string, sessionId = 's') => inbox.add({ ...ask, text, sessionId }, 0).request.id
    inbox.markRead(add('just in time'), 1)
    inbox.markRead(add('too old'), 0)
    add('gone', 'gone')
    add('unread')
    // One millisecond past the retention time: what was read at 1 is exactly as old as allowed and
    // stays, what was read at 0 goes. The unread request of `gone` goes with its session.
    inbox.prune(new Set(['s']), INBOX_READ_RETENTION_MS + 1)
    expect(
      inbox
        .list()
        .map(({ text }) => text)
        .sort(),
    ).toEqual(['just in time', 'unread'])
    // Takes `just in time`, the one read request left, so that `forget` below has just the unread
    // one to remove.
    expect(inbox.clearRead()).toBe(1)
    inbox.forget('s')
    expect(inbox.list()).toEqual([])
  })

  const url = (url: unknown) => ({ text: 'x', url })
  // An object is the cleaned input, a string the refusal. In the second row the cut at 200 leaves
  // a space at the end, which goes too. The emoji takes two UTF-16 units, of which one would fit,
  // so it is dropped whole. The long address has 8 + 1993 = 2001 characters, one too many.
  test.each([
    [
      { kind: null, text: ' a\n\n b ' },
      { kind: 'other', text: 'a b' },
    ],
    [{ text: `${'x'.repeat(199)} y` }, { kind: 'other', text: 'x'.repeat(199) }],
    [{ text: `${'x'.repeat(199)}😀` }, { kind: 'other', text: 'x'.repeat(199) }],
    [url(' mailto:a@b '), { kind: 'other', text: 'x', url: 'mailto:a@b' }],
    [url(''), { kind: 'other', text: 'x' }],
    [{ kind: 'Login', text: 'x' }, 'kind must be one of login, review, question, other'],
    [{ text: '\u2028 ' }, 'text is required'],
    [url(7), 'url must be a string'],
    [url('  '), 'url must be an absolute URL (e.g. https://…)'],
    [url('example.com/a'), 'url must be an absolute URL (e.g. https://…)'],
    [url(`https://${'x'.repeat(1993)}`), 'url is limited to 2000 characters'],
    [url('JavaScript:alert(1)'), '"javascript:" links are not allowed'],
  ])('checks %j', (input, expected) => {
    const checked = checkInboxInput(input)
    expect(checked.ok ? checked.input : checked.message).toEqual(expected)
  })
})

describe('checklists', () => {
  let checklists: ChecklistStore
  beforeEach(() => {
    checklists = new ChecklistStore(store, changed)
  })
  // The `!` makes a test fail at once if there was no room. Without `now` the store takes the
  // current time.
  const make = (title: string, more = {}, now?: number) =>
    checklists.create({ title, client: 'app', ...more }, now)!.checklist

  test('an open one of the same title takes what is new', () => {
    const plan = make('Release Plan', { items: ['Write docs', 'write DOCS'] }, 1)
    expect(plan.items).toHaveLength(1)
    changed.mockClear()
    // Nothing is new here, so the checklist comes back with its old `updatedAt` and nobody is
    // told.
    expect(checklists.create({ title: 'release plan', items: ['Write docs'], client: 'x' })).toEqual({
      checklist: plan,
      created: false,
    })
    expect(changed).not.toHaveBeenCalled()
    // The due date is new, so the time changes with it. The title keeps its first spelling.
    expect(make('release plan', { due: '2026-03-01' }, 2)).toEqual({
      ...plan,
      due: '2026-03-01',
      updatedAt: 2,
    })

    // Checking its only item completes the plan. The same title then creates a second checklist,
    // and from there on the name fits two.
    checklists.updateItem(plan.id, plan.items[0]!.id, { done: true })
    make('release plan')
    expect(checklists.resolve(' Release  plan ')).toBe('ambiguous')
  })

  test('an item keeps the first time it was checked at', () => {
    const { id, items } = make('List', { items: ['a'] })
    const check = (done: boolean, at: number) =>
      checklists.updateItem(id, items[0]!.id, { done }, at)!.items[0]!
    expect(check(true, 5).doneAt).toBe(5)
    expect(check(true, 6).doneAt).toBe(5)
    // Unchecked, the item has no `doneAt` left, so checking it at 8 counts as a first time again.
    expect(check(false, 7)).toEqual(items[0])
    expect(check(true, 8).doneAt).toBe(8)
    expect(checklists.updateItem(id, items[0]!.id, { text: 'b' }, 9)!.items[0]).toMatchObject({
      text: 'b',
      doneAt: 8,
    })
    expect(checklists.updateItem(id, 'gone', { done: true })).toBeNull()
    expect(checklists.removeItem(id, items[0]!.id)!.items).toEqual([])
  })

  test('a batch that doesn’t fit changes nothing', () => {
    const texts = (count: number, word = 'item') =>
      Array.from({ length: count }, (_, place) => `${word} ${place}`)
    const { id } = make('Long', { items: texts(98) })
    // 98 and 3 make 101 items, one above the limit, and not even the two that would fit are added.
    expect(checklists.addItems(id, texts(3, 'new'))).toBeNull()
    expect(checklists.get(id)!.items).toHaveLength(98)
    expect(checklists.addItems(id, texts(2, 'new'))!.added).toBe(2)
    // With `Long` these make a hundred checklists, the most there may be. `List 7` is still
    // accepted, because the open checklist of that title takes the call.
    for (let place = 1; place < 100; place++) make(`List ${place}`)
    expect(checklists.create({ title: 'One more', client: 'app' })).toBeNull()
    expect(checklists.create({ title: 'List 7', client: 'app' })).not.toBeNull()
  })

  test('they stand in the order in which they matter, and outlive their project', () => {
    // Checks the only item at `at`, which completes the checklist at that time.
    const done = (title: string, at: number) => {
      const { id, items } = make(title, { items: ['x'] }, 1)
      checklists.updateItem(id, items[0]!.id, { done: true }, at)
    }
    done('done first', 10)
    done('done last', 20)
    make('undated', { workspaceId: 'w' }, 1)
    make('due, newer', { due: '2026-03-01' }, 3)
    make('due, older', { due: '2026-03-01', workspaceId: 'w' }, 2)
    const titles = () => checklists.list().map(({ title }) => title)
    // Open ones with a due date come first, and of the same date the one created earlier. Then
    // follow those without a date, and at the end the completed ones, the latest first.
    expect(titles()).toEqual(['due, older', 'due, newer', 'undated', 'done last', 'done first'])
    expect(checklists.list({ status: 'open', workspaceId: 'w' })).toHaveLength(2)

    changed.mockClear()
    checklists.forgetWorkspace('w', 9)
    checklists.prune(new Set())
    // `forgetWorkspace` releases two checklists in one write. After that `prune` finds no link to
    // drop, although its set is empty.
    expect(changed).toHaveBeenCalledTimes(1)
    expect(checklists.list({ workspaceId: 'w' })).toEqual([])
    expect(titles()).toHaveLength(5)
  })
})

/*
 * Checks what PhoneSessions gives to phones, with a real record store in a folder made anew for
 * each test. The tests write workspaces, settings or templates to the store, build a PhoneSessions
 * whose other dependencies return fixed values, and compare the ids and rows that come out. Order
 * and folders come first, then threads and relations, then the contents of single rows.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { SessionRelation } from '../../../shared/organisation/relations'
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'
import { openStore, type RecordStore } from '../../records/store'
import { PhoneSessions } from './phone-sessions'

let folder: string
let store: RecordStore
// Vitest runs the returned function after the test, so the folder goes with it and no record
// reaches the next test.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sessions-'))
  store = openStore(join(folder, 'config.json'), folder)
  return () => rmSync(folder, { recursive: true })
})

const session = (id: string, more: Partial<TerminalSession> = {}): TerminalSession => ({
  id,
  name: id.toUpperCase(),
  cwd: '',
  type: 'regular',
  ...more,
})
const workspace = (
  id: string,
  createdAt: number,
  sessions: TerminalSession[],
  more: Partial<Workspace> = {},
) => ({
  id,
  name: id,
  path: '/',
  createdAt,
  sessions,
  ...more,
})

/**
 * The folder `gone`, which a session names below, isn't among these, so that session has to count
 * as unfiled.
 */
const FOLDERS = ['f', 'empty', 'threads'].map(id => ({
  id,
  name: `Folder ${id}`,
  isExpanded: true,
  createdAt: 0,
}))

interface Situation {
  relations?: SessionRelation[]
  recent?: string[]
  order?: string[] | null
  statuses?: SessionScreenStatus[]
}

/**
 * Ids choose the state: only `stopped` lacks a terminal and only `exited` has exited. The replaced
 * word shows whether a text went through maskLine.
 */
const phoneSessions = ({ relations = [], recent = [], order = null, statuses = [] }: Situation = {}) =>
  new PhoneSessions({
    store,
    relations: () => relations,
    sessionFolders: () => FOLDERS,
    recentSessions: () => recent,
    sidebarOrder: () => order,
    statuses: () => statuses,
    hasTerminal: id => id !== 'stopped',
    hasExited: id => id === 'exited',
    agentOf: id => (id === 'role' ? 'codex' : null),
    maskLine: text => text.replace('token', '***'),
  })
const idsOf = ({ sessions }: { sessions: { id: string }[] }) => sessions.map(({ id }) => id).join()

test('sessions come by folder, pinned ones and those viewed lately first, else as in the sidebar', () => {
  // Home leads although it was created last, and the worktree follows its parent `early` although
  // its 1 is the lowest time.
  store.set('workspaces', [
    workspace('late', 3, [session('d'), session('e', { isPinned: true })]),
    workspace('early', 2, [
      session('b'),
      session('c', { sessionFolderId: 'f' }),
      session('g', { sessionFolderId: 'gone' }),
    ]),
    workspace('home', 9, [session('a', { sessionFolderId: 'f', isPinned: true })], { isHome: true }),
    workspace('tree', 1, [session('w')], { parentWorkspaceId: 'early', branchName: 'x' }),
  ])
  // Folder f gives the pinned a, then c. The unfiled follow: e because it is pinned, then b, g, w
  // and d.
  expect(idsOf(phoneSessions().list())).toBe('a,c,e,b,g,w,d')
  // d passes b but not the pinned e, and c can't leave its folder or pass a there. The second d
  // and the unknown `old` change nothing.
  expect(idsOf(phoneSessions({ recent: ['d', 'c', 'd', 'old'] }).list())).toBe('a,c,e,d,b,g,w')
  // Here d passes b because the sidebar reports it first; folders and pins still outweigh that
  // order.
  expect(idsOf(phoneSessions({ order: ['d', 'old', 'b'] }).list())).toBe('a,c,e,d,b,g,w')

  // With d viewed the order is a, c, e, d, b, so index 4 is b. Only folder f has a session in it,
  // but all three are named in the full list.
  const { sessions, sessionFolders, allSessionFolders, tree } = phoneSessions({ recent: ['d'] }).list()
  expect([sessions[4], sessionFolders.length, allSessionFolders!.length]).toMatchObject([{ id: 'b' }, 1, 3])
  expect(sessions.find(({ id }) => id === 'g')).not.toHaveProperty('sessionFolderId')
  // What was viewed lately doesn't move the trees.
  expect(tree).toEqual({ rows: [], unlinked: [...'aebcgwd'] })

  // Without worktrees w is gone, and without the session tree its key is missing altogether, not
  // empty.
  store.set('settings', { ...store.get('settings')!, showWorktrees: false, showSessionTree: false })
  const without = phoneSessions().list()
  expect([idsOf(without), 'tree' in without]).toEqual(['a,c,e,b,g,d', false])
})

test('reply threads and background sessions are marked, and count for no folder or tree', () => {
  const inFolder = { sessionFolderId: 'threads' }
  store.set('workspaces', [
    workspace('w', 0, [
      session('a'),
      session('b'),
      session('t', inFolder),
      session('h', { ...inFolder, hidden: true }),
    ]),
  ])
  // a opened both b and t, but only the relation with an anchor makes its target a thread.
  const opened = { from: 'a', kind: 'opened', at: 1 } as const
  const relations = [
    { ...opened, to: 'b' },
    { ...opened, to: 't', anchor: { turnTs: null } },
  ]
  const sessions = phoneSessions({ relations })
  const list = sessions.list()
  const unlisted = list.sessions.filter(({ thread }) => thread)
  // h counts as a thread because it is hidden; no anchored relation leads to it, so it has no
  // origin to name.
  expect(unlisted.map(({ id, threadOf }) => [id, threadOf])).toEqual([
    ['t', 'a'],
    ['h', undefined],
  ])
  expect([list.sessionFolders, list.tree]).toEqual([
    [],
    {
      rows: [
        { id: 'a', depth: 0 },
        { id: 'b', depth: 1 },
      ],
      unlinked: [],
    },
  ])
  // It asks for its own surroundings all the same.
  expect(sessions.related('t')).toMatchObject({
    name: 'T',
    above: [{ id: 'a', indent: 0 }],
    beside: [{ id: 'b' }],
  })
  expect(sessions.related('nobody')).toBeNull()
  // Neither t nor h is offered, although t was opened from a as well.
  expect(sessions.mentions('b', '').map(({ id, relation }) => [id, relation])).toEqual([['a', 'above']])
})

test('a row says what its session does and shows, without secrets', () => {
  // The prefix has 22 characters, so 19,978 more make exactly the 20,000 that are allowed. `long`
  // has one too many.
  const logo = `data:image/png;base64,${'A'.repeat(19_978)}`
  const template = { name: '', command: '' }
  store.set('customTemplates', [
    { ...template, id: 'fits', logo },
    { ...template, id: 'long', logo: `${logo}A` },
    { ...template, id: 'jpeg', logo: 'data:image/jpeg;base64,AA' },
  ])
  const aiControl = { client: 'x', since: 0 }
  const names = ['waiting', 'working', 'error', 'idle', 'stopped', 'exited']
  store.set('workspaces', [
    workspace('w', 0, [
      ...names.map(id => session(id)),
      session('logo', { templateId: 'fits', aiControl }),
      session('ai', { templateId: 'long', aiControl }),
      session('none', { templateId: 'jpeg' }),
      session('role', {
        role: 'lead',
        templateId: 'fits',
        memo: ' ',
        memoPages: ['x', '', 'y'],
      }),
      session('remote', { remote: { host: 'ada@box', conversation: { agent: 'claude', id: 'c' } } }),
      session('new'),
    ]),
  ])
  // The last two report `done`, yet their rows must say `stopped` and `exited`. Every status
  // carries a question and an error, so a row that shows one in the wrong state fails.
  const states = ['waiting', 'working', 'error', 'idle', 'done', 'done'] as const
  const statuses = names.map((sessionId, index) => ({
    sessionId,
    state: states[index]!,
    question: 'a token?',
    error: 'no token',
  }))
  const { sessions, templateLogos } = phoneSessions({ statuses }).list()
  const row = (id: string) => sessions.find(session => session.id === id)!
  expect(names.map(id => row(id).state)).toEqual(names)
  expect([row('waiting').question, row('error').error]).toEqual(['a ***?', 'no ***'])
  expect([row('working'), row('error')].every(row => !row.question)).toBe(true)
  // A logo outweighs AI control, a refused logo falls back to it, and a role outweighs both.
  expect(['logo', 'ai', 'none', 'role'].map(id => row(id).icon)).toEqual(['logo', 'ai', undefined, 'role'])
  expect(row('role')).toMatchObject({ workRole: 'lead', agent: 'codex', memoPages: 2 })
  expect(row('remote')).toMatchObject({ host: 'box', agent: null })
  expect(templateLogos).toEqual({ fits: logo })
})

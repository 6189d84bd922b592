/*
 * Sends the requests of a page by name and checks both the answer and what the store holds
 * afterwards. Each test has a temporary folder with records of its own; opening the same folder
 * again stands for a restart. The mocks in the records show what the rest of the application was
 * told, such as which sessions to forget. The last tests turn to files and requests that are of no
 * use, and to what must survive them.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type { RequestName } from '../../bridge/types'
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/records/settings'
import type { RemoteTarget, TerminalSession, Workspace } from '../../shared/records/workspaces'
import { playgroundName } from './playgrounds'
import { openStore } from './store'
import { openRecords, type Records } from './test-records'

let folder: string
let records: Records
beforeEach(() => {
  // The temporary folder can itself be a symbolic link, as on macOS. Paths are compared as text
  // below, so they start from the real one.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'records-')))
  records = openRecords(folder)
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const names = (items: { name: string }[]) => items.map(item => item.name)
async function addWorkspace(name: string): Promise<Workspace> {
  // This is what the folder picker will answer; it stays set until a test changes it.
  records.picked = join(folder, name)
  mkdirSync(records.picked, { recursive: true })
  const answer = await records.ask('addWorkspace')
  if (!answer?.success) throw new Error('not added')
  return answer.data
}
async function addSession(workspaceId: string, name: string): Promise<TerminalSession> {
  // The two places left undefined come before the name; the second of them is the start command.
  const answer = await records.ask('addSession', workspaceId, 'regular', undefined, undefined, name)
  if (!answer?.success) throw new Error('not added')
  return answer.data
}

describe('workspaces', () => {
  test('start with a session in their folder, keep their order and survive a restart', async () => {
    const a = await addWorkspace('a')
    expect(a).toMatchObject({
      name: 'a',
      path: join(folder, 'a'),
      sessions: [{ name: 'Main', cwd: join(folder, 'a'), type: 'regular' }],
    })
    // Pages list them by the time at which each was made.
    await eventually(() => expect(Date.now()).toBeGreaterThan(a.createdAt))
    const b = await addWorkspace('b')
    // Null is a picker that was closed without a choice: nothing is added.
    records.picked = null
    expect(await records.ask('addWorkspace')).toBeNull()
    expect(await records.ask('reorderWorkspaces', [b.id, a.id])).toBe(true)
    expect(await records.ask('togglePinWorkspace', b.id)).toBe(true)
    expect(await records.ask('togglePinWorkspace', b.id)).toBe(false)
    // False is also the answer for an unknown workspace, not just for one that is no longer
    // pinned.
    expect(await records.ask('togglePinWorkspace', 'none')).toBe(false)

    records = openRecords(folder)
    // The chosen order is what was stored. The home workspace is not there yet: it appears once
    // the list has been asked for.
    expect(names(records.store.get('workspaces')!)).toEqual(['b', 'a'])
    const home = `${userInfo().username}@${hostname()}`
    // The page gets a and b by age, whatever their stored order. Home comes first although it is
    // the youngest.
    expect(names(await records.ask('getWorkspaces'))).toEqual([home, 'a', 'b'])
    expect(names(records.store.get('workspaces')!)).toEqual([home, 'b', 'a'])
  })

  test('are removed with all that belongs to them, but never the home workspace', async () => {
    const a = await addWorkspace('a')
    const second = await addSession(a.id, 'Second')
    const storedAtForget: boolean[] = []
    // Notes at the moment of each call whether the session is still in the store; afterwards it
    // would be too late to tell.
    records.forgetSession.mockImplementation(id => {
      const stored = records.store.get('workspaces')!.flatMap(workspace => workspace.sessions)
      storedAtForget.push(stored.some(session => session.id === id))
    })
    expect(await records.ask('removeWorkspace', a.id)).toBe(true)
    expect(records.forgetSession.mock.calls).toEqual([[a.sessions[0]!.id], [second.id]])
    // Sessions are forgotten while their records still exist, so whoever forgets one can still
    // look it up.
    expect(storedAtForget).toEqual([true, true])
    expect(records.forgetWorkspace.mock.calls).toEqual([[a.id]])

    const [home] = await records.ask('getWorkspaces')
    expect(await records.ask('removeWorkspace', home!.id)).toBe(false)
    // A second removal finds nothing and says so instead of failing.
    expect(await records.ask('removeWorkspace', a.id)).toBe(false)
    expect(await records.ask('getWorkspaces')).toEqual([home])
  })

  test('lie in sidebar folders, and stay when their folder goes', async () => {
    const { id } = await addWorkspace('a')
    // Two folders may have the same name; only their ids tell them apart.
    const [one, two] = [await records.ask('createFolder', 'One'), await records.ask('createFolder', 'One')]
    expect(one).toMatchObject({ name: 'One', isExpanded: true })
    expect(await records.ask('moveWorkspaceToFolder', id, one.id)).toBe(true)
    expect(await records.ask('renameFolder', two.id, 'Two')).toBe(true)
    expect(await records.ask('renameFolder', 'none', 'Two')).toBe(false)
    // The answer is the new state: the folder began expanded, so one toggle gives false.
    expect(await records.ask('toggleFolderExpanded', two.id)).toBe(false)
    expect(await records.ask('setFoldersExpanded', [one.id], false)).toBe(true)
    // Just one of the two is named. It goes to the front and the other follows, so a short list
    // loses no folder.
    expect(await records.ask('reorderFolders', [two.id])).toBe(true)
    expect(await records.ask('getFolders')).toEqual([
      { ...two, name: 'Two', isExpanded: false },
      { ...one, isExpanded: false },
    ])
    expect(records.store.get('workspaces')![0]!.folderId).toBe(one.id)
    const written = vi.fn()
    records.store.on('saved', written)
    expect(await records.ask('removeFolder', one.id)).toBe(true)
    // The folder and the workspace's link to it go in a single write. With two, a stop in between
    // could leave a workspace in a folder that no longer exists.
    expect(written).toHaveBeenCalledOnce()
    expect(names(await records.ask('getFolders'))).toEqual(['Two'])
    expect(records.store.get('workspaces')![0]).not.toHaveProperty('folderId')
  })
})

describe('the home workspace', () => {
  // The request takes whole settings, so a change is laid over those that are stored now.
  const saveSettings = async (change: Partial<AppSettings>) =>
    records.ask('saveSettings', { ...(await records.ask('getSettings')), ...change })

  test('follows the settings with all its sessions', async () => {
    await addWorkspace('a')
    const [home] = await records.ask('getWorkspaces')
    expect(home).toMatchObject({ isHome: true, path: records.homeFolder })
    await addSession(home!.id, 'Second')

    mkdirSync(join(records.homeFolder, 'desk'))
    await saveSettings({ homeWorkspacePath: '~/desk' })
    const [moved] = await records.ask('getWorkspaces')
    const desk = join(records.homeFolder, 'desk')
    // The id stays the same: the workspace is moved, not made anew, and both sessions go along
    // with it.
    expect(moved).toMatchObject({ id: home!.id, path: desk, sessions: [{ cwd: desk }, { cwd: desk }] })

    // A folder that does not exist is reported with a warning, which is expected here.
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    // "desk" is found because a relative path starts at the home folder. A blank one names no
    // folder, hence false.
    const folders = ['~/desk', 'desk', '/no/such/folder', ' ']
    const found = await Promise.all(folders.map(path => records.ask('hasSettingsFolder', path)))
    expect(found).toEqual([true, true, false, false])
    await saveSettings({ homeWorkspacePath: '/no/such/folder' })
    // A setting that leads nowhere falls back to the home folder and does not leave the workspace
    // at "desk".
    expect((await records.ask('getWorkspaces'))[0]!.path).toBe(records.homeFolder)
  })

  test('stays with all that runs there when it is hidden, and is made only to be shown', async () => {
    await saveSettings({ showHomeWorkspace: false })
    // Hidden before it was ever made, it is not made at all.
    expect(await records.ask('getWorkspaces')).toEqual([])
    await saveSettings({ showHomeWorkspace: true })
    const shown = await records.ask('getWorkspaces')
    expect(shown).toMatchObject([{ isHome: true }])
    await saveSettings({ showHomeWorkspace: false })
    // Hidden after it was made, it stays in the list with the same sessions, since something may
    // be running in them.
    expect(await records.ask('getWorkspaces')).toEqual(shown)
    expect(records.forgetSession).not.toHaveBeenCalled()
  })
})

test('a playground is a new folder among the downloads', async () => {
  const playground = await records.ask('createPlayground')
  expect(playground).toMatchObject({ isPlayground: true, sessions: [{ cwd: playground.path }] })
  // The thirteen digits are the time in milliseconds.
  expect(playground.path).toMatch(new RegExp(`^${join(folder, 'Downloads', 'playground-')}\\d{13}$`))
  expect(realpathSync(playground.path)).toBe(playground.path)
  // The month is given as 2 and shown as 3. Only hours and minutes are filled up to two digits.
  expect(playgroundName(new Date(2026, 2, 4, 5, 6))).toBe('Playground 3-4 05:06')
})

describe('sessions', () => {
  let workspace: Workspace
  // Read from the store at each call, so that it shows the state after the latest request.
  const stored = () => records.store.get('workspaces')!.find(({ id }) => id === workspace.id)!.sessions
  beforeEach(async () => {
    workspace = await addWorkspace('a')
  })

  test('are renamed, pinned, reordered and given a memo', async () => {
    const { id } = await addSession(workspace.id, '')
    // An empty name is replaced, so no session is without one.
    expect(stored()[1]!.name).toBe('Terminal')
    expect(await records.ask('renameSession', workspace.id, id, 'Build')).toBe(true)
    expect(await records.ask('togglePinSession', workspace.id, id)).toBe(true)
    // Only one session is named, and it moves ahead of "Main", which is not lost.
    expect(await records.ask('reorderSessions', workspace.id, [id])).toBe(true)
    // The number among the pages is dropped and the two texts are kept.
    await records.ask('updateSessionMemo', workspace.id, id, 'one', ['two', 3 as never, 'four'])
    // Without pages in the request the stored ones stay; only an empty list removes them.
    await records.ask('updateSessionMemo', workspace.id, id, 'uno')
    expect(stored()[0]).toMatchObject({
      name: 'Build',
      isPinned: true,
      memo: 'uno',
      memoPages: ['two', 'four'],
    })

    expect(await records.ask('togglePinSession', workspace.id, id)).toBe(false)
    // The last list is what the sender knew before its change: memo first, then the pages. The
    // store has a page "two" that is missing there, so the sender never saw it and cannot have
    // meant to delete it. "uno" becomes "uno, due", "four" stays, and "two" is kept between them.
    const both = await records.ask(
      'updateSessionMemo',
      workspace.id,
      id,
      'uno, due',
      ['four'],
      ['uno', 'four'],
    )
    expect(both).toEqual(['uno, due', 'two', 'four'])
    await records.ask('updateSessionMemo', workspace.id, id, '', [])
    // Neither the pin nor the pages leave a value behind, while an emptied memo stays as empty
    // text.
    expect(stored()[0]).toEqual({ id, name: 'Build', cwd: workspace.path, type: 'regular', memo: '' })

    expect(await records.ask('renameSession', workspace.id, 'none', 'x')).toBe(false)
    expect(await records.ask('renameSession', 'none', id, 'x')).toBe(false)
    expect(await records.ask('reorderSessions', 'none', [id])).toBe(false)
  })

  test('are forgotten when they are removed, but not through another workspace', async () => {
    const other = await addWorkspace('b')
    const main = workspace.sessions[0]!.id
    expect(await records.ask('removeSession', 'none', main)).toBe(false)
    // True although nothing was removed: the workspace exists, but the session is not one of its
    // own. The next line makes sure that it was not forgotten either.
    expect(await records.ask('removeSession', other.id, main)).toBe(true)
    expect(records.forgetSession).not.toHaveBeenCalled()
    expect(await records.ask('removeSession', workspace.id, main)).toBe(true)
    expect(records.forgetSession.mock.calls).toEqual([[main]])
    expect(records.removeIfSpentEphemeral).toHaveBeenLastCalledWith(workspace.id)
    // A workspace may be left without any session.
    expect(stored()).toEqual([])
  })

  test('carry a role and tags', async () => {
    const { id } = workspace.sessions[0]!
    const label = (change: object) => records.ask('setSessionLabels', id, change)
    // Tags are trimmed, and "A" counts as a repetition of "a"; the spelling that came first wins.
    expect(await label({ role: 'lead', tags: [' a ', 'A', 'b'] })).toEqual({ role: 'lead', tags: ['a', 'b'] })
    // Watched only from here on, after the first change, so that the three requests below must
    // write nothing.
    const written = vi.spyOn(records.store, 'set')
    // What a change does not mention keeps its value, and labels that stay equal are not stored
    // again.
    expect(await label({ role: 'lead' })).toEqual({ role: 'lead', tags: ['a', 'b'] })
    // An unknown role spoils the whole change: the empty tags sent along with it do not take
    // effect either.
    expect(await label({ role: 'boss', tags: [] })).toBeNull()
    expect(await records.ask('setSessionLabels', 'none', { role: null })).toBeNull()
    expect(written).not.toHaveBeenCalled()
    expect(await label({ role: null, tags: [] })).toEqual({ role: null, tags: [] })
    // Cleared labels leave the session as it was when it was made.
    expect(stored()).toEqual(workspace.sessions)
  })

  test('open in the chat once, when their saved template says so', async () => {
    const template = { id: 't', name: 'Chat', command: 'claude', openIn: 'chat' as const }
    await records.ask('saveTemplates', [template, { id: 'u', name: 'Shell', command: 'ls' }])
    // The wrapper turns an error thrown at once into a rejection, so either way of failing is
    // accepted.
    await expect(async () => records.ask('saveTemplates', null as never)).rejects.toThrow('no templates')
    // The refused request has not emptied the list.
    expect(await records.ask('getTemplates')).toHaveLength(2)
    const add = async (templateId: string) => {
      const answer = await records.ask(
        'addSession',
        workspace.id,
        'regular',
        undefined,
        'run',
        'S',
        templateId,
      )
      return answer?.success && answer.data
    }
    const chat = await add('t')
    // The command comes from the request, "run", and not from the template, whose own is "claude".
    expect(chat).toMatchObject({ initialCommand: 'run', templateId: 't', openInChat: true })
    expect(await add('u')).not.toHaveProperty('openInChat')
    // This id was not among the saved templates and is accepted all the same.
    expect(await add('builtin-codex')).toMatchObject({ templateId: 'builtin-codex' })
    // An unknown template does not prevent the session; its id is just not noted.
    expect(await add('none')).not.toHaveProperty('templateId')

    const { id } = chat as TerminalSession
    expect(await records.ask('clearOpenInChat', id)).toBe(true)
    // Only the first one to ask gets true, so the chat is not opened a second time.
    expect(await records.ask('clearOpenInChat', id)).toBe(false)
    expect(stored().some(session => session.openInChat)).toBe(false)
  })

  test('added while another one waits are both kept', async () => {
    // Sent together without waiting: if both worked from the same old list, the later write would
    // drop the other's session.
    await Promise.all([addSession(workspace.id, 'One'), addSession(workspace.id, 'Two')])
    expect(names(stored())).toEqual(['Main', 'One', 'Two'])
    expect(await records.ask('addSession', 'none', 'regular')).toBeNull()
    expect(await records.ask('addSession', workspace.id, 'worktree')).toBeNull()
  })
})

describe('a session on another machine', () => {
  let workspaceId: string
  const add = (remote: unknown, command?: string) =>
    records.ask('addSession', workspaceId, 'regular', undefined, command, 'Far', undefined, remote)
  beforeEach(async () => {
    workspaceId = (await addWorkspace('a')).id
  })

  test('keeps its start command and the host’s account in its target', async () => {
    // The page names the host only by its id. The address and the account in the expected target
    // are filled in on this side.
    const answer = await add({ hostId: 'box', cwd: '/srv' }, 'claude')
    const remote: RemoteTarget = {
      host: 'me@box',
      hostId: 'box',
      cwd: '/srv',
      command: 'claude',
      claudeAccount: { via: 'fixed', name: 'team' },
    }
    expect(answer).toMatchObject({ success: true, data: { name: 'Far', remote } })
    // The command is to run on the other machine, so it must not also stand as one for the local
    // shell.
    expect(answer?.success && answer.data).not.toHaveProperty('initialCommand')
  })

  test('is refused with the reason', async () => {
    const tmux = { socket: 'default', name: 'work' }
    // Both are sent at once, so the second has to be checked against a session that has only just
    // been added.
    const both = await Promise.all([add({ hostId: 'box', tmux }), add({ hostId: 'box', tmux })])
    expect(both.map(answer => answer?.success)).toEqual([true, false])
    const refusals: [unknown, string][] = [
      [{ hostId: 'off' }, 'That host is turned off in Settings › Remote hosts'],
      [{ hostId: 'gone' }, 'That host is not in Settings › Remote hosts'],
      [{ host: '-oProxyCommand=x' }, 'Not a valid ssh host or remote folder'],
      [{ hostId: 'box', tmux }, 'Another session already shows that tmux session'],
      ['text', 'That host is not in Settings › Remote hosts'],
    ]
    for (const [remote, error] of refusals) {
      expect(await add(remote)).toEqual({ success: false, error, errorType: 'UNKNOWN_ERROR' })
    }
    // "Main" and the one tmux session: the refusals have left nothing behind.
    expect(records.store.get('workspaces')![0]!.sessions).toHaveLength(2)
  })
})

test('saved settings replace the stored ones, except what has operations of its own', async () => {
  const settings = await records.ask('getSettings')
  expect(settings).toMatchObject({ theme: 'dark', defaultShell: 'zsh', agentHooks: { enabled: false } })
  const loopDetection = { countMode: 'start' as const, debounceMs: 1, stoppedIdleMs: 2 }
  const first = { ...settings, customEditorPath: 'vi', phone: { enabled: true }, loopDetection }
  // The first save is taken as it was sent, including phone and loopDetection.
  expect(await records.ask('saveSettings', first)).toBe(true)
  expect(await records.ask('getSettings')).toEqual(first)

  const kept = { agentHooks: { ...settings.agentHooks, enabled: true }, phone: first.phone, loopDetection }
  // Set past the request, as if other operations had changed these parts since the page read its
  // settings.
  records.store.set('settings', { ...first, ...kept })
  await records.ask('saveSettings', { ...settings, theme: 'light', phone: { enabled: false } })
  // The theme is the page's, but its older agentHooks and phone don't undo the stored ones, and
  // loopDetection survives although the page did not send it. The editor "vi" is not among the
  // exceptions and goes.
  expect(await records.ask('getSettings')).toEqual({ ...settings, theme: 'light', ...kept })
  // Told of the merged settings, not of those that the page sent.
  expect(records.applySessionStatusSetting).toHaveBeenLastCalledWith(await records.ask('getSettings'))
  await expect(async () => records.ask('saveSettings', null as never)).rejects.toThrow('no settings')
})

test('the first start takes the person’s own shell, and a later one what is stored', () => {
  const file = join(folder, 'first', 'config.json')
  const shellAfter = (ownShell?: string) => {
    const store = openStore(file, folder, ownShell)
    const { defaultShell } = store.get('settings')!
    // Something is set so that the store writes its file: the next opening has to find the first
    // shell there.
    store.set('folders', [])
    return defaultShell
  }
  // All three open the same file. The first finds none and takes fish; the others find fish and
  // ignore what they are given.
  expect(['/usr/bin/fish', '/bin/bash', undefined].map(shellAfter)).toEqual(Array(3).fill('/usr/bin/fish'))
})

test('a store that could not be read is kept, and everything works from a new one', async () => {
  await addWorkspace('a')
  // One character after the end is enough to make the JSON unreadable.
  const damaged = `${readFileSync(records.file, 'utf8')}!`
  writeFileSync(records.file, damaged)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  records = openRecords(folder)
  expect(readFileSync(records.store.setAsideAs!, 'utf8')).toBe(damaged)
  expect(await records.ask('getWorkspaces')).toMatchObject([{ isHome: true }])
  await addWorkspace('b')
  // Home and "b": the new store is written and read like any other, and "a" is only in the file
  // set aside.
  expect(openRecords(folder).store.get('workspaces')).toHaveLength(2)
  expect(JSON.parse(readFileSync(records.file, 'utf8')).playgroundPath).toBe(join(folder, 'Downloads'))
})

test('one useless record costs no other', async () => {
  const a = await addWorkspace('a')
  const document = JSON.parse(readFileSync(records.file, 'utf8'))
  const { sessions: _, ...bare } = { ...a, id: 'bare', name: null }
  // Comes out equal to a: the useless sessions are dropped, the memo that is no text goes, and the
  // lost folder is that of the workspace.
  const spoilt = { ...a, sessions: [null, { ...a.sessions[0], memo: 5, cwd: undefined }, { name: 'no id' }] }
  // Null and the record without a path can't be mended and are dropped. The bare one gets its name
  // from its folder, "a", and an empty list of sessions.
  document.workspaces = [null, bare, spoilt, { id: 'no path' }]
  document.folders = {}
  const prevTab = { key: 'P', modifiers: ['mod'], code: 'p' }
  // Each setting is judged by itself. The size that is no number falls back to the default, the
  // hooks are filled up, and of the shortcuts only the complete one stays. "ofLater" is unknown
  // here and is kept nevertheless.
  document.settings = {
    theme: 'light',
    fontSize: 'big',
    hooks: { enabled: false },
    keyboard: { shortcuts: { nextTab: { key: 'N', code: 'n' }, closeTab: null, prevTab } },
    ofLater: 1,
  }
  writeFileSync(records.file, JSON.stringify(document))

  vi.spyOn(console, 'error').mockImplementation(() => {})
  records = openRecords(folder)
  expect(records.store.found).toBe('part')
  expect(await records.ask('getWorkspaces')).toMatchObject([
    { isHome: true },
    { ...bare, name: 'a', sessions: [] },
    a,
  ])
  expect(await records.ask('getFolders')).toEqual([])
  const { fontSize, hooks } = DEFAULT_SETTINGS
  expect(await records.ask('getSettings')).toEqual({
    ...DEFAULT_SETTINGS,
    theme: 'light',
    fontSize,
    hooks: { ...hooks, enabled: false },
    keyboard: { shortcuts: { prevTab } },
    ofLater: 1,
  })
})

test('whatever a page sends, what is stored stays of use', async () => {
  const { id, sessions } = await addWorkspace('a')
  const sessionId = sessions[0]!.id
  const { id: folderId } = await records.ask('createFolder', 'One')
  // Requests that would succeed as they stand, so each failure below comes from the one value that
  // was replaced.
  const requests: [RequestName, ...unknown[]][] = [
    ['addSession', id, 'regular', undefined, 'ls', 'name', 'template', undefined],
    ['renameSession', id, sessionId, 'name'],
    ['updateSessionMemo', id, sessionId, 'memo', []],
    ['reorderSessions', id, [sessionId]],
    ['setSessionLabels', sessionId, { tags: ['a'] }],
    ['moveWorkspaceToFolder', id, folderId],
    ['reorderWorkspaces', [id]],
    ['createFolder', 'name'],
    ['renameFolder', folderId, 'name'],
    ['setFoldersExpanded', [folderId], true],
    ['reorderFolders', [folderId]],
    ['saveSettings', DEFAULT_SETTINGS],
    ['saveTemplates', [{ id: 't', name: 'T', command: 'ls' }]],
  ]
  for (const [name, ...args] of requests) {
    // One place at a time gets each of the wrong values: renameSession has three places and ten
    // values, which makes thirty requests.
    for (const [place] of args.entries()) {
      for (const wrong of [
        null,
        undefined,
        5,
        '',
        [],
        [null],
        {},
        { fontSize: 'big' },
        { tags: 5 },
        { role: 'boss' },
      ]) {
        // Whether a request is refused or answered does not matter here, only what it leaves in
        // the store.
        await records.ask(name, ...(args.with(place, wrong) as never)).catch(() => {})
      }
    }
  }
  const before = records.store.get('workspaces')
  expect(before).toMatchObject([{ id }])
  records = openRecords(folder)
  // Reading is strict enough to report "part" for a spoilt record, so "all" shows that none was
  // written.
  expect(records.store.found).toBe('all')
  expect(records.store.get('workspaces')).toEqual(before)
})

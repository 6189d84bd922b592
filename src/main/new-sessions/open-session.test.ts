/*
 * Opens sessions through a test service and compares three things: what the caller is told, what
 * lands in the store, and what the agent or shell got to read. startService gives a fresh service
 * for each case, and agentCommand gives a command to start along with heard(), which lists the
 * messages that arrived. openSession settles on its own, so screens and heard messages that may
 * come later are polled with eventually. Refusals are checked by their code and by a store that
 * stayed the same.
 */
import { mkdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { findSession } from '../../shared/records/lists'
import { PACE, startService } from '../control-api/test-service'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

// Four agents are opened at once by one caller, each in a folder that is no workspace yet. That
// covers registering, the default sidebar folder, the recorded relations and the prompt in one go.
test('a session opened in a new folder gets its prompt once its agent is ready', async () => {
  const { service, folder, agentCommand, inputs, relations, events, openShell } = startService()
  const { work } = service
  const caller = await openShell()
  // Emptied in place, after the caller's shell is open, so that the count of events at the end
  // covers the four openings alone.
  events.length = 0
  // Loads for a while before it draws anything.
  const slowly = `await new Promise(done => setTimeout(done, ${5000 * PACE}))`
  // Running together matters: all four want the same sidebar folder, and just one of them may
  // create it.
  await Promise.all(
    ['claude', 'codex', 'opencode', 'agy'].map(async agent => {
      const path = join(folder, `${agent}-project`)
      mkdirSync(path)
      const { command, heard } = agentCommand(agent, slowly)
      const opened = await work.openSession({
        path,
        command,
        prompt: 'Build it\nand test it\n',
        client: 'me',
        caller,
      })
      // No name and no template were passed, so the session falls back to the name AI Terminal,
      // while the workspace is named after its folder.
      expect(opened, agent).toMatchObject({
        createdWorkspace: true,
        terminalStarted: true,
        promptSent: true,
        session: { cwd: path, name: 'AI Terminal', aiControlled: true, controlledBy: 'me', openedBy: caller },
        workspace: { path, name: `${agent}-project`, folder: { name: 'AI Work' }, registeredBy: 'ai' },
      })
      expect(opened, agent).not.toHaveProperty('note')
      // The line break inside the prompt stays and the one at its end is gone, and the agent hears
      // a single message rather than two.
      await eventually(() => expect(heard(), agent).toEqual(['Build it\nand test it']))
      expect(inputs.entries(opened.session.id), agent).toMatchObject([{ from: caller, client: 'me' }])
    }),
  )
  expect(relations.list()).toHaveLength(4)
  expect(service.descriptions.getSession(caller).orchestrator).toMatchObject({ openedCount: 4 })
  // An opened event carries a folder when that opening created it, so four openings leave one such
  // event.
  expect(events.filter(event => event.type === 'opened' && event.folder)).toHaveLength(1)
})

// The agent stops at its trust question. The opening still succeeds, but the prompt is held back
// and the note says what to do.
test('no prompt is typed while the agent asks whether to trust the folder', async () => {
  const { service, agentCommand, mirror } = startService()
  const { command, heard } = agentCommand('claude', `await agent.choose('trust', { folder: '/project' })`)
  const { promptSent, note, session } = await service.work.openSession({
    workspaceId: 'w',
    command,
    prompt: 'Build it',
    client: 'me',
  })
  expect({ promptSent, note }).toEqual({
    promptSent: false,
    note: expect.stringContaining('The program is asking a question'),
  })
  expect(session).toMatchObject({ awaitingInput: true })
  expect(mirror.screen(session.id).join()).not.toContain('Build it')
  expect(heard()).toEqual([])
})

// The plain path, a symbolic link and a path with .. in it mean one folder. Whichever opening
// stores first registers it, and the other two join that workspace.
test('two openings of one new folder register it once, by whatever path', async () => {
  const { service, store, folder } = startService()
  const path = join(folder, 'project')
  mkdirSync(path)
  symlinkSync(path, join(folder, 'link'))
  const opened = await Promise.all(
    [path, join(folder, 'link'), `${path}/../project/`].map(path =>
      service.work.openSession({ path, ephemeral: true, client: 'me' }),
    ),
  )
  // Which opening comes first is not fixed, so the one that created the workspace is sorted to the
  // front: true counts as 1 and false as 0.
  const [first, ...later] = opened.toSorted((a, b) => Number(b.createdWorkspace) - Number(a.createdWorkspace))
  expect(first).toMatchObject({ createdWorkspace: true, workspace: { ephemeral: true } })
  const note = 'The folder was already registered, so folder and ephemeral were ignored.'
  expect(later).toMatchObject([{ createdWorkspace: false, note }, { note }])
  // The first workspace was there before the test. The second is the registered one, and anything
  // after it would be a duplicate.
  const [, workspace, ...others] = store.get('workspaces')!
  expect(others).toEqual([])
  expect(workspace!.sessions).toHaveLength(3)
  // Compared as real paths, so the check holds whichever spelling was stored.
  expect(realpathSync(workspace!.path)).toBe(realpathSync(path))
})

test('a session is stored as it was asked for', async () => {
  const { service, store, sessionFolders, window, folder } = startService()
  // The command has blanks and a control character around it, and is expected to be stored as
  // plain claude.
  store.set('customTemplates', [{ id: 't', name: 'My Agent', command: ' \x03claude ', openIn: 'chat' }])
  // Differs from the default AI Work in letter case alone, so it has to be found instead of
  // created again.
  store.set('folders', [{ id: 'f', name: 'ai work', isExpanded: true, createdAt: 0 }])
  // Just the timers are faked; Date goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  window.isOpen = false
  // The path is the parent of the test folder: /a/b becomes /a/. The caller is no known session,
  // which must not stop the opening.
  const opening = service.work.openSession({
    path: folder.replace(/[^/]*$/, ''),
    template: 'my agent',
    sessionFolder: 'Today',
    labels: { role: 'work', tags: ['a', 'A', ' b '] },
    hidden: true,
    prompt: 'Build it',
    client: 'me',
    caller: 'nobody',
  })
  // The clock may move only once the session is stored, because the wait for the terminal begins
  // after that.
  await eventually(() => expect(store.get('workspaces')).toHaveLength(2))
  await vi.advanceTimersByTimeAsync(15_000)
  vi.useRealTimers()
  const { session, note, terminalStarted, createdFolder } = await opening
  expect({ terminalStarted, createdFolder, note }).toEqual({
    terminalStarted: false,
    createdFolder: false,
    note: 'The session was added but Orvane did not start its terminal yet. Is the main window open?',
  })
  expect(findSession(store.get('workspaces')!, session.id)!.session).toMatchObject({
    name: 'My Agent',
    initialCommand: 'claude',
    templateId: 't',
    openInChat: true,
    hidden: true,
    role: 'work',
    tags: ['a', 'b'],
    sessionFolderId: sessionFolders.list()[0]!.id,
  })
  // Both calls return true as there was something to clear and to reveal; the description then
  // names no controlling client.
  expect(service.aiControl.clearAiControl(session.id)).toBe(true)
  expect(service.revealSession(session.id)).toBe(true)
  expect(service.descriptions.getSession(session.id)).toMatchObject({ state: 'starting', controlledBy: '' })
})

// Apart from the one at fault, the values in a row are usable, so the code shows which check
// refused it.
test.each([
  [{ path: '/', template: 'a', command: 'b' }, 'bad_request'],
  [{ path: '/', template: 'a' }, 'template_not_found'],
  [{ path: '/', host: 'far-away' }, 'unavailable'],
  [{ path: '/', remoteCwd: '/' }, 'bad_remote'],
  [{}, 'bad_request'],
  [{ workspaceId: 'gone' }, 'workspace_not_found'],
  [{ path: 'here' }, 'bad_request'],
  [{ path: '/not/there' }, 'folder_not_found'],
  [{ path: '/etc/passwd' }, 'folder_not_found'],
  [{ path: '/', sessionFolder: 'twice' }, 'ambiguous_folder'],
])('%j is refused, and nothing stored', async (input, code) => {
  const { service, store, sessionFolders } = startService()
  // Two names that differ in letter case alone, so that asking for twice fits both.
  sessionFolders.create('Twice')
  sessionFolders.create('twice')
  const before = [store.get('workspaces'), store.get('folders')]
  // The cast lets incomplete inputs such as {} past the type check.
  await expect(service.work.openSession({ client: 'me', ...input } as never)).rejects.toMatchObject({
    code,
  })
  expect([store.get('workspaces'), store.get('folders')]).toEqual(before)
})

// Four openings side by side: an agent that starts late, one whose input box somebody types into,
// a command that fails, and a program that asks for a password.
test('a first prompt waits for the agent that was asked for, and comes back when it can’t go', async () => {
  const { service, agentCommand, host, mirror, store } = startService()
  // The prompt doubles as the session's name, so that the session can be found by it.
  const open = async (command: string, prompt: string, typed = '') => {
    const opening = service.work.openSession({
      workspaceId: 'w',
      name: prompt,
      command,
      prompt,
      client: 'me',
    })
    // With a workspaceId and neither host nor template, openSession stores the session before its
    // first wait, so it can be looked up without awaiting anything.
    const id = store.get('workspaces')![0]!.sessions.find(({ name }) => name === prompt)!.id
    // The person doesn't wait until the agent is there. The command may take more than one row, and a blank end one.
    const letters = (text: string) => text.replaceAll(' ', '')
    const begins =
      typed && eventually(() => expect(letters(mirror.screen(id).join(''))).toContain(letters(command)))
    // Written straight to the terminal and not through the service's typing, so it counts as
    // somebody else's keys.
    if (begins) void begins.then(() => host.writeInput(id, typed))
    // An opening without a note had its prompt sent. A prompt that reached a shell by mistake
    // would show oops on the screen.
    const { note = 'sent' } = await opening
    return [note, mirror.screen(id).join('\n').includes('oops')]
  }
  const [slow, busy] = [agentCommand('claude'), agentCommand('opencode')]
  const outcomes = await Promise.all([
    open(`sleep ${4 * PACE} && ${slow.command}`, 'Begin'),
    open(`sleep ${4 * PACE} && ${busy.command}`, 'echo oops 1', 'mine'),
    open('claud', 'echo oops 2'),
    open('read -p "Password: " secret; sleep 60', 'echo oops 3'),
  ])
  expect(outcomes).toEqual([
    ['sent', false],
    [expect.stringContaining('Somebody has begun to type'), false],
    [expect.stringContaining('did not start'), false],
    [expect.stringMatching(/did not start|did not finish/), false],
  ])
  expect([slow.heard(), busy.heard()]).toEqual([['Begin'], []])
})

// trim leaves a control character standing, so \x03 is not taken for a missing prompt and still
// gets checked.
test.each([
  ['x'.repeat(100_001), 'too_large'],
  ['\x03', 'bad_request'],
])('a prompt that can’t be typed opens nothing', async (prompt, code) => {
  const { service, store } = startService()
  const opening = service.work.openSession({ workspaceId: 'w', prompt, client: 'me' })
  await expect(opening).rejects.toMatchObject({ code })
  expect(store.get('workspaces')![0]!.sessions).toEqual([])
})

test('a first prompt for the shell waits until its start file has run, and answers nothing there', async () => {
  const profile = join(homedir(), '.bash_profile')
  const before = readFileSync(profile, 'utf8')
  // Registered before the profile is changed, so the old content comes back even if the test
  // fails.
  onTestFinished(() => writeFileSync(profile, before))
  // read takes whatever is typed within four seconds as its answer, so a prompt sent too early
  // would be swallowed here.
  writeFileSync(profile, `read -t 4 -p "Update? [y/n] "; echo; ${before}`)
  const { service, mirror } = startService()
  const open = (command?: string) =>
    service.work.openSession({ workspaceId: 'w', command, prompt: 'echo $((40+2))', client: 'me' })
  const [shell, missing] = await Promise.all([open(), open('claud')])
  expect([shell.promptSent, missing.note]).toEqual([true, expect.stringContaining('did not start')])
  // The typed line holds 40+2, so a row that reads 42 can only come from the shell having run it.
  await eventually(() => expect(mirror.screen(shell.session.id)).toContain('42'))
})

/*
 * Sends requests by name through `ask` to the handlers that `registerFileRequests` registers, and
 * checks their answers and effects. Each test gets a fresh home folder on the real disk, with
 * shell scripts that stand for editors. Dialogs, openers and the folder in front are fakes, which
 * read or fill the variables that `beforeEach` resets. A script notes how it was started in one
 * file that the next start overwrites, so `started` has to be read before another editor is
 * opened.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RequestAnswer, RequestArgs, RequestName } from '../../bridge/types'
import type { MessageBoxOptions } from '../../platform/dialogs'
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/records/settings'
import { registerFileRequests } from './requests'

let home: string
let project: string
let settings: AppSettings
let picked: string | null
let boxes: MessageBoxOptions[]
let revealed: string[]
let inFront: string | null
let ask: <Name extends RequestName>(name: Name, ...args: RequestArgs<Name>) => Promise<RequestAnswer<Name>>

beforeEach(() => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  // The temporary folder may lie behind a link, as on macOS. With the real path, the folders that
  // scripts and handlers report compare equal to the ones built here.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'files-')))
  // The quotes, the space and the dollar sign would break any shell command that passes this path
  // unquoted.
  project = join(home, 'it\'s "$HOME"')
  mkdirSync(join(project, 'src'), { recursive: true })
  writeFileSync(join(project, 'src/app.c'), 'int x;')
  // Every program of the person's writes down where and how it was started.
  const program = `#!/bin/sh\nfor part in "$(basename "$0")" "$PWD" "$@"; do printf '%s\\n' "$part"; done > "$HOME/started"\n`
  mkdirSync(join(home, 'bin'))
  for (const name of ['code', 'cursor', 'my editor', 'idea']) {
    writeFileSync(join(home, 'bin', name), program)
    chmodSync(join(home, 'bin', name), 0o755)
  }
  // The greeting puts a line in front of what a bash login shell prints, and the second part makes
  // the scripts in `bin` findable by name.
  writeFileSync(join(home, '.bash_profile'), 'echo Welcome; PATH="$HOME/bin:$PATH"\n')
  vi.stubEnv('HOME', home)

  // A copy, since tests assign to its fields and the defaults would otherwise carry the change
  // into the next test.
  settings = { ...DEFAULT_SETTINGS }
  picked = null
  boxes = []
  revealed = []
  inFront = null
  // Handlers are kept by request name, so `ask` can call them without a window.
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  registerFileRequests(
    { handle: (name, handler) => void handlers.set(name, handler as never), listen: () => {} },
    {
      homeFolder: home,
      // A function, so that a handler sees what a test has changed in the settings after
      // registration.
      settings: () => settings,
      dialogs: {
        messageBox: async options => {
          boxes.push(options)
          return 1
        },
        pickFolder: async () => picked,
      },
      openers: {
        // An empty answer means that it worked; a text is the error.
        openAddress: async address => (address === 'bad' ? 'Not an address: bad' : ''),
        revealFile: async path => {
          revealed.push(path)
          return ''
        },
      },
      logo: () => 'data:logo',
      folderInFront: async () => inFront,
    },
  )
  // The first argument takes the place of the requesting page, which these handlers ignore.
  ask = async (name, ...args) => (await handlers.get(name)!({ pageId: 1 }, ...args)) as never
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(home, { recursive: true })
})

/**
 * The lines are the program's name, its working folder and then one per argument: `code`, the
 * project and `.` for a folder opened in the default editor.
 */
const started = async () => (await readFile(join(home, 'started'), 'utf8')).trimEnd().split('\n')

test('a folder opens in the editor of the settings', async () => {
  expect(await ask('openInEditor', project)).toEqual({ success: true, editor: 'vscode' })
  expect(await started()).toEqual(['code', project, '.'])
  expect(await ask('openInEditor', project, 'cursor')).toEqual({ success: true, editor: 'cursor' })
  settings.defaultEditor = 'custom'
  expect(await ask('openInEditor', project)).toMatchObject({ error: 'Custom editor path not configured' })
  // The spaces around the command are dropped, but the one inside belongs to the program's name
  // and must not split it into `my` and `editor`.
  settings.customEditorPath = ' my editor '
  await ask('openInEditor', project)
  expect(await started()).toEqual(['my editor', project, '.'])
  // A kind given with the request goes before the settings, which still name a custom editor here.
  expect(await ask('openInEditor', project, 'ed')).toMatchObject({ error: 'Unknown editor type: ed' })
  settings.customEditorPath = 'gone editor'
  expect(await ask('openInEditor', project)).toMatchObject({ error: '“gone editor” was not found.' })
  expect(await ask('openInEditor', '/gone')).toMatchObject({ error: 'The folder “/gone” was not found.' })
})

// A real one would be found first.
const hasEditor = existsSync('/usr/local/bin/code')
test.skipIf(hasEditor)('an editor whose command is not on the PATH is found in its application', async () => {
  const inside = join(home, 'Applications/Visual Studio Code.app/Contents/Resources/app/bin')
  mkdirSync(inside, { recursive: true })
  // Moved rather than copied, so that the name is no longer found in `bin` and the application
  // folder is what remains.
  renameSync(join(home, 'bin/code'), join(inside, 'code'))
  expect(await ask('openInEditor', project)).toEqual({ success: true, editor: 'vscode' })
  expect(await started()).toEqual(['code', project, '.'])
})

test.each<[string, number | undefined, number | undefined, string[]]>([
  ['src/app.c', 12, 5, ['-g', 'src/app.c:12:5']],
  ['src/app.c', 12, undefined, ['-g', 'src/app.c:12']],
  ['src/app.c', 0, 5, ['src/app.c']],
  // Printed by a tool that takes the project for the root.
  ['/src/app.c', undefined, undefined, ['src/app.c']],
])('the file %s opens at line %s and column %s', async (path, line, column, args) => {
  expect(await ask('openFileInEditor', path, project, line, column)).toEqual({ success: true })
  // The working folder, second in the list, is skipped here.
  const [editor, , ...rest] = await started()
  // The table can't know the temporary folder, so `src` at the start of an argument becomes the
  // full path. `-g` stays as it is.
  expect([editor, ...rest]).toEqual([
    'code',
    project,
    ...args.map(arg => arg.replace(/^src/, `${project}/src`)),
  ])
})

test('a path is meant from where the program in front works, up to the top of its checkout', async () => {
  const worktree = join(home, 'worktree')
  mkdirSync(join(worktree, 'src'), { recursive: true })
  // The checkout's mark is a folder here and a file in the worktree, as Git makes them. Both have
  // to count.
  mkdirSync(join(project, '.git'))
  for (const name of ['.git', 'src/app.c']) writeFileSync(join(worktree, name), '')
  const places: (string | undefined)[][] = []
  // From `worktree/src` the path first means `src/src/app.c`, which is not there, and is then
  // found one folder up. `home` lies in no checkout and has no such file, so the request's own
  // folder is used.
  for (const folder of [worktree, join(worktree, 'src'), join(project, 'src'), home]) {
    inFront = folder
    await ask('openFileInEditor', 'src/app.c', project, 3, undefined, 'a')
    places.push((await started()).slice(2))
    await ask('revealInFinder', 'src/app.c', project, 'a')
  }
  // For a file in the worktree the editor gets the worktree as its project, not the session's
  // folder.
  const there = [worktree, '-g', `${worktree}/src/app.c:3`]
  const here = [project, '-g', `${project}/src/app.c:3`]
  expect(places).toEqual([there, there, here, here])
  expect(revealed).toEqual([worktree, worktree, project, project].map(folder => `${folder}/src/app.c`))
})

test('a file that is not there opens nothing; a custom command keeps its options', async () => {
  expect(await ask('openFileInEditor', '~/no.c', project)).toEqual({
    success: false,
    error: 'File not found: ~/no.c',
  })
  // Without a base folder the request fails, even for a path that starts at the home folder.
  expect(await ask('openFileInEditor', '~/.bash_profile')).toMatchObject({ success: false })
  // The quoted words must arrive as one argument, without their quotes.
  Object.assign(settings, { defaultEditor: 'custom', customEditorPath: 'code --wait "two words"' })
  await ask('openFileInEditor', '~/.bash_profile', project, 3)
  // The options stay in front of the project and the file. No session is given, so the project is
  // the base folder although the file lies outside it.
  expect((await started()).slice(2)).toEqual([
    '--wait',
    'two words',
    project,
    '-g',
    `${home}/.bash_profile:3`,
  ])
})

test('IntelliJ and its kind are told the line in their own way', async () => {
  // The editor has to be recognised by its bare name, by its full path and with an option behind
  // it.
  for (const command of ['idea', join(home, 'bin/idea'), 'idea -e']) {
    Object.assign(settings, { defaultEditor: 'custom', customEditorPath: command })
    await ask('openFileInEditor', 'src/app.c', project, 3, 7)
    // Just the last five are compared, because what stands before them differs with the command.
    expect((await started()).slice(-5)).toEqual(['--line', '3', '--column', '7', `${project}/src/app.c`])
  }
})

test('a custom editor that knows no lines opens the file all the same', async () => {
  const editor = join(home, 'bin/plain')
  // This editor fails when it is given `-g` and writes nothing then. A `started` file therefore
  // shows that it was run without that option.
  writeFileSync(editor, `#!/bin/sh\ncase " $* " in *" -g "*) exit 1; esac\necho "$*" > ${home}/started\n`, {
    mode: 0o700,
  })
  Object.assign(settings, { defaultEditor: 'custom', customEditorPath: 'plain' })
  expect(await ask('openFileInEditor', 'src/app.c', project, 3)).toEqual({ success: true })
  // The line number is lost, but the project and the file still arrive.
  expect(await started()).toEqual([`${project} ${project}/src/app.c`])
})

test('files are shown where they are, if they are', async () => {
  expect(await ask('revealInFinder', 'src/app.c', project)).toBe(true)
  expect(await ask('revealInFinder', '~')).toBe(true)
  // Unlike opening in an editor, revealing takes an absolute path as it stands and does not look
  // for it below the project.
  expect(await ask('revealInFinder', '/src/app.c', project)).toBe(false)
  // The path that was not found never reached the opener.
  expect(revealed).toEqual([join(project, 'src/app.c'), home])
})

test('text and pictures are read up to their limits', async () => {
  const file = join(home, 'photo.JPG')
  // Two bytes, `ab`, are `YWI=` in base64. They are no real picture, which shows that the content
  // isn't examined; the capital ending still has to give `image/jpeg`.
  writeFileSync(file, 'ab')
  expect(await ask('readImageAsBase64', file)).toEqual({
    success: true,
    data: 'YWI=',
    mimeType: 'image/jpeg',
    size: 2,
  })
  // Exactly the limit for text, which is still allowed.
  writeFileSync(file, 'x'.repeat(500_000))
  expect(await ask('readFileContent', file)).toMatchObject({ success: true, size: 500_000 })
  // Grows the file by one byte. 500001 / 1024 is about 488.3, hence 488KB in the message.
  truncateSync(file, 500_001)
  const tooLarge = { success: false, error: 'File too large (488KB)', size: 500_001 }
  expect(await ask('readFileContent', file)).toEqual(tooLarge)
  // 10000001 bytes are about 9.54MB when divided by 1024 twice, which rounds to 10.
  truncateSync(file, 10_000_001)
  expect(await ask('readImageAsBase64', file)).toMatchObject({ error: 'Image too large (10MB)' })
  expect(await ask('readFileContent', join(home, 'none'))).toEqual({
    success: false,
    error: 'File not found',
  })
  expect(await ask('readFileContent', home)).toMatchObject({ success: false })
  // This device has no end, so the request could not finish if the file were read before its kind
  // is checked.
  expect(await ask('readFileContent', '/dev/zero')).toMatchObject({ success: false })
})

test('a question is asked as the page puts it, with a picture', async () => {
  // A page can send values that break the declared types. The text in `cancelId` has to be left
  // out, while the number in `defaultId` is kept.
  const box = { message: 'Sure?', buttons: ['Yes', 'No'], defaultId: 1, cancelId: 'x' as unknown as number }
  expect(await ask('showMessageBox', box)).toEqual({ response: 1 })
  writeFileSync(join(home, 'a.png'), 'ab')
  await ask('showMessageBox', { message: 'With a picture', icon: join(home, 'a.png') })
  // `b.png` does not exist, and the box still has to appear, without an icon.
  await ask('showMessageBox', { message: 'Without', icon: join(home, 'b.png') })
  // `toEqual` treats a field that is `undefined` like one that is absent, so a missing icon needs
  // no mention here.
  expect(boxes).toEqual([
    { message: 'Sure?', buttons: ['Yes', 'No'], defaultId: 1, logo: 'data:logo' },
    { message: 'With a picture', icon: 'data:image/png;base64,YWI=', logo: 'data:logo' },
    { message: 'Without', logo: 'data:logo' },
  ])
  expect(await ask('openExternal', 'bad')).toEqual({ success: false, error: 'Not an address: bad' })
})

test('shells and editors of the settings are tried out', async () => {
  expect(await ask('checkTools')).toMatchObject({ git: true, brew: false })
  expect(await ask('validateShellPath', '/bin/bash')).toEqual({ valid: true, resolvedPath: '/bin/bash' })
  // Both exist, but one is a folder and the other a file that can't be run.
  for (const none of ['/bin', '/etc/passwd']) {
    expect(await ask('validateShellPath', none), none).toMatchObject({ valid: false })
  }
  expect(await ask('validateShellPath', '/no/sh')).toEqual({
    valid: false,
    error: 'Shell not found at path: /no/sh',
  })
  expect(await ask('validateShellPath', 'bash')).toEqual({
    valid: true,
    resolvedPath: expect.stringMatching(/^\/.*\/bash$/),
  })
  // Unquoted, the shell would run `echo /y` as a second command, and its output would pass for the
  // path that was found.
  expect(await ask('validateShellPath', 'x; echo /y')).toEqual({
    valid: false,
    error: "Shell 'x; echo /y' not found or not accessible",
  })
  // `picked` is still null, as after a dialog that was closed without a choice.
  expect(await ask('validateEditorPath', 'code -n')).toEqual({ valid: false, error: 'Test cancelled' })
  picked = project
  expect(await ask('validateEditorPath', 'code -n')).toEqual({ valid: true, resolvedPath: 'code -n' })
  // The chosen folder comes after the command's own options.
  expect((await started()).slice(2)).toEqual(['-n', project])
  expect(await ask('validateEditorPath', 'no-editor')).toMatchObject({ valid: false })
})

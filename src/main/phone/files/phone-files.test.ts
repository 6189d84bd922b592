/*
 * Tries the opening of files and the search for names on real files, in a new temporary folder for
 * each test. `write` puts files there, and `open` calls `openGrantedFile` with a role and a page
 * flag that pass, so the outcome depends on naming, folders, protected places and content. Home is
 * a folder inside the temporary one, which leaves room beside it for files that lie outside.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { phoneFileNames } from './file-names'
import { grantsOf, openGrantedFile } from './open-file'
import { ProtectedPlaces } from './protected-places'

let base: string
let home: string

beforeEach(() => {
  // The temporary folder is reached through a link on macOS. Resolving it first gives the tests
  // the same spelling that `realpath` gives the code.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'phone-files-')))
  home = join(base, 'home')
  mkdirSync(home)
  // Vitest runs the function that `beforeEach` returns once the test is over.
  return () => rmSync(base, { recursive: true })
})

function write(path: string, content: string | Buffer = 'text'): string {
  const file = join(base, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}

/**
 * Uses an empty environment unless a test gives one, rather than that of the machine.
 */
const places = (env = {}) => new ProtectedPlaces(home, join(base, 'user-data'), env)

interface Given {
  named?: string[]
  cwd?: string
  env?: NodeJS.ProcessEnv
  openFolder?: string
}

/**
 * Gives the reason of a refusal, or the name, the kind and then `why` for downloads or the MIME
 * type for the rest. Unless `named` is given, the path counts as named, so a test sets it only
 * where naming matters.
 */
async function open(path: string, { named = [path], cwd, env = {}, openFolder }: Given = {}) {
  const source = { path, cwd, grants: grantsOf(named) }
  const gate = {
    role: 'drive',
    isFromPage: true,
    roots: [home],
    protectedPlaces: places(env),
    openFolder,
  } as const
  const file = await openGrantedFile(source, gate)
  if (typeof file === 'string') return file
  await file.handle.close()
  return [file.name, file.kind, file.why ?? file.mime]
}

test('opens what a chat names and nothing else', async () => {
  const notes = write('home/project/notes.md')
  expect(await open(notes)).toEqual(['notes.md', 'text', 'text/plain; charset=utf-8'])
  // Both sides are normalized before they are compared, so the doubled slash and the `..` don't
  // matter.
  expect(await open(`${home}//project/../project/notes.md`, { named: [notes] })).toContain('notes.md')
  const accented = write('home/résumé.md'.normalize('NFD'))
  // The file has decomposed accents and the chat composed ones. The name comes back composed.
  expect(await open(accented, { named: [accented.normalize('NFC')] })).toContain('résumé.md')
  expect(await open(notes, { named: [] })).toBe('not_mentioned')
  // The first two aren't absolute, the third holds a control character, and the last has 4097
  // bytes with its slash, one more than allowed.
  for (const path of ['', 'notes.md', `${notes}\0`, `/${'a'.repeat(4096)}`])
    expect(await open(path)).toBe('bad_path')
  expect(await open(join(home, 'gone'))).toBe('not_found')
  expect(await open(home)).toBe('not_a_file')
  // A plain open would wait for someone to write to the pipe. The non-blocking one returns, and
  // `stat` then tells that it is no file.
  execFileSync('mkfifo', [join(home, 'pipe')])
  expect(await open(join(home, 'pipe'))).toBe('not_a_file')

  const outside = write('elsewhere/a.txt')
  expect(await open(outside)).toBe('outside_roots')
  // A session that works in `/` doesn't open the whole disk: a folder of nothing but slashes is no
  // root.
  expect(await open(outside, { cwd: '/' })).toBe('outside_roots')
  expect(await open(outside, { cwd: dirname(outside) })).toContain('a.txt')
  // A link is judged by where it leads, but keeps its own name in the answer.
  symlinkSync(outside, join(home, 'link.txt'))
  expect(await open(join(home, 'link.txt'))).toBe('outside_roots')
  symlinkSync(notes, join(home, 'own.txt'))
  expect(await open(join(home, 'own.txt'))).toContain('own.txt')
})

// Known extensions decide by themselves, in capitals too, which is why `x` passes for a picture.
// `binary` and `.gitignore` are told apart by their bytes.
test.each([
  ['a.PNG', 'x', ['image', 'image/png']],
  ['a.pdf', 'x', ['download', 'type']],
  ['a.html', 'x', ['html', 'text/html']],
  ['binary', Buffer.from([1, 0, 2]), ['download', 'binary']],
  ['.gitignore', 'x', ['text', 'text/plain; charset=utf-8']],
])('takes %s for what it is', async (name, content, expected) => {
  expect(await open(write(`home/${name}`, content))).toEqual([name, ...expected])
})

test('secrets stay here, however they are reached', async () => {
  for (const path of [
    '.ssh/config',
    '.SSH/known',
    'project/.env',
    'project/.env.local',
    'project/prod.KEY',
    'project/credentials.yml',
    'project/.secrets/a',
    'project/.git/config',
    '.config/google-chrome/Default/History',
    '.config/gh/hosts.yml',
    '.local/share/fish/fish_history',
    '.local/share/keyrings/login.keyring',
    '.mozilla/firefox/a/logins.json',
    'Library/Application Support/Microsoft Edge/a',
    'Library/Group Containers/a',
    '.claude/.credentials.json',
    '.codex/auth.json',
    '.local/share/opencode/auth.json',
    '.gemini/oauth_creds.json',
    '.orvane/control-api.json',
  ]) {
    // The path is part of the comparison so that a failure tells which one it was.
    expect([path, await open(write(`home/${path}`))]).toEqual([path, 'protected'])
  }
  // Neighbours of secrets stay open, which keeps the patterns from growing too wide.
  expect(await open(write('home/project/.env.example'))).toContain('.env.example')
  expect(await open(write('home/.claude/plans/a.md'))).toContain('a.md')

  const key = join(home, '.ssh/config')
  // Three detours to the same key: a link to the file, a link to home further up the path, and
  // dots within the path.
  symlinkSync(key, join(home, 'project/link'))
  expect(await open(join(home, 'project/link'))).toBe('protected')
  symlinkSync(home, join(base, 'other-home'))
  expect(await open(join(base, 'other-home/.ssh/config'))).toBe('protected')
  expect(await open(`${home}/project/../.ssh/./config`)).toBe('protected')
  // The folder itself leads elsewhere, and the file is named there.
  mkdirSync(join(home, 'dotfiles/gnupg'), { recursive: true })
  symlinkSync(join(home, 'dotfiles/gnupg'), join(home, '.gnupg'))
  expect(await open(write('home/dotfiles/gnupg/a'))).toBe('protected')
  // With `base` as the session's folder the file lies within the roots, so the refusal can only
  // come from the protection.
  expect(await open(write('user-data/config.json'), { cwd: base })).toBe('protected')
})

test('what came with a message is open also where it lies among our own files', async () => {
  const openFolder = join(base, 'user-data/attached')
  const picture = write('user-data/attached/day/a.png')
  expect(await open(picture, { openFolder })).toContain('a.png')
  expect(await open(picture, { cwd: base })).toBe('protected')
  // The link lies in the open folder but its target doesn't, so the usual checks apply to it.
  symlinkSync(write('user-data/config.json'), join(openFolder, 'b.png'))
  expect(await open(join(openFolder, 'b.png'), { openFolder, cwd: base })).toBe('protected')
})

test('sign-ins are protected where the environment has moved them, too', async () => {
  const moved = join(home, 'moved')
  for (const [name, file] of [
    ['CLAUDE_CONFIG_DIR', '.credentials.json'],
    ['CLAUDE_CONFIG_DIR', '.claude.json'],
    ['CODEX_HOME', 'auth.json'],
    ['XDG_DATA_HOME', 'opencode/auth.json'],
    ['ANTIGRAVITY_APP_DATA_DIR', 'oauth_creds.json'],
    ['ORVANE_HOME', 'control-api.json'],
    ['XDG_CONFIG_HOME', 'chromium/Default/Cookies'],
    ['XDG_CONFIG_HOME', 'gh/hosts.yml'],
  ] as const) {
    const path = write(`home/moved/${file}`)
    expect([name, await open(path, { env: { [name]: moved } })]).toEqual([name, 'protected'])
    // Without the variable the same file isn't protected, which shows that the variable made the
    // difference.
    expect(await open(path)).not.toBe('protected')
  }
})

test('finds names below a folder, but no secrets, nothing made by programs and nothing outside', async () => {
  const folder = join(home, 'project')
  write('home/project/src/Refund.ts')
  write('home/project/docs/refund-résumé.md'.normalize('NFD'))
  for (const hidden of ['node_modules/refund.js', '.own/refund', 'refund.pem', '.env/refund']) {
    write(`home/project/${hidden}`)
  }
  // Of these three links only the last is found: the first leads outside and the second to a
  // folder.
  symlinkSync(write('elsewhere/a'), join(folder, 'refund-outside'))
  symlinkSync(join(folder, 'src'), join(folder, 'refund-folder'))
  symlinkSync(join(folder, 'src/Refund.ts'), join(folder, 'refund-link'))
  // Sorted, since the order in which a folder lists its entries isn't fixed.
  const find = async (query: string, limits?: Parameters<typeof phoneFileNames>[3]) =>
    (await phoneFileNames(folder, query, places(), limits)).sort()
  expect(await find('REFUND')).toEqual(['docs/refund-résumé.md', 'refund-link', 'src/Refund.ts'])
  expect(await find('RÉSUMÉ')).toHaveLength(1)
  expect(await find('')).toEqual([])
  expect(await find('refund', { results: 1, visits: 100, ms: 2000 })).toHaveLength(1)
  // No visits allowed means that the walk stops before it looks at the first entry.
  expect(await find('refund', { results: 30, visits: 0, ms: 2000 })).toEqual([])
  expect(await phoneFileNames(join(home, '.ssh'), 'a', places())).toEqual([])
})

/*
 * Runs the plugin manager with its real store, installer and server processes; only the panels and
 * the clone address are replaced. Each test works in its own temporary home, where write makes a
 * plugin's folder and commit turns it into a repository that stands in for one on GitHub. An
 * installation takes two steps, a preview that yields a token and an approval that spends it.
 * Where a restart of the app matters, the manager is stopped and a second one opened on the same
 * files.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type {
  PluginInstallPreview,
  PluginPreviewAnswer,
  PluginUpdateAnswer,
} from '../../shared/plugins/install'
import type { PluginOverviewRow } from '../../shared/plugins/plugins'
import { openStore } from '../records/store'
import { PluginInstaller } from './install/plugin-installer'
import { PluginManager } from './plugin-manager'

/**
 * VERSION is no variable: write puts the version's text in its place. With '2', a method such as
 * "version" therefore answers the number 2, which shows which code is running.
 */
const SERVER = `
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  if (method === 'exit') process.exit(1)
  const result = method === 'mentions.search' ? [{ label: params.query, detail: params.session?.cwd }] : VERSION
  console.log(JSON.stringify({ id, result }))
})`

let home: string
let changes: number
let forgotten: string[]
let manager: PluginManager

const userData = (...path: string[]) => join(home, 'user-data', ...path)

beforeEach(() => {
  // Resolved at once, because openPanel answers with the real path and the tests compare it with
  // this one.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'plugins-')))
  changes = 0
  forgotten = []
  manager = openManager()
  // Keeps the settings of whoever runs the tests, such as signing or hooks, out of the git
  // commands.
  vi.stubEnv('GIT_CONFIG_GLOBAL', '/dev/null')
})
afterEach(() => {
  manager.stop()
  vi.unstubAllEnvs()
  // Servers that were just killed may still hold files for a moment, hence the retries.
  rmSync(home, { recursive: true, maxRetries: 3 })
})

/**
 * Called a second time within a test, it finds the same config.json and plugin folders, as a
 * restarted app would.
 */
function openManager(): PluginManager {
  return new PluginManager({
    store: openStore(userData('config.json'), home),
    installer: new PluginInstaller({
      pluginsRoot: userData('plugins'),
      stagingRoot: userData('plugin-staging'),
      // "owner/tool" is cloned from the folder of that name below home, so no network is needed.
      cloneAddress: repo => join(home, repo),
    }),
    panels: { open: ({ root, entry }) => `${root}/${entry}`, forget: id => void forgotten.push(id) },
    appVersion: '1.2.0',
    dataRoot: userData('plugin-data'),
    onChange: () => void changes++,
  })
}

/** Writes a plugin's folder. */
function write(folder: string, manifest: object = {}, version = '1'): string {
  const path = join(home, folder)
  mkdirSync(path, { recursive: true })
  // The given fields come last and win: { name: '' } spoils the name and leaves the rest valid.
  const all = { id: 'deploys', name: 'Deploys', version, server: 'server.js', mentions: {}, ...manifest }
  writeFileSync(join(path, 'orvane-plugin.json'), JSON.stringify(all))
  writeFileSync(join(path, 'server.js'), SERVER.replace('VERSION', version))
  return path
}

function preview(answer: PluginPreviewAnswer | PluginUpdateAnswer): PluginInstallPreview {
  // Throws the whole answer, so that a failing test shows the refusal and its message.
  if (answer.status !== 'ok') throw new Error(JSON.stringify(answer))
  return answer.preview
}

async function install(folder: string): Promise<void> {
  const { token } = preview(await manager.previewFolder(folder))
  expect(await manager.approve(token)).toEqual({ status: 'ok' })
}

async function row(index = 0): Promise<PluginOverviewRow> {
  return (await manager.overview()).plugins[index]!
}

/**
 * The test server has no case for "version"; its fallback answers with the number written into the
 * script.
 */
const ask = (method = 'version', id = 'deploys') => manager.call(id, method, null)

test('a folder is read before it is installed, runs once plugins are on, and is left when removed', async () => {
  const folder = write('tool', { panel: { entry: 'panel.html', title: 'Deploys' } })
  expect(preview(await manager.previewFolder(folder))).toMatchObject({
    kind: 'install',
    source: { kind: 'folder', path: folder },
    files: [{ path: 'orvane-plugin.json' }, { path: 'server.js' }],
    warnings: [
      "Runs server.js as a program with your account's rights — it can read your files, start programs and use the network.",
      expect.stringContaining('Lists no network use.'),
      expect.stringContaining(`Used where it is (${folder}).`),
    ],
  })
  await install(folder)
  // There are two switches: the plugin's own is on from the start, but the global one is still
  // off, so nothing runs.
  expect(await manager.overview()).toMatchObject({
    enabled: false,
    plugins: [{ state: 'off', enabled: true }],
  })
  expect(await manager.openPanel('deploys')).toEqual({ status: 'refused', message: 'The plugin is off' })
  expect(await manager.mentions('x', null)).toEqual([])

  await manager.setGlobal(true)
  expect(await row()).toMatchObject({ name: 'Deploys', state: 'running', panel: { title: 'Deploys' } })
  expect(await ask()).toEqual({ ok: true, result: 1 })
  expect(await ask('two words')).toEqual({ ok: false, error: 'method must be a plain name' })
  const session = { id: '1', name: 'one', cwd: '/project' }
  // The server sends a bare list with label and detail. The id '0' is the item's position, and the
  // text falls back to the label.
  expect(await manager.mentions('staging', session)).toEqual([
    {
      pluginId: 'deploys',
      title: 'Deploys',
      items: [{ id: '0', label: 'staging', detail: '/project', text: 'staging' }],
    },
  ])
  // The address is made by the replaced panels, so panel.html needn't exist.
  expect(await manager.openPanel('deploys')).toMatchObject({ status: 'ok', url: `${folder}/panel.html` })

  const again = await manager.previewFolder(folder)
  expect(again).toMatchObject({ message: 'A plugin with the id "deploys" is already installed' })
  const before = changes
  expect(await manager.remove('deploys')).toEqual({ status: 'ok' })
  // Removal has to announce a change and close the plugin's frames.
  expect([changes > before, forgotten.at(-1)]).toEqual([true, 'deploys'])
  expect(await ask()).toMatchObject({ ok: false })
  // The folder belongs to the person, and the plugin's data outlives it, so both must still be
  // there.
  expect([existsSync(folder), existsSync(userData('plugin-data/deploys'))]).toEqual([true, true])
  expect(await manager.remove('deploys')).toEqual({ status: 'refused', message: 'No such plugin' })
})

test('a restart takes up the folder as it is now, and says why it can’t', async () => {
  const folder = write('tool')
  await manager.setGlobal(true)
  await install(folder)
  expect(await ask()).toMatchObject({ result: 1 })
  // The running process has already loaded its script, so the new file changes nothing until the
  // restart.
  write('tool', {}, '2')
  expect(await ask()).toMatchObject({ result: 1 })
  expect(await manager.restart('deploys')).toEqual({ status: 'ok' })
  expect(await ask()).toMatchObject({ result: 2 })

  // Each row holds a change to the manifest, the state it leads to and the sentence shown. The
  // name gone.js is well formed, so its absence comes to light only when the plugin is started.
  const problems: [object, string, string][] = [
    [{ requires: { orvane: '^2.0.0' } }, 'incompatible', 'Needs Orvane ^2.0.0; this is 1.2.0'],
    [
      { id: 'other' },
      'broken',
      `The folder's id is now "other", not "deploys" — remove it and install again`,
    ],
    [{ server: 'gone.js' }, 'broken', "gone.js is not in the plugin's folder"],
    [{ name: '' }, 'broken', '"name" is missing'],
  ]
  for (const [manifest, state, message] of problems) {
    // Writes the whole manifest anew, so the problem of the row before is gone.
    write('tool', manifest)
    expect(await manager.restart('deploys')).toEqual({ status: 'refused', message })
    expect(await row()).toMatchObject({ state, reason: message })
    expect(await ask()).toMatchObject({ ok: false })
  }
})

test('the next server starts once the last has ended and has left its port', async () => {
  const folder = write('tool')
  // This server takes 500 ms to end and holds a socket in its data folder until then. A successor
  // started too early could not listen on it, would fail, and would never print "up".
  writeFileSync(
    join(folder, 'server.js'),
    `process.on('SIGTERM', () => setTimeout(() => process.exit(), 500))
     require('node:http').createServer().listen(process.env.ORVANE_PLUGIN_DATA + '/socket', () => console.log('up'))
     process.on('exit', () => require('node:fs').rmSync(process.env.ORVANE_PLUGIN_DATA + '/socket', { force: true }))`,
  )
  await manager.setGlobal(true)
  await install(folder)
  // The log must be exactly one "up": an error or a second server's output would make it differ.
  const isUp = () => eventually(async () => expect((await row()).log).toEqual(['up']))
  await isUp()
  await manager.restart('deploys')
  await isUp()
  // However fast the switches are turned, one server is left at the end.
  void manager.setEnabled('deploys', false)
  // Not awaited, so the calls overlap while the old server is still ending.
  void manager.setEnabled('deploys', true)
  void manager.setGlobal(false)
  // setGlobal(false) turns the switch before its first await, so this call finds a change to make
  // and doesn't return early.
  await manager.setGlobal(true)
  await isUp()
})

test('a server that ends again and again turns its plugin off', async () => {
  const folder = write('tool')
  // Ends right after its start with a code that can be recognized in the reason and in the log.
  writeFileSync(join(folder, 'server.js'), 'console.log("no"); process.exit(7)')
  await manager.setGlobal(true)
  await install(folder)
  await eventually(async () => expect((await row()).state).toBe('crashed'))
  const reason = 'Turned off: its server stopped 4 times within a minute (last: exited with code 7)'
  expect(await row()).toMatchObject({ reason, enabled: false })
  // The manager's own lines carry the mark [app]; the log keeps them across the automatic starts.
  expect((await row()).log.filter(line => line === '[app] exited with code 7')).toHaveLength(4)
  manager.stop()
  manager = openManager()
  // The crash was saved with the record, so a new manager must show it and leave the plugin off.
  await manager.start()
  expect(await row()).toMatchObject({ state: 'crashed', reason, enabled: false })
  write('tool')
  // Turning the plugin on by hand clears the crash; the folder holds a working server again by
  // now.
  expect(await manager.setEnabled('deploys', true)).toEqual({ status: 'ok' })
  expect(await ask()).toEqual({ ok: true, result: 1 })
})

/** Commits what lies in a repository's folder. */
function commit(repository: string): string {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: repository, encoding: 'utf8' }).trim()
  // Runs once for a repository, so later calls add commits to the same history. The branch has a
  // name of its own, which the tests ask for.
  if (!existsSync(join(repository, '.git'))) git('init', '-q', '-b', 'trunk')
  git('add', '-A')
  // The global configuration is empty here, so the author has to be given with the command.
  git('-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-q', '--no-verify', '-m', 'x')
  return git('rev-parse', 'HEAD')
}

test('a repository is copied at one commit, and updated after its changes were read', async () => {
  const repository = write('owner/tool')
  mkdirSync(join(repository, 'node_modules/lib'), { recursive: true })
  writeFileSync(join(repository, 'node_modules/lib/index.js'), '')
  // Asks git to treat scripts as binary, which would hide their changes in an ordinary diff.
  writeFileSync(join(repository, '.gitattributes'), '*.js -diff')
  const first = commit(repository)
  await manager.setGlobal(true)
  const { token, warnings } = preview(await manager.previewGithub('owner/tool@trunk'))
  // The first two warnings are those about the server and the network, which the folder test
  // already checks.
  expect(warnings.slice(2)).toEqual([
    `Pinned to commit ${first.slice(0, 12)} of github.com/owner/tool. It does not update by itself.`,
    'Ships node_modules/ — not listed below.',
  ])
  expect(await manager.approve(token)).toEqual({ status: 'ok' })
  // A token is good for one approval.
  expect(await manager.approve(token)).toMatchObject({ message: 'This install expired — start it again' })
  // The copy lies in a folder named after its commit and has no .git of its own.
  expect(readdirSync(userData('plugins/deploys', first))).toEqual([
    '.gitattributes',
    'node_modules',
    'orvane-plugin.json',
    'server.js',
  ])
  expect(await manager.checkUpdate('deploys')).toEqual({ status: 'up_to_date', commit: first })

  write('owner/tool', {}, '2')
  const second = commit(repository)
  const update = preview(await manager.checkUpdate('deploys'))
  expect(update).toMatchObject({ kind: 'update', previousCommit: first, diffTruncated: false })
  // Also what the repository itself would rather not show.
  expect(update.diff).toContain('[{ label: params.query, detail: params.session?.cwd }] : 2')
  // Reading the update changes nothing yet: the old server answers until the approval.
  expect(await ask()).toMatchObject({ result: 1 })
  expect(await manager.approve(update.token)).toEqual({ status: 'ok' })
  expect(await ask()).toMatchObject({ result: 2 })
  // The folder of the first commit is deleted once the second is in use.
  expect(readdirSync(userData('plugins/deploys'))).toEqual([second])

  write('owner/tool', {}, '3')
  // 50,000 lines of 5 characters make 250,000, more than the 200,000 that a diff may have.
  writeFileSync(join(repository, 'large.png'), 'line\n'.repeat(50_000))
  commit(repository)
  const cut = preview(await manager.checkUpdate('deploys'))
  expect([cut.diff?.length, cut.diffTruncated]).toEqual([200_000, true])
  // large.png comes before server.js by name, yet it must not push the code out of the shortened
  // diff.
  expect(cut.diff).toContain('+  const result = ')
  await manager.cancel(cut.token)

  manager.stop()
  manager = openManager()
  await manager.start()
  expect(await ask()).toMatchObject({ result: 2 })
  // The new repository has no commit in common with the installed one, so there is nothing to
  // compare with and the diff is null.
  rmSync(join(repository, '.git'), { recursive: true })
  commit(repository)
  const rewritten = preview(await manager.checkUpdate('deploys'))
  expect(rewritten).toMatchObject({ diff: null })
  expect(rewritten.warnings[0]).toMatch(`The commit you have (${second.slice(0, 12)}) is no longer`)
  await manager.remove('deploys')
  // The preview was made while the plugin was installed; approving it now must not bring the
  // plugin back.
  expect(await manager.approve(rewritten.token)).toMatchObject({
    message: 'The plugin was removed meanwhile',
  })
  // Staging is empty as well, because a refused approval also cancels its preview.
  expect([readdirSync(userData('plugins')), readdirSync(userData('plugin-staging'))]).toEqual([[], []])
})

test('what lies on the disk is what the commit holds, whatever the repository says of it', async () => {
  const repository = write('owner/tool')
  // Read before any attributes exist, as the measure for the installed copy.
  const code = readFileSync(join(repository, 'server.js'), 'utf8')
  commit(repository)
  // In another encoding, or with a program of the person's, the same bytes would be other code.
  const attributes = '*.js working-tree-encoding=UTF-16LE ident eol=crlf filter=lfs'
  writeFileSync(join(repository, '.gitattributes'), attributes)
  // Stages this one file, so that server.js stays as it was committed, without the conversions
  // that the attributes ask for.
  execFileSync('git', ['add', '.gitattributes'], { cwd: repository })
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-qm', 'x'], {
    cwd: repository,
  })
  const { token, source } = preview(await manager.previewGithub('owner/tool'))
  await manager.approve(token)
  // The source of a folder plugin has no commit, hence the cast.
  const { commit: installed } = source as { commit: string }
  expect(readFileSync(userData('plugins/deploys', installed, 'server.js'), 'utf8')).toBe(code)
})

test('what can’t be installed leaves nothing behind', async () => {
  expect(await refusalOf('nonsense')).toMatch('Paste a github.com link')
  expect(await refusalOf('owner/gone')).toMatch(/^Could not clone owner\/gone: .*gone/)
  // Null is no text, so the version counts as missing; the refusal comes after the clone, when
  // there is something to clean up.
  const repository = write('owner/tool', { version: null })
  commit(repository)
  expect(await refusalOf('owner/tool@v9')).toBe('No commit or branch "v9" in owner/tool')
  expect(await refusalOf('owner/tool')).toBe('"version" is missing')
  expect(readdirSync(userData('plugin-staging'))).toEqual([])

  // A relative path, a missing folder, a file, and a folder that exists but holds no manifest: the
  // last is the parent of the repository.
  for (const [folder, message] of [
    ['tool', 'Choose a folder'],
    [join(home, 'gone'), 'Folder not found'],
    [join(repository, 'server.js'), 'Not a folder'],
    [dirname(repository), 'No orvane-plugin.json in this folder'],
  ])
    expect(await manager.previewFolder(folder!)).toEqual({ status: 'refused', message })
})

test('a small repository whose files would fill the disk is refused before they are written', async () => {
  const repository = write('owner/large')
  // Zeros compress to almost nothing, so the repository stays small.
  writeFileSync(join(repository, 'zeros'), Buffer.alloc(16 * 1024 * 1024))
  commit(repository)
  const git = (args: string[], input = '') => execFileSync('git', args, { cwd: repository, input }).toString()
  const blob = git(['rev-parse', 'HEAD:zeros']).trim()
  // All 65 entries name the same blob. With the original, a checkout would write 66 × 16 = 1056
  // MiB.
  const copies = Array.from({ length: 65 }, (_, copy) => `100644 ${blob}\tnode_modules/${copy}\n`)
  // Enters the copies in git's index without ever writing them to the disk.
  git(['update-index', '--index-info'], copies.join(''))
  // The helper commit would not do here: its "add -A" would find the copies missing and drop them
  // again.
  git(['-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-q', '-m', 'x'])
  expect(await refusalOf('owner/large')).toMatch('holds more than a plugin may')
  expect(readdirSync(userData('plugin-staging'))).toEqual([])
})

async function refusalOf(spec: string): Promise<unknown> {
  const answer = await manager.previewGithub(spec)
  // An unexpected success is returned whole, so the failing comparison shows what came instead.
  return answer.status === 'refused' ? answer.message : answer
}

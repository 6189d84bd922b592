/*
 * Moves real folders on disk between calls of followHome and looks at which stored paths have
 * changed. openHome lays out the projects, the first test takes a home folder through two later
 * starts, and the second begins with records that don't name a home folder yet. Git itself is
 * asked at the end of the move, because a right path in the store does not prove that the worktree
 * still works.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { followHome } from './moved-home'
import { newWorkspace } from './new-workspace'
import { storedWorkspaces } from './store'
import { openProject } from './test-project'

/** A home folder with a project and its worktree, one project that is copied later, and one beside the home folder. */
async function openHome() {
  const { folder, repository, records, addRepository, addWorktree } = openProject()
  const { store } = records
  // "old-disk" begins with the same letters as "old" but does not lie in it: a comparison without
  // the slash would move it by mistake.
  const [old, home, beside] = [join(folder, 'old'), join(folder, 'new'), join(folder, 'old-disk')]
  for (const path of [join(old, 'late'), beside]) mkdirSync(path, { recursive: true })
  renameSync(repository, join(old, 'shop'))
  const shop = await addRepository(join(old, 'shop'))
  await addWorktree(shop, 'pears')
  for (const path of [join(old, 'late'), beside]) await addRepository(path)
  const paths = () => storedWorkspaces(store).map(({ path }) => path)
  return { folder, store, old, home, shop, paths }
}

test('stored paths follow a home folder that got another path, each once it is there', async () => {
  const { folder, store, old, home, shop, paths } = await openHome()
  // The first start only notes the home folder. Without it the next start would not know which
  // folder to look for.
  await followHome(store, old)
  const workspaces = storedWorkspaces(store)
  const remote = { host: 'me@box', cwd: shop.path }
  // The remote target names the very path that moves here, yet must stay: it belongs to the other
  // machine.
  workspaces[0]!.sessions.push({ ...shop.sessions[0]!, id: 'remote', remote, cliFolder: join(old, 'late') })
  store.set('workspaces', workspaces)
  store.set('loopProjects', [
    { id: 'l', name: 'l', path: shop.path, sourceWorkspaceId: shop.id, createdAt: 1 },
  ])
  const [, worktree, late, beside] = paths()
  const moved = (path = '') => path.replace(old, home)

  renameSync(old, home)
  // "late" is at neither place now, as in the middle of a copy, so its stored paths have to wait.
  renameSync(join(home, 'late'), join(folder, 'on its way'))
  await followHome(store, home)
  expect(paths()).toEqual([moved(shop.path), moved(worktree), late, beside])
  expect(storedWorkspaces(store)[0]!.sessions[1]).toMatchObject({
    cwd: moved(shop.path),
    remote,
    cliFolder: late,
  })
  expect(store.get('loopProjects')![0]!.path).toBe(moved(shop.path))
  const inWorktree = ['-C', moved(worktree), 'branch', '--show-current']
  expect(execFileSync('git', inWorktree, { encoding: 'utf8' })).toBe('pears\n')

  renameSync(join(folder, 'on its way'), join(home, 'late'))
  await followHome(store, home)
  expect(paths()[2]).toBe(moved(late))
  // With the last path moved nothing lies below the old home any more, and it is forgotten.
  expect(store.get('homeFolders')).toEqual([home])
})

test.each([
  ['a home entry of its own is on a disk that is gone', true, false],
  ['nothing named the home folder but its entry', false, true],
])('in records from before, where %s', async (_, isSetting, moves) => {
  const { store, old, home, paths } = await openHome()
  const entry = newWorkspace({ name: 'me', path: old, isHome: true })
  store.set('workspaces', [entry, ...storedWorkspaces(store)])
  if (isSetting) store.set('settings', { ...store.get('settings')!, homeWorkspacePath: old })
  const before = paths()
  renameSync(old, home)
  // More than one start, since the first one stores the home folder and the later ones go by that.
  for (let start = 0; start < 3; start++) await followHome(store, home)
  expect(paths()).toEqual(
    moves ? before.map(path => path.replace(`${old}/`, `${home}/`).replace(/old$/, 'new')) : before,
  )
})

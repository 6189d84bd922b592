/*
 * Renames a real repository and lets findProject ask for its new place through a mocked folder
 * picker. Sessions, name and git's own notes must all follow.
 */
import { execFileSync } from 'node:child_process'
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findProject } from './moved-project'
import { storedWorkspaces } from './store'
import { openProject } from './test-project'

test('a project that was renamed is asked for once it is gone, and takes its sessions and worktrees along', async () => {
  const { folder, repository, records, addRepository, addWorktree } = openProject()
  const { store } = records
  const project = await addRepository(repository)
  const worktree = await addWorktree(project, 'pears')
  const place = join(folder, 'shop')
  const pickFolder = vi.fn(async () => place)
  const find = () => findProject(store, project.sessions[0]!.id, pickFolder)

  // While the folder is still there nobody is bothered with a question.
  expect(await find()).toEqual([])
  expect(pickFolder).not.toHaveBeenCalled()
  renameSync(repository, place)
  const moved = { ...project, name: 'shop', path: place, sessions: [{ ...project.sessions[0]!, cwd: place }] }
  expect(await find()).toEqual([moved])
  // The worktree lies outside the renamed folder, so its record stays the same; only git's link to
  // the project needs the repair.
  expect(storedWorkspaces(store)).toEqual([moved, worktree])
  const inWorktree = ['-C', worktree.path, 'branch', '--show-current']
  expect(execFileSync('git', inWorktree, { encoding: 'utf8' })).toBe('pears\n')
})

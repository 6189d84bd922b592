/*
 * Builds a real git repository in a temporary folder, with records stored beside it.
 * `addRepository` and `addWorktree` send the requests that a window would and throw on a refusal,
 * so a test gets a stored workspace or fails at once. It has to be called inside a running test,
 * because the clean-up is tied to that test.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { Workspace } from '../../shared/records/workspaces'
import { openRecords } from './test-records'

/** A repository with one commit, and records into which it and its worktrees can be taken. */
export function openProject() {
  // Git reports real paths, while the temporary folder can lie behind a symbolic link, as on
  // macOS.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'worktrees-')))
  const repository = join(folder, 'project')
  mkdirSync(repository)
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', repository, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim()
  git('init', '-q', '-b', 'trunk')
  // A new worktree needs a commit to start from.
  git('-c', 'user.name=T', '-c', 'user.email=t@t.t', 'commit', '-q', '--allow-empty', '-m', 'Start')

  const records = openRecords(folder)
  const addRepository = async (path: string): Promise<Workspace> => {
    records.picked = path
    const answer = await records.ask('addWorkspace')
    if (!answer?.success) throw new Error('not added')
    return answer.data
  }
  const addWorktree = async (parent: Workspace, branch: string): Promise<Workspace> => {
    const answer = await records.ask('addWorktreeWorkspace', parent.id, branch)
    if (!answer.success) throw new Error(answer.error)
    return answer.data
  }
  return { folder, repository, git, records, addRepository, addWorktree }
}

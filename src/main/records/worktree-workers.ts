import { sep } from 'node:path'
import type { Workspace } from '../../shared/records/workspaces'
import type { FrontProgram } from '../agent-programs/front-programs'
import { readOpenFiles } from '../agent-programs/processes/open-files'
import { readSharedTable } from '../agent-programs/processes/process-table'
import { findRealPath } from '../disk/paths'

/** The programs that run in terminals, without idle shells, by session; null when that can't be told. */
export type ProgramReader = () => Promise<ReadonlyMap<string, Pick<FrontProgram, 'pid'>> | null>

/** Claude Code locks the worktrees that it makes, and leaves the lock behind when it is ended from outside. */
const CLAUDES_LOCK = /^claude (?:session|agent) .*\(pid (\d+)/

export const isClaudesLock = (lock: string | undefined) => CLAUDES_LOCK.test(lock ?? '')

/** Who works in a worktree, besides its own sessions. The Claude that has it for a sub-agent stays in its own folder meanwhile. */
export async function workersIn(
  worktree: Workspace,
  lock: string | undefined,
  workspaces: readonly Workspace[],
  readPrograms: ProgramReader,
): Promise<string[]> {
  const programs = (await readPrograms()) ?? new Map()
  const top = (await findRealPath(worktree.path)) ?? worktree.path
  const holder = Number(CLAUDES_LOCK.exec(lock ?? '')?.[1])
  const works = async (pid: number) => {
    const folder = pid === holder ? top : (await readOpenFiles(pid)).cwd
    return folder === top || folder?.startsWith(top + sep) === true
  }
  const workers: string[] = []
  for (const { id, name: place, sessions } of workspaces) {
    if (id === worktree.id) continue
    for (const { id, name } of sessions) {
      const program = programs.get(id)
      if (program && (await works(program.pid))) workers.push(`${name} (${place})`)
    }
  }
  const isHere = [...programs.values()].some(({ pid }) => pid === holder)
  if (!isHere && (await runsClaude(holder))) workers.push('Claude Code outside Orvane')
  return workers
}

/** By now, the number may be another program's. */
const runsClaude = async (pid: number) =>
  pid > 0 && ((await readSharedTable()) ?? []).some(row => row.pid === pid && /claude/.test(row.argv))

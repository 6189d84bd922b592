import type { ProgramCheck } from '../../shared/files'
import { exists, isProgramInTime } from '../disk/paths'
import { hasGit } from '../git'
import { execWithShell, loginShell, shellWord } from '../login-shell/login-shell'
import { runProgram } from '../login-shell/run-command'
import { tryEditorCommand } from './editors'

/** Has the PATH that most people set up, whatever shell they use otherwise. */
const USUAL_SHELL = '/bin/zsh'

export async function checkTools(): Promise<{ git: boolean; gh: boolean; brew: boolean }> {
  return {
    git: (await hasGit()) && (await runs('git --version', 'Git not found')),
    gh: await runs('gh --version', 'GitHub CLI not found'),
    brew: await runs('brew --version', 'Homebrew not found'),
  }
}

async function runs(commandLine: string, otherwise: string): Promise<boolean> {
  try {
    await execWithShell(commandLine)
    return true
  } catch {
    console.log(otherwise)
    return false
  }
}

/** A shell by its path, or by a name that is looked up. */
export async function validateShellPath(shell: string): Promise<ProgramCheck> {
  if (shell.startsWith('/')) {
    return (await isProgramInTime(shell))
      ? { valid: true, resolvedPath: shell }
      : { valid: false, error: `Shell not found at path: ${shell}` }
  }
  try {
    const searcher = (await exists(USUAL_SHELL)) ? USUAL_SHELL : loginShell()
    const { stdout } = await runProgram(searcher, ['-l', '-c', `which ${shellWord(shell)}`])
    // The profile may print a greeting first.
    const resolvedPath = stdout.trim().split('\n').at(-1)
    return resolvedPath
      ? { valid: true, resolvedPath }
      : { valid: false, error: `Shell '${shell}' not found in PATH` }
  } catch {
    return { valid: false, error: `Shell '${shell}' not found or not accessible` }
  }
}

/** Opens a folder with the editor's command, which shows whether it works. */
export async function validateEditorPath(command: string, folder: string | null): Promise<ProgramCheck> {
  if (!folder) return { valid: false, error: 'Test cancelled' }
  try {
    await tryEditorCommand(command, folder)
    return { valid: true, resolvedPath: command }
  } catch (error) {
    return { valid: false, error: (error as Error).message || 'Failed to open editor' }
  }
}

import { hasGit } from '../git'
import { runProgramWithShell } from '../login-shell/login-shell'

/** Who commits on this machine, as the person's own shell has it. Null without git, and when neither is set. */
export async function readIdentity(): Promise<{ username: string; email: string } | null> {
  if (!(await hasGit())) return null
  const git = async (...args: string[]) => (await runProgramWithShell('git', args)).stdout.trim()
  try {
    await git('--version')
  } catch (error) {
    console.error('Git is not installed:', error)
    return null
  }
  // Git fails when a value isn't set.
  const read = (key: string) => git('config', '--global', key).catch(() => '')
  const [username, email] = await Promise.all([read('user.name'), read('user.email')])
  return username || email ? { username, email } : null
}

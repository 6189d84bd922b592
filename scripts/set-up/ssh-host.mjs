import { existsSync } from 'node:fs'
import { run } from '../project.mjs'
import { installDebianPackages } from './debian.mjs'

/** Tests that reach another machine have one here. Where it can't be installed, they are skipped and say so. */
export async function ensureSshHost() {
  const missing = []
  if (!existsSync('/usr/sbin/sshd')) missing.push('openssh-server')
  for (const [program, name] of [
    ['ssh', 'openssh-client'],
    ['tmux', 'tmux'],
  ]) {
    const status = await run('sh', ['-c', `command -v ${program}`], { stdio: 'ignore' })
    if (status !== 0) missing.push(name)
  }
  if (missing.length > 0) await installDebianPackages(...missing)
}

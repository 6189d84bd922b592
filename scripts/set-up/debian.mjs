import { existsSync, readFileSync } from 'node:fs'
import { run } from '../project.mjs'

/** Installs Debian packages where that needs no questions: as root on Debian itself. False elsewhere. */
export async function installDebianPackages(...names) {
  if (process.getuid?.() !== 0 || !isDebian()) return false
  console.log(`Installing ${names.join(', ')}…`)
  // At this run level no server is started that a package brings.
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', RUNLEVEL: '1' }
  const quiet = { env, stdio: ['ignore', 'ignore', 'inherit'] }
  if ((await run('apt-get', ['update', '-q'], quiet)) !== 0) return false
  return (await run('apt-get', ['install', '-q', '-y', ...names], quiet)) === 0
}

function isDebian() {
  const release = '/etc/os-release'
  return existsSync(release) && /^ID="?debian"?$/m.test(readFileSync(release, 'utf8'))
}

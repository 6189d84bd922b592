import { chmodSync, existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { main, PROJECT, Refusal, run } from '../project.mjs'

const PACKAGE = join(PROJECT, 'node_modules/node-pty')
const SOURCE = join(PACKAGE, 'src/unix/pty.cc')
const COMPILED = join(PACKAGE, 'build/Release/pty.node')

/** Every terminal's master passes through this function of node-pty right after it was opened. */
const FUNCTION = 'pty_nonblock(int fd) {\n'
const PROTECTION = '  if (fcntl(fd, F_SETFD, FD_CLOEXEC) == -1) return -1;\n'

export async function prepareTerminals() {
  if (process.platform === 'darwin') letHelperRun(PACKAGE, process.arch)
  if (process.platform === 'linux') await protectTerminals()
}

/** On macOS, node-pty starts each shell through a program of its own, which its archive brings without the right to run. */
export function letHelperRun(folder, arch) {
  const helper = join(folder, 'prebuilds', `darwin-${arch}`, 'spawn-helper')
  // One that was compiled here lies elsewhere.
  if (existsSync(helper)) chmodSync(helper, 0o755)
}

/**
 * On Linux, node-pty lets every program that is started later inherit the masters of all open terminals: it could type
 * into them, and would keep them open. So one line is added to its source, which is compiled on this machine anyway.
 * On macOS programs inherit nothing that they aren't given.
 */
async function protectTerminals() {
  const source = readFileSync(SOURCE, 'utf8')
  const isProtected = source.includes(PROTECTION)
  if (isProtected && existsSync(COMPILED) && statSync(COMPILED).mtimeMs >= statSync(SOURCE).mtimeMs) return

  if (!isProtected) {
    if (!source.includes(FUNCTION))
      throw new Refusal(`${SOURCE} is not as expected: terminals stay unprotected.`)
    // Through a rename, since package managers may share one file between several projects.
    writeFileSync(`${SOURCE}.new`, source.replace(FUNCTION, FUNCTION + PROTECTION))
    renameSync(`${SOURCE}.new`, SOURCE)
  }
  console.log('Compiling node-pty…')
  if ((await run('npm', ['rebuild', 'node-pty'])) !== 0 || !existsSync(COMPILED)) {
    throw new Refusal('node-pty could not be compiled; npm says why above.')
  }
}

// npm runs this file after each installation.
if (process.argv[1] === fileURLToPath(import.meta.url)) await main(prepareTerminals)

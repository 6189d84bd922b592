import { chmodSync, existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { main, PROJECT, Refusal } from '../project.mjs'
import { compile } from './compiled.mjs'

const PACKAGE = join(PROJECT, 'node_modules/node-pty')
const SOURCE = join(PACKAGE, 'src/unix/pty.cc')
const COMPILED = join(PACKAGE, 'build/Release/pty.node')

/** What is changed in node-pty's source on Linux: each text, and what stands there afterwards. */
const CHANGES = [
  // Programs that are started later would inherit the masters of all open terminals: they could type into them, and
  // would keep them open. Every master passes through this function right after it was opened.
  [
    'pty_nonblock(int fd) {\n',
    'pty_nonblock(int fd) {\n  if (fcntl(fd, F_SETFD, FD_CLOEXEC) == -1) return -1;\n',
  ],
  // A fork copies how all of Orvane's memory is laid out, for some ten milliseconds in which every terminal waits. Here
  // the shell's process borrows the memory until it has started its program, which may leave its own environment there.
  [
    '  pid = forkpty(&master, nullptr, static_cast<termios*>(term), static_cast<winsize*>(&winp));\n',
    `  int slave = -1;
  char **own_environ = environ;
  pid = openpty(&master, &slave, nullptr, term, &winp) == -1 ? -1 : vfork();
  if (!pid) {
    close(master);
    login_tty(slave);
  } else {
    environ = own_environ;
    if (slave != -1) close(slave);
  }
`,
  ],
  ['#include <pty.h>\n', '#include <pty.h>\n#include <utmp.h>\n'],
]

export async function prepareTerminals() {
  if (process.platform === 'darwin') letHelperRun(PACKAGE, process.arch)
  if (process.platform === 'linux') await changeSource()
}

/** On macOS, node-pty starts each shell through a program of its own, which its archive brings without the right to run. */
export function letHelperRun(folder, arch) {
  const helper = join(folder, 'prebuilds', `darwin-${arch}`, 'spawn-helper')
  // One that was compiled here lies elsewhere.
  if (existsSync(helper)) chmodSync(helper, 0o755)
}

/** On macOS programs inherit nothing that they aren't given, and start without a fork. */
async function changeSource() {
  const source = readFileSync(SOURCE, 'utf8')
  const missing = CHANGES.filter(([, after]) => !source.includes(after))
  if (missing.length === 0 && existsSync(COMPILED) && statSync(COMPILED).mtimeMs >= statSync(SOURCE).mtimeMs)
    return

  if (missing.some(([before]) => !source.includes(before))) {
    throw new Refusal(`${SOURCE} is not as expected: terminals stay unprotected.`)
  }
  if (missing.length > 0) {
    const changed = missing.reduce((text, [before, after]) => text.replace(before, () => after), source)
    // Through a rename, since package managers may share one file between several projects.
    writeFileSync(`${SOURCE}.new`, changed)
    renameSync(`${SOURCE}.new`, SOURCE)
  }
  await compile('node-pty')
}

// npm runs this file after each installation.
if (process.argv[1] === fileURLToPath(import.meta.url)) await main(prepareTerminals)

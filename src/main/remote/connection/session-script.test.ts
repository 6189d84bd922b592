import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from 'node-pty'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { eventually } from '../../../../test/eventually'
import type { RemoteTarget } from '../../../shared/records/workspaces'
import { hostCommand } from '../ssh/host-script'
import { launcherScript } from './launcher'
import { endScript, sessionScript } from './session-script'
import { MarkerReader } from './state-markers'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'session-script-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const SHELLS = ['/bin/bash', '/bin/zsh', '/usr/bin/zsh', '/usr/bin/fish'].filter(existsSync)

test.each(SHELLS)('%s hands a script on as it is', shell => {
  // A quoted here-document prints these characters untouched, so any change to them comes from the
  // quoting in hostCommand.
  const words = `it's "$HOME" \\ \`x\` 100%`
  const script = `printf '%s|' "$0"; cat <<'END'\n${words}\nEND`
  const env = { PATH: process.env['PATH'], HOME: folder, SHELL: shell }
  const { stdout } = spawnSync(shell, ['-c', hostCommand(script)], { env, encoding: 'utf8' })
  expect(stdout).toContain(`|${words}\n`)
})

test.each([
  [0, 0],
  [3, 3],
  // The launcher would take these for a lost connection.
  [130, 1],
  [137, 1],
  [255, 1],
])('without tmux, a shell that ends with %i ends the session with %i', (status, expected) => {
  // Everything that the script needs, but no tmux.
  for (const name of ['cat', 'sh']) symlinkSync(`/bin/${name}`, join(folder, name))
  const shell = join(folder, 'shell')
  // Called with -lc it runs the person's command; the script's last call, with -l alone, gets the
  // status under test. Statuses above 128 become 1, so 130 gives 1 while 3 stays 3.
  writeFileSync(shell, `#!/bin/sh\nif [ "$1" = -lc ]; then eval "$2"; else exit ${status}; fi\n`)
  chmodSync(shell, 0o755)
  mkdirSync(join(folder, "it's"))
  mkdirSync(join(folder, '.config/orvane-tokens'), { recursive: true })
  writeFileSync(join(folder, '.config/orvane-tokens/token-work'), 'secret')
  // The command interrupts its own shell. The script's trap must let it go on to the last shell,
  // or the expected status would never be reached.
  const target: RemoteTarget = {
    host: 'build',
    cwd: "~/it's",
    command: 'pwd; echo "$CLAUDE_CODE_OAUTH_TOKEN"; kill -INT $$',
    claudeAccount: { via: 'fixed', name: 'work' },
  }
  const env = { PATH: folder, HOME: folder, SHELL: shell }
  const run = spawnSync('/bin/sh', ['-c', sessionScript(target, 'id')], { env, encoding: 'utf8' })
  expect(run.status).toBe(expected)
  // The script prints its own $$, which is the pid of the sh spawned here.
  expect(new MarkerReader().read(run.stdout)).toEqual([
    { state: 'fresh' },
    { state: 'connected', hostPid: run.pid },
  ])
  expect(run.stdout).toContain('tmux is not installed here')
  expect(run.stdout).toContain(`${folder}/it's\nsecret\n`)
})

test.each(['with', 'without'])('a command with many quotes runs on its host, %s tmux', way => {
  const program = (name: string, text: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  // Leaves at once when called with -G or -O; otherwise the last argument is the host's command
  // line, run locally.
  program('ssh', `case $1 in -[GO]) exit; esac; for last; do :; done; exec sh -c "$last"`)
  program('shell', 'if [ "$1" = -lc ]; then exec sh -c "$2"; fi')
  // Denies that the session exists, so a new one begins. After the shift, $1 is new-session, $2 to
  // $4 are -A, -s and the name, and $5 is the command to start.
  if (way === 'with')
    program(
      'tmux',
      'case "$*" in *has-session*) exit 1; esac; until [ "$1" = new-session ]; do shift; done; eval "$5"',
    )
  for (const name of ['sh', 'date', 'rm', 'cat', 'head']) symlinkSync(`/bin/${name}`, join(folder, name))
  const words = Array.from({ length: 100 }, (_, index) => `${index} \\ "$x"`)
  // printf repeats its format for each argument, which puts a bar after every word.
  const command = `printf '%s|' ${words.map(word => `'${word}'`).join(' ')}`
  writeFileSync(join(folder, 'launcher'), launcherScript('build', join(folder, 'ssh')))
  // A folder name with a leading dash must reach cd as ./-odd, not as an option.
  const script = sessionScript({ host: 'build', command, cwd: '-odd' }, 'id')
  writeFileSync(join(folder, 'launcher.host'), hostCommand(script))
  const env = { PATH: folder, HOME: folder, SHELL: join(folder, 'shell') }
  mkdirSync(join(folder, '-odd'))
  const { stdout } = spawnSync('/bin/sh', [join(folder, 'launcher')], { cwd: folder, env, encoding: 'utf8' })
  expect(stdout).toContain(words.join('|'))
})

test.each(SHELLS.filter(shell => /(?:ba|z)sh$/.test(shell)))(
  'a program that only interactive shells find runs in one, and leaves the terminal to what follows, with %s',
  async shell => {
    for (const name of ['.bash_profile', '.zshrc']) {
      // PATH grows only in interactive shells, so the plain lookups miss the program. The greeting
      // shows that other output doesn't hide the found mark.
      const text = 'echo Welcome; case $- in *i*) PATH="$PATH:$HOME/installed" ;; esac; PS1="prompt> "\n'
      writeFileSync(join(folder, name), text)
    }
    mkdirSync(join(folder, 'installed'))
    writeFileSync(join(folder, 'installed/claude'), '#!/bin/sh\nread line; echo "claude $1 heard $line"\n', {
      mode: 0o755,
    })
    for (const name of ['cat', 'sh']) symlinkSync(`/bin/${name}`, join(folder, name))
    const script = sessionScript({ host: 'build', command: 'claude -c' }, 'id')
    const env = { PATH: folder, HOME: folder, SHELL: shell, TERM: 'dumb' }
    const pty = spawn('/bin/sh', ['-c', script], { env, cwd: folder })
    let output = ''
    pty.onData(data => {
      output += data
    })
    const ended = new Promise(resolve => pty.onExit(({ exitCode }) => resolve(exitCode)))
    // Typed before the program may be running. The lookups read from /dev/null, so the line is
    // left for it.
    pty.write('words\r')
    // The prompt after the program's answer shows that the next shell got the terminal.
    await eventually(() => expect(output).toMatch(/claude -c heard words\s[\s\S]*prompt> /))
    pty.write('exit 7\r')
    expect(await ended).toBe(7)
  },
)

test('only sessions of Orvane’s own tmux are ended', () => {
  expect(endScript({ host: 'a' }, '1-2345-6789-abc')).toContain("'=orva-12345678'")
  expect(endScript({ host: 'a', tmux: { socket: 'default', name: 'work' } }, 'id')).toBeNull()
})

test('a marker is found once, wherever the output is cut', () => {
  const output = 'a\x1b[1mb\x1b]6973;orvane-remote;waiting:10\x07c\x1b]6973;orvane-remote;connecting\x07'
  // Both ends are included, so one of the two pieces is also empty once.
  for (let at = 0; at <= output.length; at++) {
    const reader = new MarkerReader()
    const found = [...reader.read(output.slice(0, at)), ...reader.read(output.slice(at))]
    expect(found).toEqual([{ state: 'waiting', retryIn: 10 }, { state: 'connecting' }])
  }
  expect(new MarkerReader().read('\x1b]6973;orvane-remote;waiting:12345\x07')).toEqual([])
})

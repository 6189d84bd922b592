/*
 * Runs real shells with a profile that does what disturbs callers: it prints, changes the folder
 * and leaves a program running. The tests check that arguments, folder, output and failures come
 * through all the same, and that `fixPath` takes over a PATH only where it should. Each test gets
 * a home folder of its own, which `HOME` points the shells to.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { fixPath } from './fix-path'
import { execWithShell, runProgramWithShell } from './login-shell'
import { execAsync, runProgram } from './run-command'

/**
 * Shells that this machine lacks are left out, so the number of tests differs between systems.
 */
const SHELLS = ['/bin/bash', '/bin/dash', '/bin/zsh', '/usr/bin/zsh', '/usr/bin/fish'].filter(existsSync)

let home: string
beforeEach(() => {
  // Programs report their folder with links resolved; a temporary folder behind a link would not
  // compare equal.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'login-shell-')))
  mkdirSync(join(home, '.config/fish'), { recursive: true })
  // The `sleep` inherits the shell's output and holds it open, so a run that waited for the output
  // to close would hang for ten minutes.
  const profile = `echo Welcome back
cd /
export PATH="/opt/agents:$PATH"
sh -c 'sleep 600 & echo $! >> "$HOME/left-running"'
`
  for (const name of ['.profile', '.zprofile', '.config/fish/config.fish']) {
    writeFileSync(join(home, name), profile)
  }
  vi.stubEnv('HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  const leftRunning = join(home, 'left-running')
  // The sleepers have to be ended before the folder goes, as their process ids are listed in it.
  const pids = existsSync(leftRunning) ? readFileSync(leftRunning, 'utf8').trim().split('\n') : []
  for (const pid of pids) process.kill(Number(pid))
  rmSync(home, { recursive: true })
})

describe.each(SHELLS)('through %s', shell => {
  beforeEach(() => vi.stubEnv('SHELL', shell))

  test('arguments and the folder reach a program as they are, without the profile’s greeting', async () => {
    const folder = join(home, 'it\'s \\ "$HOME" `x`')
    mkdirSync(folder)
    // Each argument is lost or changed by a different slip in quoting: the empty one would vanish,
    // and `-n` could be taken for an option.
    const args = ["it's", '$HOME; `ls` "!"', 'a\\\\b\\', 'two\nlines', '', '-n']
    // With `-e` there is no script path in `argv`, so the arguments start right after the program.
    const report = 'console.log(JSON.stringify([process.cwd(), process.env.PATH, ...process.argv.slice(1)]))'
    const { stdout } = await runProgramWithShell(process.execPath, ['-e', report, '--', ...args], {
      cwd: folder,
    })
    // A greeting in the output would already fail the parsing. The PATH proves that the profile
    // was read, and the folder that its `cd /` had no lasting effect.
    expect(JSON.parse(stdout)).toEqual([folder, expect.stringContaining('/opt/agents:'), ...args])
  })

  test('a command line keeps its quotes and runs in the folder', async () => {
    const folder = join(home, "it's $HOME")
    mkdirSync(folder)
    const { stdout } = await execWithShell(`echo 'a  b' "c  d" | tr a-z A-Z; pwd`, { cwd: folder })
    // A command line, unlike a program, keeps the greeting in its output.
    expect(stdout).toBe(`Welcome back\nA  B C  D\n${folder}\n`)
  })

  test('a failed program is named, with its status and what it printed', async () => {
    const run = runProgramWithShell('sh', ['-c', 'echo some; echo "no such thing" >&2; exit 3'])
    await expect(run).rejects.toMatchObject({
      code: 3,
      stdout: 'some\n',
      message: expect.stringMatching(/^Command failed: sh -c .*\nno such thing\n$/s),
    })
  })
})

test('a command ends at its time limit and at its largest output, and never waits for input', async () => {
  await expect(runProgram('sleep', ['60'], { timeoutMs: 50 })).rejects.toMatchObject({ killed: true })
  // Each line of `yes` is two bytes long, so 1000 bytes hold exactly 500 of them.
  await expect(execAsync('yes', { maxOutputBytes: 1000 })).rejects.toMatchObject({
    stdout: 'y\n'.repeat(500),
  })
  await expect(runProgram('no-such-program', [])).rejects.toMatchObject({ code: 'ENOENT' })
  // `cat` ends only when its input does, so an empty result means that the input was closed.
  expect(await runProgram('cat', [])).toEqual({ stdout: '', stderr: '' })
})

describe('the PATH of an application started from the dock', () => {
  // `fixPath` leaves a PATH with `/usr/local/bin` alone, so this one must not contain it.
  const SHORT = '/usr/bin:/bin'
  beforeEach(() => {
    vi.spyOn(console, 'log').mockImplementation(() => {})
    vi.spyOn(console, 'error').mockImplementation(() => {})
  })

  test.each(SHELLS)('is the one of %s', async shell => {
    vi.stubEnv('SHELL', shell)
    vi.stubEnv('PATH', SHORT)
    await fixPath('darwin')
    // Excluding line breaks shows that neither the greeting nor the line end of `printenv` got
    // into the PATH.
    expect(process.env['PATH']).toMatch(/^\/opt\/agents:[^\n]+$/)
  })

  test.each<[string, NodeJS.Platform, string, string]>([
    ['on another system', 'linux', '/bin/bash', SHORT],
    ['when it came from a shell already', 'darwin', '/bin/bash', '/usr/local/bin:/bin'],
    ['when the shell prints nothing', 'darwin', '/bin/true', SHORT],
    ['when the shell fails', 'darwin', '/bin/false', SHORT],
    ['when there is no such shell', 'darwin', '/no/shell', SHORT],
  ])('stays %s', async (_, platform, shell, path) => {
    vi.stubEnv('SHELL', shell)
    vi.stubEnv('PATH', path)
    await fixPath(platform)
    expect(process.env['PATH']).toBe(path)
  })
})

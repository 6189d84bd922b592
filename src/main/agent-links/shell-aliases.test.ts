/*
 * Runs real shells against a throwaway home folder, whose start file each test can write, and
 * checks the aliases returned as well as the folders put into `process.env`. The last test parses
 * text alone.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { loadShellAliases, parseAliases } from './shell-aliases'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'aliases-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('CLAUDE_CONFIG_DIR', '')
  // Already set, so `||=` in the loader must keep it over what the start file exports.
  vi.stubEnv('CODEX_HOME', '/mine')
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(home, { recursive: true })
})

test('aliases come from the interactive shell, past what its profile prints and leaves running', async () => {
  // The greeting has a space before its equals sign, so it doesn't match as an alias. `read` wants
  // input and `sleep` outlives the shell; neither may hold up the result.
  writeFileSync(
    join(home, '.bashrc'),
    "echo Welcome = back\nalias cc='claude --verbose' x='a'\nread -r line\nsleep 600 & echo $! > ~/running\n",
  )
  const aliases = await loadShellAliases('bash')
  // Must come before `afterEach` deletes the folder with the process id.
  process.kill(Number(readFileSync(join(home, 'running'), 'utf8')))
  expect([...aliases!]).toEqual([
    ['cc', 'claude --verbose'],
    ['x', 'a'],
  ])
  expect(console.log).toHaveBeenCalledWith('[cli-session] loaded 2 shell aliases')
})

test('where agents keep their files comes from there, too, unless it is known', async () => {
  writeFileSync(join(home, '.bashrc'), 'export CLAUDE_CONFIG_DIR="$HOME/a b" CODEX_HOME=/other\n')
  // Folder lines start with ">", so they add no aliases.
  expect(await loadShellAliases('bash')).toEqual(new Map())
  expect(process.env).toMatchObject({ CLAUDE_CONFIG_DIR: `${home}/a b`, CODEX_HOME: '/mine' })
})

test('a shell that fails or does not exist gives none', async () => {
  expect(await loadShellAliases('/bin/false')).toBeNull()
  expect(await loadShellAliases('/no/such/shell')).toBeNull()
  expect(console.error).toHaveBeenCalledTimes(2)
})

test('the forms in which shells print aliases', () => {
  // Single quotes go first, then double ones: `'"i"'` becomes `"i"`, then `i`. `alias j` lacks an
  // equals sign.
  const output = `alias a='b c'\nd="e"\n  f=g  \nh='"i"'\n-='cd -'\nalias j\nk l=m\n`
  expect(Object.fromEntries(parseAliases(output))).toEqual({ a: 'b c', d: 'e', f: 'g', h: 'i', '-': 'cd -' })
})

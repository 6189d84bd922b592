/*
 * Checks the decisions that setting up rests on: whether installed packages match the lock file
 * and this Node.js, whether a build is out of date, and whether starts take turns. Two more tests
 * cover finding Node.js without a PATH and the right to run node-pty's helper. Those that touch
 * files work in temporary folders, so the working tree stays as it is.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PROJECT, run } from '../project.mjs'
import { stateOf } from './build.mjs'
import { oneAtATime } from './one-at-a-time.mjs'
import { fitsThisNode, holdsLockedPackages } from './packages.mjs'
import { letHelperRun } from './terminals.mjs'

/**
 * The entry with the empty path is the project itself, which the list of installed packages lacks.
 * The first case below also lacks the optional package and still counts as current.
 */
const locked = { '': {}, a: { version: '1' }, 'for-another-system': { version: '2', optional: true } }
test.each([
  ['exactly what is locked', { a: { version: '1' } }, true],
  ['another version', { a: { version: '0' } }, false],
  ['a package too few', {}, false],
  ['a package too many', { a: { version: '1' }, b: { version: '1' } }, false],
  [
    'another version of an optional one',
    { a: { version: '1' }, 'for-another-system': { version: '1' } },
    false,
  ],
])('installed packages: %s', (_, installed, current) => {
  expect(holdsLockedPackages(installed, locked)).toBe(current)
})

test('a build is out of date when a source file changes, moves or goes, not when a test does', () => {
  const root = mkdtempSync(join(tmpdir(), 'sources-'))
  // The places are a folder, a single file and one that doesn't exist, which must not make stateOf
  // fail.
  const state = () => stateOf(root, ['src', 'config.ts', 'missing'])
  const write = (name, text) => writeFileSync(join(root, name), text)
  mkdirSync(join(root, 'src/deep'), { recursive: true })
  write('config.ts', '')
  write('src/deep/a.ts', 'a')
  const first = state()

  write('src/deep/a.test.ts', 'new')
  expect(state()).toBe(first)
  // The new text is as long as the old one, so a comparison of sizes alone would not notice it.
  write('src/deep/a.ts', 'b')
  const changed = state()
  expect(changed).not.toBe(first)
  // The content stays the same here, so only the path can make the difference.
  renameSync(join(root, 'src/deep/a.ts'), join(root, 'src/a.ts'))
  expect(state()).not.toBe(changed)
  rmSync(root, { recursive: true })
})

test('starts of one working tree prepare it in turn, also after one that was killed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tree-'))
  const here = JSON.stringify(new URL('./one-at-a-time.mjs', import.meta.url))
  // The child kills itself during its turn, so no finally runs and its socket file stays behind.
  // It gets the same folder as the starts below, because the socket's name is derived from that.
  const killed = `import { oneAtATime } from ${here}
    await oneAtATime(() => process.kill(process.pid, 'SIGKILL'), ${JSON.stringify(folder)})`
  spawnSync(process.execPath, ['--input-type=module', '--eval', killed])

  const steps = []
  const start = name =>
    oneAtATime(async () => {
      steps.push(`${name} begins`)
      // The pause leaves time for another start to push its steps in between if turns were not
      // kept.
      await new Promise(resolve => setTimeout(resolve, 50))
      steps.push(`${name} ends`)
    }, folder)
  // This one runs alone and has to get past the socket that was left behind; the next two then
  // compete for a turn.
  await start('first')
  await Promise.all([start('second'), start('third')])
  // Either of the two may win. The first start fills steps[0] and steps[1], so steps[2] tells who
  // came next.
  const order = steps[2] === 'second begins' ? ['second', 'third'] : ['third', 'second']
  expect(steps).toEqual(['first', ...order].flatMap(name => [`${name} begins`, `${name} ends`]))
  rmSync(folder, { recursive: true })
})

test('a start that finds no Node.js in PATH, as by the icon, has its own', async () => {
  vi.stubEnv('PATH', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  // An exit code of 7 can hardly come from a failed start, so it shows that the script itself ran.
  expect(await run('node', ['--eval', 'process.exit(7)'])).toBe(7)
})

test('the program that starts the shells on macOS may run', () => {
  const folder = mkdtempSync(join(tmpdir(), 'node-pty-'))
  cpSync(
    join(PROJECT, 'node_modules/node-pty/prebuilds/darwin-arm64'),
    join(folder, 'prebuilds/darwin-arm64'),
    {
      recursive: true,
    },
  )
  // The processor is given rather than taken from this machine, so the test runs on any system.
  letHelperRun(folder, 'arm64')
  // 0o111 are the rights to run for owner, group and others; all three have to be set.
  expect(statSync(join(folder, 'prebuilds/darwin-arm64/spawn-helper')).mode & 0o111).toBe(0o111)
  rmSync(folder, { recursive: true })
})

// A note without a processor, such as "115", is taken to fit the present one.
test.each([
  ['115 arm64', true],
  ['115', true],
  ['115 x64', false],
  ['127 arm64', false],
])('packages compiled for %s fit: %s', (compiledFor, fits) => {
  expect(fitsThisNode(compiledFor, { versions: { modules: '115' }, arch: 'arm64' })).toBe(fits)
})

/*
 * Checks how a requested shell becomes one that exists, which login argument a shell gets, and how
 * a requested terminal size is brought into range. The login arguments are tried by starting real
 * shells; the rest compares return values and console output.
 */
import { execFileSync } from 'node:child_process'
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { clampPtySize } from './pty-size'
import { loginArguments, resolveShell } from './shell-choice'
import { home } from './test-terminals'

afterEach(() => vi.restoreAllMocks())

test('A shell that is not there is replaced by one that is', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  expect(resolveShell('/bin/sh')).toBe('/bin/sh')
  expect(resolveShell('sh')).toMatch(/^\/.*\/sh$/)
  expect(warn).not.toHaveBeenCalled()

  // A missing path and a name that isn't in PATH end at the same fallback, but each has its own
  // warning.
  const fallback = resolveShell('/no/such/shell')
  expect(fallback).toMatch(/^\/bin\/(zsh|bash|sh)$/)
  expect(resolveShell('$(touch x)')).toBe(fallback)
  expect(warn.mock.calls).toEqual([
    ['Shell not found at /no/such/shell, trying fallbacks...'],
    ["Shell '$(touch x)' not found in PATH, trying fallbacks..."],
  ])
  expect(log).toHaveBeenCalledWith(`Using fallback shell: ${fallback}`)
})

test('Every shell gets a login argument that it takes', () => {
  // The link is called bash but leads to /bin/sh, so the argument chosen for it must suit whatever
  // shell is behind it.
  const link = join(home, 'bash')
  symlinkSync('/bin/sh', link)
  for (const shell of ['/bin/bash', '/bin/sh', link]) {
    const output = execFileSync(shell, [...loginArguments(shell), '-c', 'echo started'], { encoding: 'utf8' })
    expect(output).toBe('started\n')
  }
  expect(['zsh', 'mksh', 'elvish'].map(loginArguments)).toEqual([['--login'], ['-l'], []])
})

test.each([
  [0, 0, 2, 1],
  [-5, -5, 2, 1],
  [10.9, 10.9, 10, 10],
  [5000, 5000, 1000, 500],
  ['80', undefined, 80, 30],
  [Number.NaN, Number.POSITIVE_INFINITY, 80, 30],
])('A terminal of %j by %j is made %i by %i', (cols, rows, expectedCols, expectedRows) => {
  expect(clampPtySize(cols, rows)).toEqual({ cols: expectedCols, rows: expectedRows })
})

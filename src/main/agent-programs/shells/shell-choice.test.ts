/*
 * Checks against the real system which shell gets started and with which login argument, so it
 * needs a Unix with `/bin/sh` and `/bin/bash`.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { loginArguments, resolveShell } from './shell-choice'

// Gives the console its voice back, even when an expectation failed halfway.
afterEach(() => vi.restoreAllMocks())

test('A shell that is not there is replaced by one that is', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  expect(resolveShell('/bin/sh')).toBe('/bin/sh')
  expect(resolveShell('sh')).toMatch(/^\/.*\/sh$/)
  expect(warn).not.toHaveBeenCalled()

  const fallback = resolveShell('/no/such/shell')
  expect(fallback).toMatch(/^\/bin\/(zsh|bash|sh)$/)
  // A folder, a file that is no program and a text with shell syntax all lead to the same
  // fallback.
  for (const none of ['/bin', '/etc/passwd', '$(touch x)']) expect(resolveShell(none)).toBe(fallback)
  expect(warn.mock.calls).toEqual([
    ...['/no/such/shell', '/bin', '/etc/passwd'].map(path => [
      `Shell not found at ${path}, trying fallbacks...`,
    ]),
    ["Shell '$(touch x)' not found in PATH, trying fallbacks..."],
  ])
  expect(log).toHaveBeenCalledWith(`Using fallback shell: ${fallback}`)
})

test('Every shell gets a login argument that it takes', () => {
  const folder = mkdtempSync(join(tmpdir(), 'shells-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The link is called bash but leads to `sh`, so its name doesn't tell which options the program
  // takes.
  const link = join(folder, 'bash')
  symlinkSync('/bin/sh', link)
  for (const shell of ['/bin/bash', '/bin/sh', link]) {
    // A shell that refuses its argument exits with an error, and `execFileSync` throws.
    const output = execFileSync(shell, [...loginArguments(shell), '-c', 'echo started'], { encoding: 'utf8' })
    expect(output).toBe('started\n')
  }
  expect(['zsh', 'mksh', 'elvish'].map(loginArguments)).toEqual([['--login'], ['-l'], []])
})

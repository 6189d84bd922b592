/*
 * Checks when git may be called at all, with small scripts standing in for the system's programs,
 * and that an empty folder name is refused.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { git, hasGit } from './git'

test("a Mac's own git is called only with the developer tools, and another one without them", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'git-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The scripts' folder comes first, so they win over installed programs, while `sh` is still
  // found.
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  const install = (name: string, status: number) => {
    writeFileSync(join(folder, name), `#!/bin/sh\nexit ${status}\n`)
    chmodSync(join(folder, name), 0o755)
  }
  install('xcode-select', 2)
  // This has to come before the success: `hasGit` remembers a true answer and would not look
  // again.
  expect(await hasGit('darwin')).toBe(false)
  install('git', 0)
  expect(await hasGit('darwin')).toBe(true)
})

test('without a folder, git does nothing in the one where Orvane runs', async () => {
  await expect(git('', 'rev-parse', '--show-toplevel')).rejects.toThrow('No folder was named.')
})

/*
 * Checks that a folder is taken only if it is a real directory closed to others, and replaced by a
 * new one otherwise.
 */
import { chmodSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ownFolder } from './own-folder'

test('a folder for sockets that others can enter, or have made, is not used', () => {
  const folder = mkdtempSync(join(tmpdir(), 'own-folder-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const mine = join(folder, 'mine')
  expect([ownFolder(mine), ownFolder(mine)]).toEqual([mine, mine])
  chmodSync(mine, 0o755)
  const other = ownFolder(mine)
  expect(other).not.toBe(mine)
  expect(statSync(other).mode & 0o777).toBe(0o700)
  // The link's target would pass, but `lstat` looks at the link itself, which is no directory.
  symlinkSync(other, join(folder, 'link'))
  expect(ownFolder(join(folder, 'link'))).not.toBe(join(folder, 'link'))
})

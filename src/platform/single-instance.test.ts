import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { claimSingleInstance } from './single-instance'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'instance-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const isEnding = () => false
const comeForward = vi.fn()

test('of several starts at once one runs, and hears of the others', async () => {
  const starts = Array.from({ length: 5 }, () => claimSingleInstance(folder, { isEnding, comeForward }))
  expect((await Promise.all(starts)).filter(Boolean)).toHaveLength(1)
  expect(comeForward).toHaveBeenCalledTimes(4)
})

test('a socket that was left behind does not count, and still one of several starts runs', async () => {
  const path = join(folder, 'instance.sock')
  const dieWhileListening = `require('net').createServer().listen(${JSON.stringify(path)}, () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', dieWhileListening])
  expect(existsSync(path)).toBe(true)
  const starts = Array.from({ length: 5 }, () => claimSingleInstance(folder, { isEnding, comeForward }))
  expect((await Promise.all(starts)).filter(Boolean)).toHaveLength(1)
})

/*
 * Lets several starts claim one folder at once, all within this process and over a real socket.
 * Each test gets a fresh temporary folder, so no socket is left over from another, and the starts
 * share one description of what runs.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { claimSingleInstance } from './single-instance'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'instance-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Nothing here clears its calls between tests, so the exact count below needs no earlier claim to
 * have reached it.
 */
const comeForward = vi.fn()
const running = { version: '1.2.3', builtFrom: 'a1b2', isEnding: () => false, comeForward }

test('of several starts at once one runs, and hears of the others and their screen', async () => {
  vi.stubEnv('DISPLAY', ':7')
  onTestFinished(() => void vi.unstubAllEnvs())
  const starts = Array.from({ length: 5 }, () => claimSingleInstance(folder, running))
  // The one that runs answers null and is filtered out; of five starts, four remain.
  const others = (await Promise.all(starts)).filter(Boolean)
  expect(others).toEqual(Array(4).fill({ version: '1.2.3', builtFrom: 'a1b2' }))
  // A second start has its answer before the server has read and parsed its screen, so these calls
  // may come after the claims have resolved.
  await eventually(() => expect(comeForward).toHaveBeenCalledTimes(4))
  expect(comeForward).toHaveBeenCalledWith(expect.objectContaining({ DISPLAY: ':7' }))
})

test('a socket that was left behind does not count, and still one of several starts runs', async () => {
  const path = join(folder, 'instance.sock')
  // Killed this way, the process can't close its server, which would remove the socket file.
  const dieWhileListening = `require('net').createServer().listen(${JSON.stringify(path)}, () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', dieWhileListening])
  expect(existsSync(path)).toBe(true)
  const starts = Array.from({ length: 5 }, () => claimSingleInstance(folder, running))
  expect((await Promise.all(starts)).filter(Boolean)).toHaveLength(4)
})

test('what cannot be a socket that was left behind is named, not removed', async () => {
  // Nobody answers at a folder, and removing it without the recursive option throws.
  mkdirSync(join(folder, 'instance.sock'))
  await expect(claimSingleInstance(folder, running)).rejects.toThrow(
    `Orvane needs the place of ${folder}/instance.sock: remove what lies there.`,
  )
})

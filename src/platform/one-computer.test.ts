import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { holdFolder } from './one-computer'
import { SafeFile } from './safe-file'
import { claimSingleInstance } from './single-instance'

let secondsSinceBoot = 1000
vi.mock('node:os', async load => ({
  ...(await load<typeof import('node:os')>()),
  hostname: () => 'studio',
  uptime: () => secondsSinceBoot,
}))

const running = { version: '1.2.3', builtFrom: 'a1b2', isEnding: () => false, comeForward: () => {} }

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'computers-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const read = (name: string) => readFileSync(join(folder, name), 'utf8')
const holder = () => JSON.parse(read('computer.json')).computer

/** Its socket answers nobody here. */
function runElsewhere(computer: string, secondsAgo = 0): void {
  const path = join(folder, 'computer.json')
  writeFileSync(path, JSON.stringify({ computer, id: 'other' }))
  const time = Date.now() / 1000 - secondsAgo
  utimesSync(path, time, time)
  writeFileSync(join(folder, 'instance.sock'), '')
}

test('a start leaves the folder to another computer while Orvane runs there', async () => {
  runElsewhere('laptop', 50)
  await expect(claimSingleInstance(folder, running)).rejects.toThrow(
    'Orvane runs on laptop, with the same home folder. Quit it there first; if it has just ended, try again in a minute.',
  )
  expect(holder()).toBe('laptop')
  expect(readdirSync(folder)).toEqual(['computer.json', 'instance.sock'])
})

test.each([
  ['laptop', 70],
  ['studio', 0],
])('a start after a crash takes the folder over: on %s, %i seconds ago', async (computer, secondsAgo) => {
  runElsewhere(computer, secondsAgo)
  expect(await claimSingleInstance(folder, running)).toBeNull()
  await eventually(() => expect(JSON.parse(read('computer.json')).id).not.toBe('other'))
  expect(holder()).toBe('studio')
})

test('who slept meanwhile stores nothing in a folder that was taken over, and leaves it as it is', async () => {
  const hold = holdFolder(folder)
  await eventually(() => expect(holder()).toBe('studio'))
  const file = new SafeFile(join(folder, 'records'))
  file.write('mine')
  secondsSinceBoot += 600
  file.write('still mine')

  runElsewhere('laptop')
  secondsSinceBoot += 600
  const refusal = 'Orvane runs on laptop now, with the same home folder.'
  expect(() => file.write('lost')).toThrow(refusal)
  await expect(file.writeAside('lost')).rejects.toThrow(refusal)
  expect(read('records')).toBe('still mine')
  expect(hold.release()).toBe(false)
  expect(holder()).toBe('laptop')
})

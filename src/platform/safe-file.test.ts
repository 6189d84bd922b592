/*
 * Runs `SafeFile` on real files in a fresh temporary folder and looks at which names lie there and
 * what they hold. `a.json` has the newest text, `a.json.flushed` an earlier one until a flush
 * removes it. Flushes end in the background, so the tests wait for them with `eventually`.
 */
import { execFileSync } from 'node:child_process'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { eventually } from '../../test/eventually'
import { SafeFile } from './safe-file'

let folder: string
let path: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'safe-file-'))
  path = join(folder, 'a.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

const names = () => readdirSync(folder).sort()

test('what the disk had before stays until it has what came after', async () => {
  const file = new SafeFile(path)
  file.write('1')
  await eventually(() => expect(names()).toEqual(['a.json']))
  file.write('2')
  file.write('3')
  // Nothing is awaited since '2' was written, so no flush can have removed the second name.
  // Writing '3' finds it taken and leaves '1' there.
  expect(names()).toEqual(['a.json', 'a.json.flushed'])
  expect([file.read(), readFileSync(`${path}.flushed`, 'utf8')]).toEqual(['3', '1'])
  await eventually(() => expect(names()).toEqual(['a.json']))
})

test('also what is written aside leaves the state that the disk had before', async () => {
  const file = new SafeFile(path)
  for (const text of ['1', '2', '3']) await file.writeAside(text)
  expect([file.read(), readFileSync(`${path}.flushed`, 'utf8')]).toEqual(['3', '1'])
  rmSync(folder, { recursive: true })
  await expect(file.writeAside('4')).rejects.toThrow()
  // `afterEach` removes the folder without `force`, which would throw if it were missing.
  mkdirSync(folder)
})

test.each([
  ['a named pipe', () => execFileSync('mkfifo', [path])],
  ['a link to a device', () => symlinkSync('/dev/zero', path)],
])('%s in its place is no file, and gives way to one', async (_, make) => {
  make()
  const file = new SafeFile(path)
  // Opening either one to read would hang or never end, so the kind is looked at first.
  expect(file.read()).toBeNull()
  file.write('1')
  expect(file.read()).toBe('1')
  await eventually(() => expect(names()).toEqual(['a.json']))
})

test('after a power failure the file is what the disk last had', () => {
  writeFileSync(path, '')
  writeFileSync(`${path}.flushed`, '1')
  const file = new SafeFile(path)
  const aside = file.moveAside()
  expect([file.read(), readFileSync(aside, 'utf8')]).toEqual(['1', ''])
  // This time no flushed file is left to take the place.
  file.moveAside()
  expect(file.read()).toBeNull()
})

test('the halves that killed processes left are removed, and nothing else', () => {
  // In sorted order, as `names` returns them. `a.json.tmp` stays because it has no process number.
  const others = ['a.json.damaged-1', 'a.json.tmp', 'b.json.1.tmp']
  for (const name of ['a.json.1.tmp', 'a.json.22.tmp', ...others]) writeFileSync(join(folder, name), '')
  new SafeFile(path)
  expect(names()).toEqual(others)
})

import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { askFolders, existsSync, readdirSync, statSync, watchFolders } from './answering'
import { readRecordFile } from './regular-file'
import { foldersWithFiles } from './walk'

vi.mock('node:fs/promises', async original => {
  const real = await original<typeof import('node:fs/promises')>()
  return { ...real, statfs: vi.fn(real.statfs) }
})

test('nothing is looked at in a folder that is silent, until it answers again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const folders = ['.claude', '.codex'].map(name => join(home, name))
  for (const folder of [...folders, join(home, '.codex-old')]) {
    mkdirSync(folder)
    writeFileSync(join(folder, 'a.json'), '{"a":1}')
  }
  const told = vi.fn()
  watchFolders(() => folders, told)
  await askFolders()

  let answer = () => {}
  vi.mocked(statfs).mockImplementation(async path => {
    if (path === folders[1]) await new Promise<void>(resolve => (answer = resolve))
    return {} as never
  })
  const asked = askFolders()
  await vi.advanceTimersByTimeAsync(3000)
  await asked
  await askFolders()
  expect(told.mock.calls).toEqual([[folders[1]]])
  const file = join(folders[1]!, 'a.json')
  expect([existsSync(file), statSync(file, { throwIfNoEntry: false }), readRecordFile(file, 100)]).toEqual([
    false,
    undefined,
    null,
  ])
  expect(() => readdirSync(folders[1]!)).toThrow('does not answer')
  // What can't be read may still be there.
  expect([...foldersWithFiles(folders[1]!, 1)]).toMatchObject([{ names: [], complete: false }])
  expect([folders[0]!, join(home, '.codex-old')].map(folder => existsSync(join(folder, 'a.json')))).toEqual([
    true,
    true,
  ])

  answer()
  await vi.advanceTimersByTimeAsync(0)
  vi.mocked(statfs).mockResolvedValue({} as never)
  await askFolders()
  expect(readRecordFile(file, 100)).toEqual({ a: 1 })
  vi.useRealTimers()
})

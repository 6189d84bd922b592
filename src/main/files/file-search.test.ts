import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { searchFiles } from './file-search'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'search-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

function write(...paths: string[]) {
  for (const path of paths) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), '')
  }
}

const find = async (words: string) =>
  (await searchFiles(folder, words)).map(({ relativePath }) => relativePath).sort()

test('finds files by name and by path, also behind links, but none that programs made or that are hidden', async () => {
  write('src/Refund.ts', 'src/refunds/mail.ts', '.refund-notes', 'other.ts')
  write(
    'node_modules/refund/index.js',
    '.git/refund',
    'src/.cache/refund',
    'src/.own/refund',
    'dist/refund.js',
  )
  write('elsewhere/deep/one.txt')
  symlinkSync(join(folder, 'elsewhere'), join(folder, 'src/refund-link'))
  symlinkSync(folder, join(folder, 'elsewhere/deep/again'))
  symlinkSync(join(folder, 'gone'), join(folder, 'refund-gone'))
  expect(await find('REFUND')).toEqual([
    '.refund-notes',
    'src/Refund.ts',
    'src/refund-link/deep/one.txt',
    'src/refunds/mail.ts',
  ])
  expect(await find('refunds/m')).toEqual(['src/refunds/mail.ts'])
  expect(await find('')).toEqual([])
})

test('an accent is one however the file system writes it', async () => {
  write('résumé.md'.normalize('NFD'))
  expect(await find('RÉSUMÉ'.normalize('NFC'))).toHaveLength(1)
})

test('stops at the hundredth', async () => {
  write(...Array.from({ length: 120 }, (_, index) => `many/${index}.txt`))
  expect(await find('txt')).toHaveLength(100)
})

test.runIf(process.getuid?.() !== 0)('passes over what cannot be read', async () => {
  write('locked/a.txt', 'open/a.txt')
  chmodSync(join(folder, 'locked'), 0)
  expect(await find('a.txt')).toEqual(['open/a.txt'])
  chmodSync(join(folder, 'locked'), 0o700)
})

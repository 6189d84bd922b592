/*
 * Runs the real file search on a temporary folder and compares the paths it gives. The tests cover
 * which files count as found, how links are followed without going round in circles, accents, the
 * limit, and folders that can't be read.
 */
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
  (await searchFiles(folder, words)).files.map(({ relativePath }) => relativePath).sort()

// Hidden folders are passed over, but a hidden file such as .refund-notes is found.
test('finds files by name and by path, but none that programs made or that are hidden', async () => {
  write('src/Refund.ts', 'src/refunds/mail.ts', '.refund-notes', 'other.ts')
  write(
    'node_modules/refund/index.js',
    '.git/refund',
    'src/.cache/refund',
    'src/.own/refund',
    'dist/refund.js',
  )
  // Its name fits, but it leads nowhere, so it must not be listed.
  symlinkSync(join(folder, 'gone'), join(folder, 'refund-gone'))
  expect(await find('REFUND')).toEqual(['.refund-notes', 'src/Refund.ts', 'src/refunds/mail.ts'])
  // Only a whole path can hold a slash, so this one can't be found by name.
  expect(await find('refunds/m')).toEqual(['src/refunds/mail.ts'])
  expect(await find('')).toEqual([])
})

test('behind links, each real folder is searched once, and only if it was not searched yet', async () => {
  const link = (from: string, to: string) => symlinkSync(join(folder, to), join(folder, from))
  for (const name of ['a', 'b', 'c', 'd', 'e', 'f', 'g']) write(`project/${name}/one.txt`)
  // 49 links, each folder to all seven and itself. Followed blindly, they would never end.
  for (const from of 'abcdefg') for (const to of 'abcdefg') link(`project/${from}/to-${to}`, `project/${to}`)
  // The brackets would mean a set of characters in a glob, so the folder's path has to be escaped
  // where it is left out of a search.
  write('project/node_modules/kit/one.txt', 'outside[1]/one.txt', 'outside[1]/deep/one.txt', 'alone/one.txt')
  // The real folder lies within the project, but under node_modules, which the search of the
  // project skips. The link is thus the only way to it.
  link('project/kit', 'project/node_modules/kit')
  link('project/out', 'outside[1]/deep')
  // Holds the folder that "out" leads to. That one is searched by itself, so outer/deep/one.txt
  // must not turn up as well.
  link('project/outer', 'outside[1]')
  link('outside[1]/back', 'project')
  // A link named like a left-out folder is not followed. The file in "alone" is found only through
  // the link to the file itself, to-one.txt.
  link('project/dist', 'alone')
  link('project/to-one.txt', 'alone/one.txt')
  // Leads to the folder around the project, which would bring in everything beside it.
  link('project/up', '')
  const found = await searchFiles(join(folder, 'project'), 'one.txt')
  const names = found.files.map(({ relativePath }) => relativePath)
  const own = [...'abcdefg'].map(name => `${name}/one.txt`)
  expect(names.filter(name => own.includes(name))).toEqual(own)
  expect(names.filter(name => !own.includes(name)).sort()).toEqual([
    'kit/one.txt',
    'out/one.txt',
    'outer/one.txt',
    'to-one.txt',
  ])
  expect(found.isCutShort).toBe(false)
})

test('an accent is one however the file system writes it', async () => {
  // Here each "é" is an "e" with a separate accent, while the query has it as one character.
  write('résumé.md'.normalize('NFD'))
  expect(await find('RÉSUMÉ'.normalize('NFC'))).toHaveLength(1)
})

test('stops at the hundredth', async () => {
  // All 120 fit equally well, by their ending alone, so only the limit decides how many are kept.
  write(...Array.from({ length: 120 }, (_, index) => `many/${index}.txt`))
  expect(await find('txt')).toHaveLength(100)
})

test.runIf(process.getuid?.() !== 0)('passes over what cannot be read', async () => {
  write('locked/a.txt', 'open/a.txt')
  chmodSync(join(folder, 'locked'), 0)
  expect(await find('a.txt')).toEqual(['open/a.txt'])
  // Lets afterEach delete the folder.
  chmodSync(join(folder, 'locked'), 0o700)
})

/*
 * Runs `PageFiles` on real files in a temporary folder, made afresh for each test, following one
 * script from packed copy to disk.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Packed, PageFiles } from './page-files'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-pages-'))
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'index.html'), '<script src="/assets/a.js"></script>')
  writeFileSync(join(folder, 'assets/a.js'), 'first')
})
afterEach(() => rmSync(folder, { recursive: true }))

test('what a page loads first is packed before it asks, and read again when it is built anew', async () => {
  const pages = new PageFiles(folder)
  const ask = (path: string) => pages.serve({ method: 'GET', address: `https://app${path}`, headers: {} })
  await pages.readAhead('/index.html')
  const { body, headers } = await ask('/assets/a.js')
  expect(body).toEqual(new Packed('first'))
  expect(headers['content-type']).toBe('text/javascript; charset=utf-8')
  // The first answer took the packed copy out of memory, so this one has to come from disk, as
  // plain bytes that `String` can read.
  writeFileSync(join(folder, 'assets/a.js'), 'second')
  expect(String((await ask('/assets/a.js')).body)).toBe('second')
  expect((await ask('/assets/gone.css')).status).toBe(404)
  // `URL` leaves `%2f` alone; decoded, "/../secret" normalises to "/secret", which is sought
  // inside the folder and missing there.
  expect((await ask('/..%2fsecret')).status).toBe(404)
})

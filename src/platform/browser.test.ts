import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Browser } from './browser'

/** Answers everything, and stays until it is ended. */
const PLAYED = `#!${process.execPath}
const { createReadStream, writeSync } = require('node:fs')
createReadStream('', { fd: 3 }).on('data', said => {
  for (const text of said.toString().split('\\0').filter(Boolean)) {
    const { id, method } = JSON.parse(text)
    writeSync(4, JSON.stringify({ id, result: {} }) + '\\0')
    if (method === 'Browser.close') process.exit()
  }
})`

test.each([
  ['in the system’s temporary folder', true],
  ['in one of its own, where nothing can be seen', false],
])('a browser that hears of new windows %s', async (_, isSeen) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = join(folder, 'browser')
  writeFileSync(program, PLAYED, { mode: 0o755 })
  const place = join(folder, 'place')
  if (isSeen) mkdirSync(place)
  for (const name of isSeen ? ['SingletonSocket', 'SingletonCookie'] : [])
    writeFileSync(join(place, name), '')
  symlinkSync(join(place, 'SingletonSocket'), join(folder, 'SingletonSocket'))

  const browser = await Browser.start({ program, profileFolder: folder, headless: false })
  expect(browser.canBeAsked).toBe(true)
  rmSync(place, { recursive: true, force: true })
  expect(browser.canBeAsked).toBe(!isSeen)
  await browser.stop()
})

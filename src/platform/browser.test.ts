/*
 * Drives `Browser` through real starts and stops, with a small Node script in the browser's place.
 * The script reads requests from descriptor 3, answers each with an empty result on 4, and exits
 * on `Browser.close`, which is what `stop` waits for. It leaves the profile alone, so what the
 * tests read there afterwards comes from `Browser` itself.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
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

function playedBrowser(): { program: string; profileFolder: string } {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = join(folder, 'browser')
  writeFileSync(program, PLAYED, { mode: 0o755 })
  return { program, profileFolder: folder }
}

test.each([
  ['in the system’s temporary folder', true],
  ['in one of its own, where nothing can be seen', false],
])('a browser that hears of new windows %s', async (_, isSeen) => {
  const { program, profileFolder: folder } = playedBrowser()
  const place = join(folder, 'place')
  if (isSeen) mkdirSync(place)
  for (const name of isSeen ? ['SingletonSocket', 'SingletonCookie'] : [])
    writeFileSync(join(place, name), '')
  // A link may point to nothing, which is how the place of a snap's browser looks from outside.
  symlinkSync(join(place, 'SingletonSocket'), join(folder, 'SingletonSocket'))

  // With `headless: true`, `canBeAsked` would be true without looking at any file.
  const browser = await Browser.start({ program, profileFolder: folder, headless: false })
  expect(browser.canBeAsked).toBe(true)
  rmSync(place, { recursive: true, force: true })
  // The start remembers only paths that exist at that moment. What was not visible then can't be
  // missed later, so the answer stays true in the second case.
  expect(browser.canBeAsked).toBe(!isSeen)
  await browser.stop()
})

test.runIf(process.platform === 'linux')(
  'a profile is told to fetch no dictionary, also one from before, and to forget the browser’s zoom, and keeps what is there',
  async () => {
    const options = { ...playedBrowser(), headless: true }
    const file = join(options.profileFolder, 'Default/Preferences')
    const settingsAfterStart = async () => {
      // Preferences are written before the program is spawned, so one start and stop is enough to
      // see them.
      await (await Browser.start(options)).stop()
      return JSON.parse(readFileSync(file, 'utf8'))
    }
    const offline = {
      net: { network_prediction_options: 2 },
      spellcheck: { dictionaries: [], dictionary: '' },
    }
    expect(await settingsAfterStart()).toEqual(offline)

    const before = { net: offline.net, spellcheck: { dictionaries: ['en-US'] }, partition: { kept: 1 } }
    const zoomed = { ...before, partition: { kept: 1, per_host_zoom_levels: { x: {} } } }
    writeFileSync(file, JSON.stringify(zoomed))
    // `en-US` is emptied because no dictionary file is there yet; the zoom levels go, and `kept`
    // stays.
    expect(await settingsAfterStart()).toEqual({ ...before, ...offline })

    mkdirSync(join(options.profileFolder, 'Dictionaries'))
    writeFileSync(join(options.profileFolder, 'Dictionaries/en-US-10-1.bdic'), '')
    writeFileSync(file, JSON.stringify(before))
    // One `.bdic` file is enough to leave the spelling settings as they are. Nothing else differs
    // either, so the file isn't rewritten.
    expect(await settingsAfterStart()).toEqual(before)
  },
)

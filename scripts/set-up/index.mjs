import { ensureBrowser } from './browser.mjs'
import { ensureBuild } from './build.mjs'
import { oneAtATime } from './one-at-a-time.mjs'
import { ensurePackages } from './packages.mjs'

/** Makes a fresh or changed working tree ready to run; does nothing when it is. */
export function setUp({ withBrowser = true } = {}) {
  return oneAtATime(async () => {
    if (withBrowser) await ensureBrowser()
    await ensurePackages()
    await ensureBuild()
  })
}

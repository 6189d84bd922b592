import { ensureBrowser } from './browser.mjs'
import { ensureBuild } from './build.mjs'
import { oneAtATime } from './one-at-a-time.mjs'
import { ensurePackages } from './packages.mjs'

/** Makes a fresh or changed working tree ready to run; does nothing when it is. `onInstall` hears when that takes a minute. */
export function setUp({ withBrowser = true, onInstall = () => {} } = {}) {
  return oneAtATime(async () => {
    if (withBrowser) await ensureBrowser()
    await ensurePackages(onInstall)
    await ensureBuild()
  })
}

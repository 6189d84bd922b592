import { ensureBrowser } from './browser.mjs'
import { ensureBuild } from './build.mjs'
import { ensurePackages } from './packages.mjs'

/** Makes a fresh or changed working tree ready to run; does nothing when it is. */
export async function setUp() {
  await ensurePackages()
  await ensureBuild()
  await ensureBrowser()
}

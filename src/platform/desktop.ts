import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Application } from './application'
import { Browser } from './browser'
import { findBrowser, missingBrowserMessage } from './browser-location'
import type { TakenKey } from './keys'
import { servePageFiles } from './page-files'
import { WindowLayer } from './windows'

export interface DesktopOptions {
  takenKeys: readonly TakenKey[]
  facts: Record<string, unknown>
}

/** A reason not to start that the person can do something about; its message is all they need. */
export class CannotStart extends Error {}

/** Starts the browser behind the windows and the layer over it. */
export async function startDesktop(
  app: Application,
  options: DesktopOptions,
): Promise<{ browser: Browser; windows: WindowLayer }> {
  const program = findBrowser(process.env, app.system)
  if (!program) throw new CannotStart(missingBrowserMessage(process.env, app.system))
  const browser = await startBrowser(app, program)
  const script = (name: string) => readFileSync(join(app.paths.resources, 'platform', `${name}.js`), 'utf8')
  const windows = await WindowLayer.over(browser, {
    ...options,
    pages: servePageFiles(
      join(app.paths.resources, 'renderer'),
      app.identity.isPackaged ? undefined : process.env.ORVANE_DEV_SERVER,
    ),
    isMac: app.isMac,
    channelScript: script('channel'),
    frameGuardScript: script('frame-guard'),
  })
  return { browser, windows }
}

async function startBrowser(app: Application, program: string): Promise<Browser> {
  const options = {
    program,
    profileFolder: join(app.paths.userData, 'browser'),
    devtoolsPort: app.isTest ? Number(process.env.ORVANE_TEST_DEVTOOLS_PORT) || undefined : undefined,
  }
  if (app.showsNothing) return Browser.start({ ...options, headless: true })
  if (app.system === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    console.log('There is no display: Orvane runs without visible windows.')
    return Browser.start({ ...options, headless: true })
  }
  return Browser.start({ ...options, headless: false })
}

import { fileURLToPath } from 'node:url'
import { Application } from '../platform/application'
import { readBuildFacts } from '../platform/build-facts'
import { CannotStart, Desktop } from '../platform/desktop'
import { claimSingleInstance } from '../platform/single-instance'
import type { MainProcess } from './composition/compose'

const resourcesFolder = fileURLToPath(new URL('..', import.meta.url))
const { updateKey, ...build } = readBuildFacts(resourcesFolder)

if (process.argv.includes('--version')) {
  console.log(`${build.name} ${build.version}`)
  process.exit(0)
}

let main: MainProcess | undefined
const app = new Application(
  { ...build, id: 'com.orvane.app', resourcesFolder },
  process.platform,
  process.env,
  () => main?.end(),
)

const running = {
  isEnding: () => app.isEnding || main?.isQuitting() === true,
  comeForward: () => app.emit('activate'),
}
if (!(await claimSingleInstance(app.paths.userData, running))) {
  console.log('Orvane runs already; it comes forward.')
  process.exit(0)
}

keepRunning()
try {
  // The browser takes the longest; everything else is read meanwhile.
  const [desktop, { compose }] = await Promise.all([
    Desktop.start(app, {
      takenKeys: [
        { keys: ['=', '+', '-', '0'], primary: true },
        { keys: ['w', 'KeyW'], primary: true, withoutShift: true, inFrameOf: 'orvane-plugin' },
        // In a development build, the browser's developer tools open with it.
        ...(build.isPackaged ? [{ keys: ['f12'] }] : []),
      ],
      facts: { termDebugEnabled: process.env.ORVANE_TERM_DEBUG === '1' },
    }),
    import('./composition/compose'),
  ])
  main = compose(app, desktop, updateKey)
  app.quitOnSignals()
  await main.start()
} catch (error) {
  // Quitting while the first window opens takes the browser away from it.
  if (!app.isEnding) {
    console.error(error instanceof CannotStart ? error.message : error)
    process.exit(1)
  }
}

/** One failed step must not take every running terminal with it. */
function keepRunning(): void {
  const log = (error: unknown) => console.error('[application] Unexpected error:', error)
  process.on('uncaughtException', log)
  process.on('unhandledRejection', log)
  // Whoever read the log may have gone.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Application } from '../platform/application'
import { type BuildFacts, readBuildFacts } from '../platform/build-facts'
import { CannotStart, NoBrowser } from '../platform/cannot-start'
import { Desktop } from '../platform/desktop'
import { logToFile } from '../platform/log-file'
import { claimSingleInstance } from '../platform/single-instance'
import { tellByNotification, tellInWindow } from '../platform/tell-in-window'
import type { MainProcess } from './composition/compose'
import { inTime } from './disk/in-time'
import { feedbackFacts } from './feedback/facts'
import { startProgramsAside } from './programs/start-program'

/** For the person who started Orvane. The console itself turns into a log. */
const terminal = console

const resourcesFolder = fileURLToPath(new URL('..', import.meta.url))
const { updateKey, feedback, ...build } = readBuildFacts(resourcesFolder, process.env)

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

keepRunning()
try {
  app.prepareUserData()
  const running = await claimSingleInstance(app.paths.userData, {
    version: build.version,
    builtFrom: build.builtFrom,
    isEnding: () => app.isEnding || main?.isQuitting() === true,
    comeForward: screen => app.emit('activate', screen),
  })
  if (running) await leaveItTo(running)
  else await start()
} catch (error) {
  // Quitting while the first window opens takes the browser away from it.
  if (!app.isEnding) await giveUp(error)
}

async function start(): Promise<void> {
  logToFile(app.paths.userData)
  if (app.isUnattended) terminal.log('There is no display: Orvane runs without visible windows.')
  const desktop = new Desktop(app, {
    folder: app.paths.userData,
    takenKeys: [
      { keys: ['=', '+', '-', '0'], primary: true },
      { keys: ['w', 'KeyW'], primary: true, withoutShift: true, inFrameOf: 'orvane-plugin' },
      // In a development build, the browser's developer tools open with it.
      ...(build.isPackaged ? [{ keys: ['f12'] }] : []),
    ],
    facts: {
      termDebugEnabled: process.env.ORVANE_TERM_DEBUG === '1',
      feedback: feedbackFacts(feedback, build.isPackaged),
    },
    inTime,
  })
  // The browser takes the longest; everything else is read and built meanwhile. Once the window opens, any process that is
  // started would hold up its page.
  const [, built] = await Promise.all([
    desktop.start(),
    import('./composition/compose').then(({ compose }) => {
      void startProgramsAside(join(resourcesFolder, 'main/starter.js'))
      desktop.pages.readAhead('/index.html').catch(error => {
        console.error('[window] The page could not be read ahead:', error)
      })
      return compose(app, desktop, { updateKey, feedback })
    }),
  ])
  main = built
  app.quitOnSignals()
  await main.start()
}

/** A second start: the running application has come forward. */
async function leaveItTo({ version, builtFrom }: Pick<BuildFacts, 'version' | 'builtFrom'>): Promise<never> {
  if (version === build.version && builtFrom === build.builtFrom) {
    terminal.log("Orvane runs already. If you don't see it, look for its window.")
  } else {
    const message =
      version === build.version
        ? 'An earlier build of Orvane runs. Quit it to start this one.'
        : `Orvane ${version} runs already. Quit it to start version ${build.version}.`
    terminal.log(message)
    await tellInWindow(app, { type: 'info', message })
  }
  process.exit(0)
}

async function giveUp(error: unknown): Promise<never> {
  if (error instanceof CannotStart) {
    terminal.error(error.message)
    if (console !== terminal) console.error('[application] Orvane could not start:', error.message)
    const message = { type: 'error', message: 'Orvane could not start', detail: error.message } as const
    await (error instanceof NoBrowser ? tellByNotification : tellInWindow)(app, message)
  } else {
    terminal.error(error)
    if (console !== terminal) console.error(error)
  }
  process.exit(1)
}

/** One failed step must not take every running terminal with it. */
function keepRunning(): void {
  const log = (error: unknown) => console.error('[application] Unexpected error:', error)
  process.on('uncaughtException', log)
  process.on('unhandledRejection', log)
  // The terminal may have gone.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

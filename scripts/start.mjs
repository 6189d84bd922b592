import { spawn } from 'node:child_process'
import { constants } from 'node:os'
import { join } from 'node:path'
import { withoutNpm } from './own-environment.mjs'
import { main, notify, PROJECT } from './project.mjs'
import { setUp } from './set-up/index.mjs'

/** What the terminal and npm each pass on for one Ctrl+C arrives within this time. */
const SAME_SIGNAL_MS = 500

await main(async () => {
  const onInstall = () => notify('Orvane is installing packages', 'Its window opens when that is done.')
  await setUp({ onInstall }).catch(error => {
    notify('Orvane could not start', error.message, 'critical')
    throw error
  })
  // A process group of its own: one Ctrl+C asks the application to quit once, not once for every process above it.
  const app = spawn(process.execPath, [join(PROJECT, 'dist/main/index.js'), ...process.argv.slice(2)], {
    stdio: 'inherit',
    detached: true,
    env: withoutNpm(process.env),
  })

  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    let lastPassedOn = 0
    process.on(signal, () => {
      if (Date.now() - lastPassedOn < SAME_SIGNAL_MS) return
      lastPassedOn = Date.now()
      app.kill(signal)
    })
  }

  return new Promise((resolve, reject) => {
    app.once('error', reject)
    app.once('exit', (code, signal) => resolve(signal ? 128 + constants.signals[signal] : code))
  })
})

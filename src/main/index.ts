import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Application } from '../platform/application'
import { CannotStart, Desktop } from '../platform/desktop'
import { claimSingleInstance } from '../platform/single-instance'
import { compose } from './composition/compose'

const projectFolder = fileURLToPath(new URL('../..', import.meta.url))
const { productName, version, packaged } = JSON.parse(
  readFileSync(join(projectFolder, 'package.json'), 'utf8'),
)

if (process.argv.includes('--version')) {
  console.log(`${productName} ${version}`)
  process.exit(0)
}

let desktop: Desktop | undefined
const app = new Application(
  {
    name: productName,
    id: 'com.orvane.app',
    version,
    isPackaged: packaged === true,
    resourcesFolder: join(projectFolder, 'dist'),
  },
  process.platform,
  process.env,
  () => desktop?.end(),
)

if (!(await claimSingleInstance(app.paths.userData, () => app.emit('activate')))) {
  console.log('Orvane runs already; it comes forward.')
  process.exit(0)
}

const start = compose(app)
try {
  desktop = await Desktop.start(app, {
    takenKeys: [
      { keys: ['=', '+', '-', '0'], primary: true },
      { keys: ['w', 'KeyW'], primary: true, withoutShift: true, inFrameOf: 'orvane-plugin' },
      { keys: ['f12'] },
    ],
    facts: { termDebugEnabled: process.env.ORVANE_TERM_DEBUG === '1' },
  })
} catch (error) {
  console.error(error instanceof CannotStart ? error.message : error)
  process.exit(1)
}
app.quitOnSignals()
await start(desktop)

import { main, Refusal, run } from './project.mjs'
import { installDebianPackages } from './set-up/debian.mjs'
import { setUp } from './set-up/index.mjs'

/** By package. */
const PROGRAMS = { 'webkit2gtk-driver': 'WebKitWebDriver', xvfb: 'xvfb-run' }

// Tries the phone's page in the engine that every iPhone's browser has: npm run webkit
await main(async () => {
  await setUp()
  const missing = []
  for (const [name, program] of Object.entries(PROGRAMS)) {
    const status = await run('sh', ['-c', `command -v ${program}`], { stdio: 'ignore' })
    if (status !== 0) missing.push(name)
  }
  if (missing.length > 0 && !(await installDebianPackages(...missing))) {
    throw new Refusal(`This needs ${missing.join(' and ')}, which Debian and its relatives have.`)
  }
  const tests = [process.execPath, 'node_modules/vitest/vitest.mjs', 'run', '--project', 'webkit']
  // The desktop's services would start for these tests, and mount something in their home folder that outlives them.
  const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: 'disabled:' }
  return run('xvfb-run', ['--auto-servernum', ...tests, ...process.argv.slice(2)], { env })
})

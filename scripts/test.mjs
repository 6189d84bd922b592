/*
 * Sets up the working tree and the SSH host, then runs the checks and both test projects, and sums
 * up their results. A failed step is noted and the next still runs, so one call shows all
 * failures; the exit code is 1 if there was any.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { main, run, runTool } from './project.mjs'
import { setUp } from './set-up/index.mjs'
import { ensureSshHost } from './set-up/ssh-host.mjs'

/** Of tests: `npm test -- e2e/chat` runs only files whose path has these words. */
const names = process.argv.slice(2)

await main(async () => {
  await setUp()
  await ensureSshHost()
  const failed = []
  if ((await run('npm', ['run', '--silent', 'check'])) !== 0) failed.push('checks')

  const reports = mkdtempSync(join(tmpdir(), 'orvane-test-'))
  const total = { passed: 0, failed: 0, skipped: 0 }
  try {
    for (const project of ['unit', 'e2e']) {
      const report = join(reports, `${project}.json`)
      const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
      // A name may match files in only one of the two projects, so a project without a match
      // passes. Only when both together count no test does the check after the loop report it.
      const chosen = names.length > 0 ? [...names, '--passWithNoTests'] : []
      const status = await runTool('vitest/vitest.mjs', [
        'run',
        '--project',
        project,
        ...reporters,
        ...chosen,
      ])
      if (status !== 0) failed.push(`${project} tests`)
      const counts = JSON.parse(readFileSync(report, 'utf8'))
      total.passed += counts.numPassedTests
      total.failed += counts.numFailedTests
      total.skipped += counts.numPendingTests + counts.numTodoTests
    }
  } finally {
    rmSync(reports, { recursive: true })
  }

  if (total.passed + total.failed + total.skipped === 0) failed.push('no test is called so')
  if (failed.length > 0) console.log(`\nFailed: ${failed.join(', ')}`)
  console.log(`\n${total.passed} passed, ${total.failed} failed, ${total.skipped} skipped`)
  return failed.length > 0 ? 1 : 0
})

/*
 * Starts a copy of the launcher in a temporary folder, where a small shell script takes the place
 * of the bundled Node.js and prints the folder and the browser path that reach it.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PROJECT } from './project.mjs'

test('the installed application stands in the home folder, wherever it was started', () => {
  // The system's temporary folder may be a symbolic link; resolved, its path can be compared as
  // text.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'launcher-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const name of ['home', 'runtime']) mkdirSync(join(folder, name))
  cpSync(join(PROJECT, 'scripts/launcher.sh'), join(folder, 'orvane'))
  writeFileSync(join(folder, 'runtime/node'), '#!/bin/sh\necho "$PWD $ORVANE_BROWSER"', { mode: 0o755 })
  const env = { ...process.env, HOME: join(folder, 'home'), ORVANE_BROWSER: 'browsers/chrome' }
  const said = execFileSync('./orvane', { cwd: folder, env, encoding: 'utf8' })
  // The relative browser path must arrive as an absolute one, based on the folder of the start,
  // since from the home folder it would point elsewhere.
  expect(said).toBe(`${folder}/home ${folder}/browsers/chrome\n`)
})

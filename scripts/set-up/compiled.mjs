/*
 * Knows which file each native package needs, looks for it on disk, and has npm rebuild a package
 * on request.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT, Refusal, runNpm, withOwnNpm } from '../project.mjs'

/** The packages that can't run without a file that is compiled for this system. */
export const COMPILED = { 'better-sqlite3': 'better_sqlite3.node', 'node-pty': 'pty.node' }

/** Some archives bring the file for some systems. */
export const isCompiled = name =>
  ['build/Release', `prebuilds/${process.platform}-${process.arch}`].some(folder =>
    existsSync(join(PROJECT, 'node_modules', name, folder, COMPILED[name])),
  )

export async function compile(name) {
  // The same npm must answer here that runNpm starts below, as another could have other settings.
  const options = { encoding: 'utf8', env: withOwnNpm(process.env) }
  // With this setting npm skips the install scripts without failing, so it is asked before the
  // rebuild.
  if (execFileSync('npm', ['config', 'get', 'ignore-scripts'], options).trim() === 'true') {
    throw new Refusal(
      `npm's setting ignore-scripts keeps packages from being compiled. Run this, then start again:
npm rebuild --ignore-scripts=false ${Object.keys(COMPILED).join(' ')}`,
    )
  }
  console.log(`Compiling ${name}…`)
  const failure = await runNpm('rebuild', name)
  // An empty answer means only that npm ended with status 0; the file itself proves that something
  // was compiled.
  if (!failure && isCompiled(name)) return
  throw new Refusal(`${name} could not be compiled: ${failure || 'npm left that out.'}`)
}

import { spawn } from 'node:child_process'
import { existsSync, readFileSync, realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const PROJECT = fileURLToPath(new URL('..', import.meta.url))

/** Ends a script with one sentence for the person instead of a stack trace. */
export class Refusal extends Error {}

/** Runs a program in the project folder on this terminal; answers its exit status. */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: PROJECT, stdio: 'inherit', ...options })
    child.once('error', reject)
    child.once('exit', (code, signal) => resolve(signal ? 1 : code))
  })
}

/** Runs a script of an installed package with this Node.js. */
export function runTool(script, args) {
  return run(process.execPath, [join('node_modules', script), ...args])
}

export function readJson(path) {
  return JSON.parse(readFileSync(join(PROJECT, path), 'utf8'))
}

/** The folders of the packages that the main process loads. */
export function runtimePackages() {
  const installed = readJson('package-lock.json').packages
  return Object.keys(installed).filter(
    path => path && !installed[path].dev && !installed[path].devOptional && existsSync(join(PROJECT, path)),
  )
}

/** Below the folder that Node.js was installed in: of its own archives, and of Linux systems. */
const PLACES_OF_LICENSE = [
  'LICENSE',
  'share/doc/nodejs/LICENSE',
  'share/doc/nodejs/copyright',
  'share/licenses/nodejs/LICENSE',
]

/** The file with the license of this Node.js, if it was installed with one. */
export function nodeLicense() {
  const folder = join(dirname(realpathSync(process.execPath)), '..')
  return PLACES_OF_LICENSE.map(place => join(folder, place)).find(place => existsSync(place))
}

/** Runs a script's work; a refusal or a failure ends the process with status 1. */
export async function main(work) {
  try {
    process.exitCode = await work()
  } catch (error) {
    console.error(error instanceof Refusal ? error.message : error)
    process.exitCode = 1
  }
}

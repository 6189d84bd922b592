import { spawn } from 'node:child_process'
import { existsSync, readFileSync, realpathSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const PROJECT = fileURLToPath(new URL('..', import.meta.url))

/** Ends a script with one sentence for the person instead of a stack trace. */
export class Refusal extends Error {}

/** Another Node.js's npm would install for that one, and a start by the icon may find none. */
export const withOwnNpm = env => ({
  ...env,
  PATH: [dirname(process.execPath), env.PATH].filter(Boolean).join(delimiter),
})

/** Runs a program in the project folder on this terminal; answers its exit status. `hear` gets its complaints, too. */
export function run(command, args, { hear, ...options } = {}) {
  const stdio = hear ? ['inherit', 'inherit', 'pipe'] : 'inherit'
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: PROJECT, stdio, env: withOwnNpm(process.env), ...options })
    if (hear) {
      child.stderr.pipe(process.stderr)
      child.stderr.on('data', hear)
    }
    child.once('error', reject)
    child.once('close', (code, signal) => resolve(signal ? 1 : code))
  })
}

/** Whoever started Orvane by its icon. */
const seesNoTerminal = () => !process.stderr.isTTY

/** Ahead of the line that says most. */
const CODES = 'code|syscall|errno|path|command failed'

/** Answers why npm failed, or nothing. */
export async function runNpm(...args) {
  let complaints = ''
  const hear = seesNoTerminal() && (chunk => (complaints += chunk))
  if ((await run('npm', args, { hear })) === 0) return ''
  return new RegExp(`(?<=^npm error )(?!${CODES}).+`, 'm').exec(complaints)?.[0] ?? 'npm says why above.'
}

/** Tells those on a Linux desktop who see no terminal. Elsewhere, there is no icon that runs these scripts. */
export function notify(title, text, urgency = 'normal') {
  if (!seesNoTerminal() || process.platform !== 'linux') return
  const markup = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  const words = ['--app-name', 'Orvane', '--urgency', urgency, '--', title, markup]
  const program = spawn('notify-send', words, { stdio: 'ignore' })
  program.once('error', error => console.error(`There is no notification of it: ${error.message}`))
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

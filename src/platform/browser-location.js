// Plain JavaScript, because the set-up scripts use it before anything is built.
import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, isAbsolute, join } from 'node:path'

/** The one that most people browse with comes last: the dock would show both with the same icon. */
const MAC_BROWSERS = [
  'Google Chrome for Testing',
  'Chromium',
  'Google Chrome Canary',
  'Microsoft Edge',
  'Brave Browser',
  'Google Chrome',
]
const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
]
const FOLDERS_OFTEN_MISSING_IN_PATH = ['/usr/bin', '/usr/local/bin', '/snap/bin', '/opt/homebrew/bin']
const LONGEST_SCRIPT = 100_000

export function findBrowser(env = process.env, platform = process.platform, usedBefore = undefined) {
  const folders = [...(env.PATH ?? '').split(delimiter).filter(isAbsolute), ...FOLDERS_OFTEN_MISSING_IN_PATH]
  const programs = command => folders.map(folder => join(folder, command)).filter(isProgram)

  const wanted = env.ORVANE_BROWSER
  if (wanted?.includes('/')) {
    // On macOS, people know the application and not the program in it.
    const inside = join(wanted, 'Contents', 'MacOS', basename(wanted, '.app'))
    return [wanted, inside].find(isProgram)
  }
  if (wanted) return programs(wanted)[0]

  if (platform === 'darwin') {
    if (usedBefore && isProgram(usedBefore)) return usedBefore
    const applications = [join(env.HOME ?? homedir(), 'Applications'), '/Applications']
    const places = MAC_BROWSERS.flatMap(name =>
      applications.map(folder => join(folder, `${name}.app`, 'Contents', 'MacOS', name)),
    )
    const found = places.find(isProgram)
    if (found) return found
  }
  const found = COMMANDS.flatMap(programs)
  return found.find(program => !snapOf(program)) ?? found[0]
}

/**
 * The snap that a program belongs to. It sees neither hidden folders nor the system's temporary one. Its command is a link to
 * "snap", so the path tells; Ubuntu also has a script that calls it.
 */
export function snapOf(program) {
  const isScript = () => statSync(program, { throwIfNoEntry: false })?.size < LONGEST_SCRIPT
  const text = program.startsWith('/snap/') ? program : isScript() ? readFileSync(program, 'latin1') : ''
  return /\/snap\/bin\/([\w-]+)/.exec(text)?.[1]
}

export function missingBrowserMessage(env = process.env, platform = process.platform) {
  if (env.ORVANE_BROWSER) return `ORVANE_BROWSER names no program: ${env.ORVANE_BROWSER}`
  const browser = platform === 'darwin' ? 'Google Chrome' : 'Chromium (package chromium)'
  return `Orvane draws its windows with a browser of the Chromium family: install ${browser}.`
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

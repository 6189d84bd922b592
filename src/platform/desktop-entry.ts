import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { WINDOW_NAME } from './addresses'
import type { Application, ApplicationIdentity } from './application'
import { findBrowser } from './browser-location'

/** By this name, notifications say whose they are. */
const DESKTOP_ENTRY = 'orvane'
const MARK = 'X-Orvane-Checksum'

/**
 * Has the desktop know Orvane: by its name and picture, in its search and its dock. Without this entry, it takes the windows for the
 * browser's.
 */
export function writeDesktopEntry(
  { identity, system, isTest, isUnattended }: Application,
  env = process.env,
): void {
  if (system !== 'linux' || isTest || env['ORVANE_TEST_HEADLESS'] || isUnattended) return
  // A trial has another home folder than its person.
  if (homedir() !== userInfo().homedir) return
  try {
    keepEntry(entryFile(env), desktopEntry(identity, findBrowser(env), env))
  } catch (error) {
    console.error('[desktop] The desktop was not told of Orvane:', error)
  }
}

/** GNOME brings a window forward itself, but no program that asks for it. */
export function entryOnGnome(env = process.env): string | null {
  const isGnome = /\bGNOME\b/i.test(env['XDG_CURRENT_DESKTOP'] ?? '')
  return isGnome && existsSync(entryFile(env)) ? DESKTOP_ENTRY : null
}

const entryFile = (env: NodeJS.ProcessEnv) =>
  join(env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'applications', `${DESKTOP_ENTRY}.desktop`)

/** One that the person has made, changed or hidden stays as it is. */
export function keepEntry(file: string, entry: string): void {
  const present = readEntry(file)
  if (present === entry || (present !== null && !isOurs(present))) return
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(`${file}.new`, entry)
  renameSync(`${file}.new`, file)
}

function readEntry(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

export function desktopEntry(
  { name, isPackaged, resourcesFolder }: Pick<ApplicationIdentity, 'name' | 'isPackaged' | 'resourcesFolder'>,
  browser: string | undefined,
  env: NodeJS.ProcessEnv,
): string {
  const own = join(resourcesFolder, '..')
  // Node.js stays when a checkout goes, so another file tells whether that is there.
  const program = join(own, isPackaged ? 'orvane' : 'scripts/launcher.sh')
  const command = isPackaged ? [program] : [process.execPath, join(own, 'scripts/start.mjs')]
  return withMark([
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    'Comment=Keep several coding agents at work',
    `Icon=${asValue(join(resourcesFolder, 'renderer/icon.svg'))}`,
    `Exec=${asValue(command.map(asArgument).join(' '))}`,
    `TryExec=${asValue(program)}`,
    'Terminal=false',
    'StartupNotify=false',
    `StartupWMClass=${windowClass(browser, env)}`,
    'Categories=Development;',
  ])
}

/** What the browser calls its windows. */
function windowClass(browser = '', env: NodeJS.ProcessEnv): string {
  const isWayland = env['WAYLAND_DISPLAY'] && (env['XDG_SESSION_TYPE'] === 'wayland' || !env['DISPLAY'])
  if (!isWayland) return WINDOW_NAME
  const family = browser.includes('edge') ? 'msedge' : browser.includes('brave') ? 'brave' : 'chrome'
  return `${family}-${WINDOW_NAME}__-Default`
}

const asValue = (text: string) => text.replaceAll('\\', '\\\\')
const asArgument = (word: string) => `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`

const checksum = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16)

function withMark(lines: string[]): string {
  const text = `${lines.join('\n')}\n`
  return `${text}${MARK}=${checksum(text)}\n`
}

function isOurs(entry: string): boolean {
  const [, text, mark] = new RegExp(`^([^]*\\n)${MARK}=(.+)\\n$`).exec(entry) ?? []
  return text !== undefined && checksum(text) === mark
}

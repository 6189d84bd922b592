/*
 * Turns the manifest in a plugin's folder into a checked PluginManifest, or into one sentence that
 * says why it can't be used. Text goes from a guarded file read through JSON.parse to
 * checkManifest, whose helpers each judge one field. They throw ManifestError, which
 * parsePluginManifest turns into an answer. A field left out becomes null, empty text or an empty
 * list, unless it is the id, name or version; a malformed server, panel or network refuses the
 * whole manifest.
 */
import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { privacyRefusal } from '../../platform/privacy-refusal'
import { PLUGIN_ID, type PluginManifest } from '../../shared/plugins/manifest'
import { cleanLine } from '../../shared/text/clean-line'
import { removeInvisible } from '../../shared/text/invisible'
import { inTime } from '../disk/in-time'
import { isRecord, type JsonRecord } from '../disk/json-record'
import { realPathInside } from '../disk/paths'
import { isVersionRange } from './version-range'

const MANIFEST_FILE = 'orvane-plugin.json'
const MAX_MANIFEST_BYTES = 1024 * 1024
const MAX_NAME = 60
const MAX_VERSION = 40
const MAX_DESCRIPTION = 300
const MAX_TITLE = 40
const MAX_NETWORK = 16
/**
 * index.mjs and index.ts pass; index.json, index.jsx and index.JS don't.
 */
const SERVER_FILE = /\.[mc]?[jt]s$/
const PANEL_FILE = /\.html?$/
const LOCAL_HOSTS = ['localhost', '127.0.0.1']

export type ManifestAnswer = { manifest: PluginManifest } | { error: string }

/** Why a manifest can't be used, in a sentence for the person. */
class ManifestError extends Error {}

/** Reads the manifest in a plugin's folder. */
export async function readManifestIn(folder: string): Promise<ManifestAnswer> {
  let text: string | null = null
  let refusal: string | undefined
  try {
    text = await inTime(folder, () => readManifestFile(folder))
  } catch (error) {
    // Stays undefined when the error is no matter of privacy; the answer is then the same as for a
    // missing file.
    refusal = privacyRefusal(error)
  }
  // An empty file gives '' and not null, so it goes on to the parser and is refused as invalid
  // JSON.
  return text === null
    ? { error: refusal ?? `No ${MANIFEST_FILE} in this folder` }
    : parsePluginManifest(text)
}

/** Only a file of the folder's own: its first words may stand in a refusal. A pipe or a device would never end. */
async function readManifestFile(folder: string): Promise<string | null> {
  const path = await realPathInside(folder, MANIFEST_FILE)
  if (!path) return null
  // O_NONBLOCK keeps the opening of a pipe from waiting for a writer. O_NOFOLLOW refuses a link
  // that took the file's place after its path was resolved.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOFOLLOW)
  try {
    // Asks the open handle and not the path, so what is checked is also what is read.
    const status = await file.stat()
    return status.isFile() && status.size <= MAX_MANIFEST_BYTES ? await file.readFile('utf8') : null
  } finally {
    await file.close()
  }
}

export function parsePluginManifest(text: string): ManifestAnswer {
  try {
    return { manifest: checkManifest(parseJson(text)) }
  } catch (error) {
    // Any other error is no verdict on the manifest and goes on to the caller.
    if (error instanceof ManifestError) return { error: error.message }
    throw error
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    // The parser's message can quote the file's text, so it is cut at 80 characters.
    throw new ManifestError(`${MANIFEST_FILE} is not valid JSON (${(error as Error).message.slice(0, 80)})`)
  }
}

/** The first thing that is wrong makes the whole of no use. */
function checkManifest(raw: unknown): PluginManifest {
  if (!isRecord(raw)) throw new ManifestError(`${MANIFEST_FILE} is not a JSON object`)
  const { id } = raw
  if (typeof id !== 'string' || !PLUGIN_ID.test(id))
    throw new ManifestError('"id" must be 2–40 lowercase letters, digits or dashes')
  const name = lineOf(raw['name'], MAX_NAME)
  if (!name) throw new ManifestError('"name" is missing')
  const version = lineOf(raw['version'], MAX_VERSION)
  if (!version) throw new ManifestError('"version" is missing')
  const requiresApp = requirementOf(raw)
  const server = serverOf(raw)
  const panel = panelOf(raw, name)
  const mentions = mentionsOf(raw, name)
  // Mentions are answered by the server's method mentions.search, so they can't stand alone.
  if (mentions && !server) throw new ManifestError('"mentions" needs a "server" to answer them')
  return {
    id,
    name,
    version,
    description: lineOf(raw['description'], MAX_DESCRIPTION) ?? '',
    requiresApp,
    server,
    panel,
    mentions,
    network: networkOf(raw),
  }
}

/** A text as one line, of which everything can be seen; null for an empty one, and for what is no text. */
export function lineOf(value: unknown, max: number): string | null {
  if (typeof value !== 'string') return null
  // Line breaks and tabs become spaces first, so that the words beside them stay apart:
  // "Deploy\n\tlogs" gives "Deploy logs".
  return cleanLine(removeInvisible(value.replace(/\s+/g, ' ')), max) || null
}

function requirementOf({ requires }: JsonRecord): string | null {
  // No demand is fine, but once "orvane" is there, even null has to be a valid range.
  if (!isRecord(requires) || !('orvane' in requires)) return null
  const range = requires['orvane']
  if (typeof range === 'string' && isVersionRange(range)) return range.trim()
  throw new ManifestError('"requires.orvane" must look like ">=1.40.0", "^1.40.0" or "1.40.0"')
}

function serverOf({ server }: JsonRecord): string | null {
  if (server === undefined || server === null) return null
  const path = pluginRelativePath(server)
  if (path && SERVER_FILE.test(path)) return path
  throw new ManifestError('"server" must be a .js, .mjs, .cjs or .ts file inside the plugin folder')
}

function panelOf({ panel }: JsonRecord, name: string): PluginManifest['panel'] {
  if (panel === undefined || panel === null) return null
  const entry = isRecord(panel) ? pluginRelativePath(panel['entry']) : null
  // The second isRecord narrows the type of panel, which a truthy entry alone doesn't do.
  if (isRecord(panel) && entry && PANEL_FILE.test(entry))
    return { title: lineOf(panel['title'], MAX_TITLE) ?? name, entry }
  throw new ManifestError('"panel.entry" must be an .html file inside the plugin folder')
}

function mentionsOf({ mentions }: JsonRecord, name: string): PluginManifest['mentions'] {
  if (mentions === undefined || mentions === null) return null
  // An empty object or true asks for mentions too, under the plugin's name.
  return { title: (isRecord(mentions) && lineOf(mentions['title'], MAX_TITLE)) || name }
}

function networkOf(raw: JsonRecord): string[] {
  // Unlike "server", a "network" of null is refused: the key alone demands a list.
  if (!('network' in raw)) return []
  const entries = raw['network']
  // Counted before duplicates are dropped, so 17 equal entries are too many.
  if (!Array.isArray(entries) || entries.length > MAX_NETWORK)
    throw new ManifestError(`"network" must be a list of at most ${MAX_NETWORK} origins`)
  const origins = entries.map(entry => {
    const origin = pluginNetworkOrigin(entry)
    if (origin) return origin
    const shown = JSON.stringify(entry).slice(0, 60)
    throw new ManifestError(`"network" entry ${shown} is not an https origin (or http on localhost)`)
  })
  return [...new Set(origins)]
}

/** A path to a file inside the plugin's folder, as the words say; null for any other. It isn't looked for on the disk. */
export function pluginRelativePath(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 300) return null
  const path = value.replace(/^\.\//, '')
  // An empty segment means a leading, doubled or trailing slash; a leading dot covers "..", "."
  // and hidden files. "./panel/a.html" has lost its "./" by now and passes.
  const isPlain = path.split('/').every(segment => segment !== '' && !segment.startsWith('.'))
  return isPlain && !/[\\\0]/.test(path) ? path : null
}

/** The origin that an entry of the list names; null for what is more or less than one, or not safe from listeners. */
export function pluginNetworkOrigin(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 200) return null
  const text = value.trim()
  const address = /^[a-z]+:\/\//i.test(text) ? text : `https://${text}`
  if (!URL.canParse(address)) return null
  const { protocol, hostname, origin, username, password, pathname, search, hash } = new URL(address)
  if (username || password || search || hash || pathname !== '/') return null
  // The URL parser would take "*.example.com". The origins also end up in a panel's content
  // security policy, where a character such as ";" would begin another directive.
  if (!/^[a-z\d-][a-z\d.-]*$/i.test(hostname)) return null
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOCAL_HOSTS.includes(hostname))
  return isSafe ? origin : null
}

/** Finds the file paths that people and agents write into running text and code. */

const NAME = '\\p{L}\\p{N}\\p{M}_'
const SEGMENT = `[${NAME}@.+-]`
const ROOT = '(?:~|\\.{1,2})?/'
const EXTENSION = '\\.[A-Za-z0-9]{1,8}'
const FILE_NAME = `[${NAME}@+-]${SEGMENT}*${EXTENSION}`
const LINE = ':\\d+(?::\\d+)?|#L\\d+(?:-L?\\d+)?'

/** A line or a few, at the end of a path: ":42", ":42:7", "#L10-L20". */
export const LINE_SUFFIX = new RegExp(`(?:${LINE})$`)

const BARE_PATH = new RegExp(
  `(?<![${NAME}/.@~-])(?:(?<!\\+)|(?=~))(?:${ROOT})?(?:${SEGMENT}+/)+${FILE_NAME}(?:${LINE})?(?![A-Za-z0-9_/])`,
  'gu',
)

const EAST_ASIAN = '[\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}\\p{sc=Hangul}]'
/** These scripts are written without a blank before or after a path. */
const SCRIPT_SEAM = new RegExp(`(?<=${EAST_ASIAN})(?=[A-Za-z])|(?<=[A-Za-z])(?=${EAST_ASIAN})`, 'u')

/** Takes the paths out of running text, in order, each with the line that it names. */
export function splitFilePaths(text: string): (string | { path: string })[] {
  if (text !== '' && !text.includes('/')) return [text]
  const pieces: (string | { path: string })[] = []
  let end = 0
  let runStart = 0
  for (const run of text.split(SCRIPT_SEAM)) {
    for (const { 0: path, index } of run.matchAll(BARE_PATH)) {
      if (!hasLetter(path)) continue
      const start = runStart + index
      if (start > end) pieces.push(text.slice(end, start))
      pieces.push({ path })
      end = start + path.length
    }
    runStart += run.length
  }
  if (end < text.length) pieces.push(text.slice(end))
  return pieces
}

/** Dates and versions look like paths otherwise. */
const hasLetter = (path: string) =>
  /\p{L}/u.test(path.replace(LINE_SUFFIX, '').replace(new RegExp(`${EXTENSION}$`), ''))

/** In code, names may hold single blanks once it is clear that a path began. */
const SPACED = `(?: ?${SEGMENT})*`
const CODE_PATH = new RegExp(
  `^(?:(?:${ROOT}|${SEGMENT}+/)(?:${SEGMENT}${SPACED}/)*[${NAME}@+-]${SPACED}${EXTENSION}|${FILE_NAME})(?:${LINE})?$`,
  'u',
)

/** What programs call things, not what they call files. */
const CODE_NAMES: Readonly<Record<string, string>> = {
  process: 'env argv cwd exit platform stdout stderr stdin',
  Math: 'random floor ceil round max min abs pow sqrt trunc sign',
  JSON: 'parse stringify',
  console: 'log error warn info debug',
  Object: 'keys values entries assign freeze',
  Array: 'from isArray',
  Promise: 'all race any allSettled resolve reject',
  Number: 'isFinite isInteger parseInt parseFloat',
  tool: 'monitor read bash grep write edit',
  os: 'path environ getcwd getenv',
  sys: 'argv path exit stdout stderr',
  window: 'location history open',
  document: 'body title cookie',
}

function isCodeName(code: string): boolean {
  const [owner = '', member = '', ...more] = code.split('.')
  const isKnown = Object.hasOwn(CODE_NAMES, owner) && CODE_NAMES[owner]!.split(' ').includes(member)
  return isKnown && (more.length === 0 || (owner === 'process' && more.every(name => /^\w+$/.test(name))))
}

/** Whether a piece of inline code is one file's path and nothing else. */
export function codeIsFilePath(code: string): boolean {
  return (
    CODE_PATH.test(code) &&
    hasLetter(code) &&
    (code.includes('/') || !isCodeName(code.replace(LINE_SUFFIX, ''))) &&
    code.split(' ').filter(word => CODE_PATH.test(word)).length < 2
  )
}

/** A longer text has no links to files. */
export const FILE_LINK_LIMIT = 256 * 1024
/** Nor does one that names more files. */
export const FILE_LINK_COUNT = 500

/** The path without the line that it names, and that line. */
export function fileLineTarget(target: string): { path: string; line?: number } {
  const suffix = LINE_SUFFIX.exec(target)
  if (!suffix) return { path: target }
  const path = target.slice(0, suffix.index)
  const line = Number(/\d+/.exec(suffix[0])![0])
  return Number.isSafeInteger(line) && line > 0 ? { path, line } : { path }
}

/** An @ before a path mentions the file, unless it begins the name of a folder that exists, such as `@types`. */
export function withoutMention(path: string, atFolders: readonly string[] = []): string {
  const isMention = path.startsWith('@') && !atFolders.includes(path.slice(0, path.indexOf('/')))
  return isMention ? path.slice(1) : path
}

/** The file that a path means in a conversation. Without a folder to start from, it stays as it is. */
export function resolveChatPath(path: string, cwd?: string, home?: string): string {
  if (path.startsWith('/')) return path
  if (path.startsWith('~/') && home !== undefined) return `${home.replace(/\/$/, '')}/${path.slice(2)}`
  if (cwd === undefined) return path
  const names: string[] = []
  for (const name of `${cwd.replace(/\/$/, '')}/${path}`.split('/')) {
    if (name === '..') names.pop()
    else if (name !== '' && name !== '.') names.push(name)
  }
  return `/${names.join('/')}`
}

/** In lower case, without the dot; empty when the name has none, or only one at its start. */
export function fileExtension(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

/** Only the system's own programs show these. */
export const SYSTEM_TYPES: ReadonlySet<string> = new Set(
  `pdf mp4 mov m4v webm avi mkv mp3 wav m4a aac flac ogg zip gz tgz dmg pkg docx doc xlsx xls pptx ppt key pages
  numbers hwp hwpx psd ai sketch fig`.split(/\s+/),
)
export const BROWSER_PAGE_EXTENSIONS: ReadonlySet<string> = new Set(['html', 'htm'])

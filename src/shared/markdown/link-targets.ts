import { LINE_SUFFIX } from '../text/file-paths'

/** The global of every side; the types of this folder know neither a browser nor Node.js. */
declare const URL: new (text: string) => { host: string; pathname: string; search: string; hash: string }

/** What the target of a link may be. Anything else, such as a script, never becomes a link. */

/** An address that a browser opens, as it stands. */
export function safeMarkdownHref(href: string): string | null {
  const target = href.trim()
  return /^(?:https?:\/\/|mailto:)/i.test(target) ? target : null
}

const LOCAL_SERVER = /^(?:localhost(?::\d+)?|\d{1,3}(?:\.\d{1,3}){3}(?::\d+|(?=\/)))(?:\/\S*)?$/i
const HOST = /^(?:[a-z\d-]+\.)+[a-z]{2,}(?::\d+)?(\/\S*)?$/i

/** The address that was meant where the scheme was left out. A host alone looks just like a file's name. */
export function webLikeHref(target: string): string | null {
  const address = target.trim()
  if (LOCAL_SERVER.test(address)) return `http://${address}`
  const host = HOST.exec(address)
  return host && (host[1] !== undefined || /^www\./i.test(address)) ? `https://${address}` : null
}

const SCHEME = /^[a-z][a-z\d+.-]*:/i
const CONTROL = /[\0-\x1f\x7f]/

/** The path of a local file, with the line that it may name. */
export function markdownFileTarget(href: string): string | null {
  const target = href.trim()
  if (/^file:\/\/\//i.test(target)) return fileUriPath(target)
  const hash = target.indexOf('#')
  const isLine = /^#L\d+(?:-L?\d+)?$/.test(target.slice(hash))
  const place = hash < 0 || isLine ? target : target.slice(0, hash)
  const path = place.replace(LINE_SUFFIX, '')
  const answer = decoded(place) ?? place
  if (path === '' || SCHEME.test(decoded(path) ?? path) || CONTROL.test(answer)) return null
  return path === place || /[./]/.test(path) ? answer : null
}

export function fileUriPath(uri: string): string | null {
  if (!/^file:\/\/\//i.test(uri) || CONTROL.test(uri)) return null
  let path: string | null
  try {
    const url = new URL(uri)
    path = url.host || url.search || url.hash ? null : decoded(url.pathname)
  } catch {
    return null
  }
  if (path === null || CONTROL.test(path) || NETWORK_PATH.test(path)) return null
  return /^\/[a-z]:[/\\]/i.test(path) ? path.slice(1) : path
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}

const NETWORK_PATH = /^[/\\]{2}/
const ABSOLUTE_PATH = /^(?:\/|[a-z]:[/\\])/i
const ATTRIBUTE = /\s*([a-z_]+)=("(?:[^"\\]|\\.)*")/y

/** The file that a citation of Codex names: :codex-file-citation{path="/a/b.csv" purpose="output"} */
export function codexFileCitation(token: string): { path: string; name: string } | null {
  const text = token.slice(token.indexOf('{') + 1, token.lastIndexOf('}')).trimEnd()
  const attributes = new Map<string, string>()
  for (let end = 0; end < text.length; end = ATTRIBUTE.lastIndex) {
    ATTRIBUTE.lastIndex = end
    const [, name, quoted] = ATTRIBUTE.exec(text) ?? []
    const value = quoted === undefined ? null : readString(quoted)
    if (value === null || attributes.has(name!)) return null
    attributes.set(name!, value)
  }
  const path = attributes.get('path') ?? ''
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
  const isFile = ABSOLUTE_PATH.test(path) && !NETWORK_PATH.test(path) && !CONTROL.test(path) && name !== ''
  const isShown = /^(?:source|output)$/.test(attributes.get('purpose') ?? '') && !attributes.has('mode')
  return isFile && isShown ? { path, name } : null
}

function readString(quoted: string): string | null {
  try {
    return JSON.parse(quoted) as string
  } catch {
    return null
  }
}

const SENTENCE_MARKS = '.,:;!?"\'*_~'

/** An address in running text without what belongs to the sentence around it. */
export function trimUrl(url: string): string {
  let surplus = 0
  for (const character of url) {
    if (character === ')') surplus++
    else if (character === '(') surplus--
  }
  let end = url.length
  for (; end > 0; end--) {
    const last = url[end - 1]!
    if (last === ')' && surplus > 0) surplus--
    else if (!SENTENCE_MARKS.includes(last)) break
  }
  return url.slice(0, end)
}

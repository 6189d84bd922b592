/*
 * Gets the dock's list of documents over a local socket and turns it into what phones may see. A
 * read reuses a recent answer or sends one request, whose reply is checked row by row. The last
 * good list is kept, so a failed request changes the status but not the rows. Phones receive
 * hashed keys with masked texts, and documentAt looks such a key up in the kept list to find what
 * it opens.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { PhoneDockItem, PhoneDockList } from '../../../shared/phone/dock'
import { cutText } from '../../../shared/text/clean-line'
import { isRecord, parseRecord, textOf } from '../../disk/json-record'

const REQUEST = '{"cmd":"list","v":1}\n'
const PROTOCOL = 1
const ANSWER_TIMEOUT_MS = 2500
/** An old dock isn't asked again for so long. */
const OUTDATED_HOLD_MS = 30_000
const REUSE_MS = 1000
const MAX_RESPONSE_BYTES = 2 * 1024 * 1024
const MAX_ROWS = 500
const MAX_TITLE = 300
const HOST_FILE = 'dev.pallory.host.json'
const BROWSERS = [
  'Google/Chrome',
  'Google/Chrome Canary',
  'Chromium',
  'BraveSoftware/Brave-Browser',
  'Microsoft Edge',
]

/**
 * A checked row with the dock's own key, address and unmasked texts; itemOf makes the version for
 * phones.
 */
interface DockRow {
  key: string
  url: string
  title: string
  sub: string
  at: number
  pinned: boolean
  missing: boolean
  sessionId?: string
}

/**
 * Either the rows or the reason there are none; ask tells them apart by typeof.
 */
type DockAnswer = { open: DockRow[]; closed: DockRow[] } | Exclude<PhoneDockList['status'], 'live'>

export type DockDocument =
  { kind: 'file'; path: string; sessionId?: string | undefined } | { kind: 'link'; url: string }

interface DockDependencies {
  /** Null where there can be no dock. */
  socketPath: string | null
  /** Whether it is installed, also while its browser is closed. */
  isInstalled(): boolean
  /** Null for a session that is gone. */
  sessionName(id: string): string | null
  maskLine(text: string): string
  /** The web hosts whose pages phones open from the dock. */
  linkHosts(): readonly string[]
  now?: () => number
}

/** The dock for documents beside the person's browser, as phones see it. */
export class PhoneDock {
  private readonly now: () => number
  /**
   * Replaced as a whole, and only by a live answer; asOf is null until the first one.
   */
  private list = { open: [] as DockRow[], closed: [] as DockRow[], asOf: null as number | null }
  /**
   * The outcome of the latest request, also when it failed, which is why it is held apart from the
   * list.
   */
  private last: { status: PhoneDockList['status']; at: number } | undefined
  /**
   * The request under way, shared by reads that arrive before it ends.
   */
  private asking: Promise<PhoneDockList['status']> | undefined

  constructor(private readonly deps: DockDependencies) {
    this.now = deps.now ?? Date.now
  }

  isInstalled(): boolean {
    return this.deps.socketPath !== null && this.deps.isInstalled()
  }

  /** Null without a dock. */
  async read(): Promise<PhoneDockList | null> {
    const { socketPath } = this.deps
    if (socketPath === null || !this.isInstalled()) return null
    // Awaited before the list is taken, since the request may replace it.
    const status = await this.status(socketPath)
    const { open, closed, asOf } = this.list
    return {
      status,
      asOf,
      open: open.map(row => this.itemOf(row)),
      closed: closed.map(row => this.itemOf(row)),
    }
  }

  /** What a row of the last list opens. */
  documentAt(key: string): DockDocument | null {
    // Hashes can't be turned back, so each row's key is hashed until one fits. A row that has left
    // the list is no longer found.
    const row = [...this.list.open, ...this.list.closed].find(row => dockItemKey(row) === key)
    if (!row || row.missing) return null
    // This is null for a web link and also for a file that isn't an HTML page; the latter then
    // fails linkOf, which wants https.
    const path = fileDocPath(row.url)
    if (path) return { kind: 'file', path, sessionId: row.sessionId }
    const url = this.linkOf(row)
    return url ? { kind: 'link', url } : null
  }

  private async status(socketPath: string): Promise<PhoneDockList['status']> {
    if (this.asking) return this.asking
    const age = this.last ? this.now() - this.last.at : Number.POSITIVE_INFINITY
    // At 999 ms a live answer is reused, at 1000 ms the dock is asked again; after "outdated" that
    // takes 30,000 ms.
    if (this.last && age < (this.last.status === 'outdated' ? OUTDATED_HOLD_MS : REUSE_MS))
      return this.last.status
    // Without the reset, later reads would get this first status for good.
    this.asking = this.ask(socketPath).finally(() => {
      this.asking = undefined
    })
    return this.asking
  }

  private async ask(socketPath: string): Promise<PhoneDockList['status']> {
    const answer = await askDock(socketPath)
    // Taken after the reply, so the wait for it doesn't count towards its age.
    const at = this.now()
    if (typeof answer === 'object') this.list = { ...answer, asOf: at }
    const status = typeof answer === 'object' ? 'live' : answer
    this.last = { status, at }
    return status
  }

  /** Names and secrets are looked at anew each time: a session may have closed since. */
  private itemOf(row: DockRow): PhoneDockItem {
    const { maskLine, sessionName } = this.deps
    const { title, sub, at, pinned, missing, sessionId } = row
    // Null both without a session id and for a session that is gone; just the second case is
    // marked sessionGone below.
    const name = sessionId === undefined ? null : sessionName(sessionId)
    const url = this.linkOf(row)
    // maskLine gets the whole title before the cut, so it sees a secret that crosses the 300th
    // character in full.
    return {
      key: dockItemKey(row),
      title: cutText(maskLine(title), MAX_TITLE),
      sub: maskLine(sub),
      at,
      pinned,
      missing,
      kind: isFile(row.url) ? 'file' : 'link',
      ...(url && { url }),
      session: name === null ? null : { id: sessionId!, name },
      ...(sessionId !== undefined && name === null && { sessionGone: true }),
    }
  }

  private linkOf({ url }: DockRow): string | null {
    if (!URL.canParse(url)) return null
    const { protocol, hostname } = new URL(url)
    // The dot matters: docs.vendor.example belongs to vendor.example, while myvendor.example does
    // not.
    const isAccepted = this.deps.linkHosts().some(host => hostname === host || hostname.endsWith(`.${host}`))
    return protocol === 'https:' && isAccepted ? url : null
  }
}

/** The person's browsers name the dock's program in a file, whether they run or not. */
export function dockIsInstalled(socketPath: string | null, env: NodeJS.ProcessEnv, home: string): boolean {
  if (socketPath === null) return false
  const support = join(home, 'Library', 'Application Support')
  // One sign is enough. The host file is what still shows the dock when its socket is gone.
  return (
    Boolean(env['PALLORY_SOCKET']) ||
    existsSync(socketPath) ||
    BROWSERS.some(browser => existsSync(join(support, browser, 'NativeMessagingHosts', HOST_FILE)))
  )
}

/** Phones name rows by these, never by what stands in them. */
const dockItemKey = ({ key }: DockRow) => createHash('sha256').update(key).digest('base64url').slice(0, 22)

const isFile = (url: string) => url.startsWith('file:')

/**
 * Gives the decoded path of a local HTML page, and null for everything else.
 */
function fileDocPath(url: string): string | null {
  if (!isFile(url) || !URL.canParse(url)) return null
  try {
    // Decoding has to come before the checks: in /a/%2e%2e%2fb.html the encoded slash hides the
    // dots from URL, and only the decoded /a/../b.html shows the ".." segment. A broken escape
    // such as %zz throws and ends as null.
    const path = decodeURIComponent(new URL(url).pathname)
    const isPlain = !path.includes('\0') && !path.split('/').includes('..')
    return isPlain && /\.(?:html|htm|xhtml)$/i.test(path) ? path : null
  } catch {
    return null
  }
}

function askDock(socketPath: string): Promise<DockAnswer> {
  return new Promise(resolve => {
    const socket = connect(socketPath)
    const chunks: Buffer[] = []
    let size = 0
    // Later calls change nothing: the promise is settled by the first, and the close event that
    // follows destroy is ignored.
    const finish = (answer: DockAnswer) => {
      clearTimeout(timer)
      socket.destroy()
      resolve(answer)
    }
    // Silence for 2.5 seconds is reported as an old dock, which also starts the long hold before
    // the next request.
    const timer = setTimeout(finish, ANSWER_TIMEOUT_MS, 'outdated')
    socket.on('connect', () => socket.write(REQUEST))
    socket.on('data', chunk => {
      chunks.push(chunk)
      size += chunk.length
      // Searching the newest chunk is enough, because a line end in an earlier one would have
      // finished already. The chunks are joined before decoding, so split characters survive, and
      // text after the first line is ignored.
      if (size > MAX_RESPONSE_BYTES) finish('error')
      else if (chunk.includes('\n')) finish(readAnswer(Buffer.concat(chunks).toString().split('\n', 1)[0]!))
    })
    // ENOENT means there is no socket file, ECONNREFUSED that nobody listens behind it.
    socket.on('error', ({ code }: NodeJS.ErrnoException) =>
      finish(code === 'ENOENT' || code === 'ECONNREFUSED' ? 'chrome_off' : 'error'),
    )
    // A close without a single byte counts as a closed browser, a reply broken off midway as an
    // error.
    socket.on('close', () => finish(size === 0 ? 'chrome_off' : 'error'))
  })
}

function readAnswer(line: string): DockAnswer {
  const answer = parseRecord(line)
  if (!answer) return 'error'
  const { ok, protocol, open, closed } = answer
  // Checked before the rows, so another protocol gives "outdated" even when its lists have a
  // different shape.
  if (ok !== true || protocol !== PROTOCOL) return 'outdated'
  return Array.isArray(open) && Array.isArray(closed)
    ? { open: toRows(open), closed: toRows(closed) }
    : 'error'
}

function toRows(values: readonly unknown[]): DockRow[] {
  // The limit counts rows before they are checked, so invalid ones use up places. An empty array
  // drops a single row without failing the list.
  return values.slice(0, MAX_ROWS).flatMap(value => {
    if (!isRecord(value)) return []
    const { key, url, title, sub, at, pinned, missing, sessionId } = value
    // Without these three a row can't be named, opened or shown; the other fields fall back, such
    // as at to 0.
    if (typeof key !== 'string' || key === '' || typeof url !== 'string' || typeof title !== 'string')
      return []
    return {
      key,
      url,
      title,
      sub: textOf(sub),
      at: typeof at === 'number' ? at : 0,
      pinned: pinned === true,
      missing: missing === true,
      ...(typeof sessionId === 'string' && sessionId !== '' && { sessionId }),
    }
  })
}

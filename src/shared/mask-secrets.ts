/** What stands in place of a secret. */
export const MASK = '[REDACTED]'

export interface MaskOptions {
  /** Shown as "~". */
  homeDir?: string
  /** Shown as "user" in front of an "@". */
  username?: string
  /** Also finds secrets that a program broke over two lines. On unless false. */
  joinLines?: boolean
}

export interface MaskedLines {
  lines: string[]
  /** How many secrets were replaced. */
  masked: number
}

/** A shorter name would be found in ordinary words. */
const MIN_USERNAME_LENGTH = 3

// Lines can be long and come from anywhere, so no pattern here may search the same text twice. That is why some
// match text that only begins like a secret, with the rest as an optional group.

const SERVICE_TOKEN_FORMS = [
  'sk-[\\w-]{16,}', // OpenAI, Anthropic
  'gh[pousr]_[A-Za-z0-9]{20,}', // GitHub
  'github_pat_\\w{20,}',
  'glpat-[\\w-]{20,}', // GitLab
  'xox[abprs]-[A-Za-z0-9-]{10,}', // Slack
  'AKIA[A-Z0-9]{16}\\b', // AWS
  'AIza[\\w-]{35}', // Google
  '[sr]k_live_[A-Za-z0-9]{16,}', // Stripe
  'npm_[A-Za-z0-9]{30,}',
  'lin_api_[A-Za-z0-9]{20,}', // Linear
  'sbp_[A-Za-z0-9]{20,}', // Supabase
  'qz_[a-z]+_[\\w-]{8,}', // the feedback service
]
const SERVICE_TOKEN = new RegExp(`\\b(?:${SERVICE_TOKEN_FORMS.join('|')})`, 'g')
const JSON_WEB_TOKEN = /\beyJ[\w-]{8,}(\.[\w-]{8,}\.[\w-]{8,})?/g
const SECRET_NAME =
  /(?:password|passwd|passphrase|secret|token|credential|(?:api|access|private)[_-]?key)[\w.-]*/
/** An authorisation scheme in front of the value is not the secret. */
const ASSIGNED = /["']?\s*[:=]\s*["']?(?:(?:bearer|basic)\s+)?/
const SECRET_ASSIGNMENT = new RegExp(`(${SECRET_NAME.source})(?:(${ASSIGNED.source})([^\\s"',;]{4,}))?`, 'gi')
/** The end of what looks like one value, but runs on to the name of the next secret. */
const NEXT_NAME = new RegExp(`${SECRET_NAME.source}[:=]$`, 'i')
const MAX_NAME_LENGTH = 100
const AUTHORISATION = /\b((?:Bearer|Basic)\s+)([\w.~+/=-]{12,})/g
const URL_CREDENTIALS = /\b([a-z][a-z0-9+.-]{0,30}:\/\/[^\s:@/]*:)([^\s@/]+)(?=@)/gi
/** What a command is given. A variable is no secret, nor are the next option and a placeholder. */
const OPTION =
  /((?:^|[^\w-])--[\w-]*(?:password|passphrase|token|api-key)\s+)("[^"$][^"]{3,}"?|'[^']{4,}'?|[^\s"'`$<-][^\s"'`]{3,})/g
/** Other programs call a user and a group so. */
const CURL = /\bcurl\s.*/
const CURL_USER = /(\s-(?:[a-zA-Z]*u|-user[\s=])\s*["']?[^\s:"']*:)([^\s"'$][^\s"']*)/g

const PRIVATE_KEY_BEGIN = /-----BEGIN (?:[^-]+ )?PRIVATE KEY-----/
const PRIVATE_KEY_END = /-----END (?:[^-]+ )?PRIVATE KEY-----/

/**
 * Replaces secrets in text that leaves the application's own views. With joining, the result can have fewer lines
 * than were given.
 */
export function maskSecretLines(lines: readonly string[], options: MaskOptions = {}): MaskedLines {
  const work = maskInSteps(lines, options)
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
  }
}

const STEP_LINES = 500

/** The same for long texts, a few lines at a time. */
export function* maskInSteps(
  lines: readonly string[],
  options: MaskOptions = {},
): Generator<void, MaskedLines> {
  const whole = options.joinLines === false ? lines : joinSplitSecrets(lines, options)
  let masked = 0
  let inPrivateKey = false
  const result: string[] = []
  for (const line of whole) {
    if (inPrivateKey || PRIVATE_KEY_BEGIN.test(line)) {
      inPrivateKey = leavesPrivateKeyOpen(line)
      masked++
      result.push(MASK)
    } else {
      const maskedLine = maskLine(line, options)
      masked += maskedLine.masked
      result.push(maskedLine.text)
    }
    if (result.length % STEP_LINES === 0) yield
  }
  return { lines: result, masked }
}

/** For a line within a key: a line can end one key and begin the next. */
function leavesPrivateKeyOpen(line: string): boolean {
  const [, ...afterEnds] = line.split(PRIVATE_KEY_END)
  return afterEnds.length === 0 || PRIVATE_KEY_BEGIN.test(afterEnds.at(-1)!)
}

function maskLine(line: string, options: MaskOptions): { text: string; masked: number } {
  const { text, masked } = coverSecrets(line)
  return { text: shownText(text, options), masked }
}

/** Stands for one character of a secret, so that the others keep their places. No text holds it. */
const COVER = '\uffff'
const COVERED = new RegExp(`${COVER}+`, 'g')

function coverSecrets(line: string): { text: string; masked: number } {
  let masked = 0
  const hide = (secret: string): string => {
    if (secret === MASK) return secret
    const cover = COVER.repeat(secret.length)
    if (secret !== cover) masked++
    return cover
  }
  const hideSecond = (_match: string, name: string, secret: string) => name + hide(secret)
  const withoutTokens = line
    .replace(OPTION, hideSecond)
    .replace(CURL, call => call.replace(CURL_USER, hideSecond))
    .replace(SERVICE_TOKEN, hide)
    .replace(JSON_WEB_TOKEN, (match, laterParts?: string) => (laterParts ? hide(match) : match))
  const text = coverAssigned(withoutTokens, hide)
    .replace(AUTHORISATION, hideSecond)
    .replace(URL_CREDENTIALS, hideSecond)
  return { text, masked }
}

function coverAssigned(text: string, hide: (secret: string) => string): string {
  let covered = ''
  let from = 0
  SECRET_ASSIGNMENT.lastIndex = 0
  for (let match = SECRET_ASSIGNMENT.exec(text); match; match = SECRET_ASSIGNMENT.exec(text)) {
    const value = match[3]
    if (!value) continue
    const end = match.index + match[0].length
    const valueEnd = end - (NEXT_NAME.exec(value.slice(-MAX_NAME_LENGTH))?.[0].length ?? 0)
    const secret = text.slice(end - value.length, valueEnd)
    covered += text.slice(from, end - value.length) + (secret && hide(secret))
    from = valueEnd
    SECRET_ASSIGNMENT.lastIndex = valueEnd
  }
  return covered + text.slice(from)
}

function shownText(covered: string, { homeDir = '', username = '' }: MaskOptions): string {
  let text = covered.replace(COVERED, MASK)
  if (homeDir.length > 1) text = text.replaceAll(homeDir, '~')
  if (username.length >= MIN_USERNAME_LENGTH) text = text.replaceAll(`${username}@`, 'user@')
  return text
}

/** Undoes the line breaks that a program put into a secret, where the terminal knows of no wrap. */
function joinSplitSecrets(lines: readonly string[], options: MaskOptions): string[] {
  const joined: string[] = []
  for (const line of lines) {
    const above = joined.at(-1)
    if (above !== undefined && breaksSecret(above, line, options)) joined[joined.length - 1] = above + line
    else joined.push(line)
  }
  return joined
}

const NAMES_A_SECRET = new RegExp(`^[\\w.-]+${ASSIGNED.source}${COVER}`, 'i')

/**
 * Two lines belong together when masking hides more of them joined than apart, and all that it hides apart. A line
 * that begins with the name of a secret begins anew.
 */
function breaksSecret(above: string, below: string, options: MaskOptions): boolean {
  const isTokenCharacter = (character = '') => /[\w\-+/=.:@]/.test(character)
  if (!isTokenCharacter(above.at(-1)) || !isTokenCharacter(below[0])) return false
  const apart = [coverSecrets(above).text, coverSecrets(below).text]
  if (NAMES_A_SECRET.test(apart[1]!)) return false
  const joined = coverSecrets(above + below).text
  const visible = (covered: string) => shownText(covered, options).replaceAll(MASK, '').length
  return visible(joined) < visible(apart[0]!) + visible(apart[1]!) && coversAll(joined, apart.join(''))
}

function coversAll(covered: string, other: string): boolean {
  for (let index = other.indexOf(COVER); index >= 0; index = other.indexOf(COVER, index + 1)) {
    if (covered[index] !== COVER) return false
  }
  return true
}

/** The global of every side; the types of this folder know neither a browser nor Node.js. */
declare const URL: new (text: string) => { host: string; pathname: string; search: string; hash: string }

/** Takes the web addresses out of a memo, in order. */
export function splitMemoLinks(text: string): (string | { url: string })[] {
  const pieces: (string | { url: string })[] = []
  let end = 0
  for (const { 0: match, index } of text.matchAll(/https?:\/\/[^\s<>"“”`]+/g)) {
    const url = trimUrlEnd(match)
    if (!parse(url)) continue
    if (index > end) pieces.push(text.slice(end, index))
    pieces.push({ url })
    end = index + url.length
  }
  if (end < text.length) pieces.push(text.slice(end))
  return pieces
}

const OPENING = { ')': '(', ']': '[', '}': '{' }

/** An address without the marks and brackets of the sentence around it. */
function trimUrlEnd(url: string): string {
  const surplus = new Map(
    Object.entries(OPENING).map(([closing, opening]) => [
      closing,
      url.split(closing).length - url.split(opening).length,
    ]),
  )
  let end = url.length
  for (; end > 0; end--) {
    const last = url[end - 1]!
    const left = surplus.get(last) ?? 0
    if (left > 0) surplus.set(last, left - 1)
    else if (!'.,;:!?\'"'.includes(last)) break
  }
  return url.slice(0, end)
}

/** An address as short as people still know it by. */
export function shortenUrl(url: string, max = 40): string {
  const parsed = parse(url)
  if (!parsed) return url
  const host = parsed.host.replace(/^www\./, '')
  const whole = host + parsed.pathname.replace(/\/$/, '') + parsed.search + parsed.hash
  if (whole.length <= max) return whole
  const names = parsed.pathname.split('/').filter(name => name !== '')
  const short = `${host}${names.length > 1 ? '/…/' : '/'}${names.at(-1) ?? ''}`
  return short.length <= max ? short : `${short.slice(0, max - 1)}…`
}

function parse(url: string) {
  try {
    return new URL(url)
  } catch {
    return null
  }
}

const ESC = 27
const BEL = 7

/** Any character that is dropped: every control character but tab and line feed. */
const CONTROL = /[\x00-\x08\x0b-\x1f\x7f]/

/** Text as a terminal program printed it, without colours, titles and other control sequences. */
export function stripTerminalControls(text: string): string {
  if (!CONTROL.test(text)) return text
  let kept = ''
  let from = 0
  let at = 0
  while (at < text.length) {
    const code = text.charCodeAt(at)
    if (code >= 32 ? code !== 127 : code === 9 || code === 10) {
      at++
      continue
    }
    kept += text.slice(from, at)
    at = code === ESC ? afterSequence(text, at + 1) : at + 1
    from = at
  }
  return kept + text.slice(from)
}

/** Where the text goes on after the control sequence whose ESC stands just before `at`. */
function afterSequence(text: string, at: number): number {
  const kind = text.charAt(at)
  if (kind !== '' && ']PX^_'.includes(kind)) return afterString(text, at + 1)
  if (kind === '[') return skip(text, skip(text, skip(text, at + 1, 48, 63), 32, 47), 64, 126, 1)
  return skip(text, skip(text, at, 32, 47), 48, 126, 1)
}

/** A title or device string ends at a BEL or at the next ESC, which may begin a sequence of its own. */
function afterString(text: string, at: number): number {
  while (at < text.length) {
    const code = text.charCodeAt(at)
    if (code === BEL) return at + 1
    if (code === ESC) return text[at + 1] === '\\' ? at + 2 : at
    at++
  }
  return at
}

function skip(text: string, at: number, low: number, high: number, most = Number.POSITIVE_INFINITY): number {
  const end = Math.min(text.length, at + most)
  while (at < end && text.charCodeAt(at) >= low && text.charCodeAt(at) <= high) at++
  return at
}

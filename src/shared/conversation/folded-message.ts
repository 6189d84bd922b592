import { cutText } from '../text/clean-line'

const FOLD_LINES = 6
const FOLD_CHARACTERS = 900
const SHOWN_LINES = 4
const SHOWN_CHARACTERS = 400

const lineCount = (text: string) => text.split('\n').length

/** Whether a person's message is too long to be shown whole at first. */
export function shouldFoldUserMessage(text: string): boolean {
  const visible = withoutLinkTargets(text).trim()
  return visible.length > FOLD_CHARACTERS || lineCount(visible) > FOLD_LINES
}

/** What a folded message shows, and how many lines it hides; null for one that isn't folded. */
export function foldUserMessage(text: string): { head: string; hiddenLines: number } | null {
  if (!shouldFoldUserMessage(text)) return null
  const message = text.trim()
  let head = message.split('\n').slice(0, SHOWN_LINES).join('\n')
  if (head.length > SHOWN_CHARACTERS) {
    const blank = head.lastIndexOf(' ', SHOWN_CHARACTERS)
    head = cutText(head, blank > 0 ? blank : SHOWN_CHARACTERS)
  }
  return { head, hiddenLines: lineCount(message) - lineCount(head) }
}

/** Links and pictures as their labels. Looks at each character a few times only, however the brackets stand. */
function withoutLinkTargets(text: string): string {
  const afterPlain = new Search(text, /[\s)]/g)
  const afterAngle = new Search(text, /[>\n]/g)
  let visible = ''
  let end = 0
  let labelFrom = 0
  for (let close = text.indexOf(']'); close >= 0; close = text.indexOf(']', close + 1)) {
    const before = text.slice(Math.max(end, labelFrom), close)
    labelFrom = close + 1
    if (text[close + 1] !== '(') continue
    const lineStart = before.lastIndexOf('\n') + 1
    const open = before.indexOf('[', lineStart)
    if (open < 0) continue
    const angle = text[close + 2] === '<' ? afterAngle.from(close + 3) : -1
    const plain = afterPlain.from(close + 2)
    const target = text.startsWith('>)', angle) && angle >= 0 ? angle + 1 : text[plain] === ')' ? plain : -1
    if (target < 0) continue
    const start = close - before.length + open
    visible += text.slice(end, start > end && text[start - 1] === '!' ? start - 1 : start)
    visible += before.slice(open + 1)
    end = target + 1
    labelFrom = end
  }
  return visible + text.slice(end)
}

/** Finds the next match from places that only move on. */
class Search {
  private found = -1

  constructor(
    private readonly text: string,
    private readonly pattern: RegExp,
  ) {}

  /** The text's length when there is none. */
  from(index: number): number {
    if (this.found < index) {
      this.pattern.lastIndex = index
      this.found = this.pattern.exec(this.text)?.index ?? this.text.length
    }
    return this.found
  }
}

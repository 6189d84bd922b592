import { parseInline } from './inline'
import type { Block, Cell, List, ListItem } from './tree'

const MAX_QUOTE_DEPTH = 32
/** Browsers can't lay out boxes within boxes without end. What stands further in becomes one more item here. */
const MAX_LIST_DEPTH = 100

/**
 * Reads what agents and people write into chats. It looks like Markdown but follows rules of its own: every line break
 * counts, and there is no HTML, no escape by a backslash outside tables, no indented code and no link that is defined elsewhere.
 * Any text gives blocks, in a time that grows with its length alone.
 */
export function parseMarkdown(source: string): Block[] {
  return new BlockReader(source.replace(/\r\n?/g, '\n').split('\n'), 0).read()
}

/** Code that stands on the line itself, as in ```npm test```, is no fence. */
const FENCE = /^( {0,3})(`{3,})\s*([^\s`]*)[^`]*$/
const FENCE_BELOW_ITEM = /^(\s*)(`{3,})\s*([^\s`]*)[^`]*$/
const FENCE_END = /^\s{0,3}(`{3,})\s*$/
const FENCE_LIKE = /^\s{0,3}`{3,}[^`]*$/
const HEADING = /^(#{1,6})\s+(\S.*)$/s
const RULE = /^[-*_\s]+$/
const QUOTE_MARK = /^\s*>\s?/
const LIST_LINE = /^(\s*)(?:[-*]|(\d+)\.)\s+(\S.*)$/s
/** Five fields that say when something runs, as a list's mark or a rule would begin. */
const CRON = /^\s*\*(?: (?:\*|\d[\d,/-]*)(?:\/\d+)?){4}(?=\s|$)/
const TASK = /^\[([ xX])\](?:\s+(.*))?$/s
const SEPARATOR = /^[\s|:]*-[\s|:-]*$/
const SEPARATOR_CELL = /^:?-+:?$/

const FORMULA_ENDS = { $$: '$$', '\\[': '\\]' }
type FormulaMark = keyof typeof FORMULA_ENDS

interface ListLine {
  indent: number
  ordered: boolean
  number: number
  text: string
}

class BlockReader {
  private at = 0
  /** The line where the search for a formula's end gave up. Before it, others of that kind have no end either. */
  private readonly endless: Record<FormulaMark, number> = { $$: 0, '\\[': 0 }
  /** Code that ended a list. It may stand as far to the right as the text of the last item. */
  private codeBelowItem = -1
  private blanksFrom = 0
  private blanksTo = 0

  constructor(
    private readonly lines: readonly string[],
    private readonly depth: number,
  ) {}

  read(): Block[] {
    const blocks: Block[] = []
    while (true) {
      this.at = this.nextFilled(this.at)
      if (this.at === this.lines.length) return blocks
      blocks.push(this.marked() ?? this.table() ?? this.paragraph())
    }
  }

  /** A block that its first characters tell. */
  private marked(): Block | null {
    switch (this.line.trimStart()[0]) {
      case '`':
        return this.fence()
      case '$':
      case '\\':
        return this.formula()
      case '#':
        return this.heading()
      case '>':
        return this.quote()
      default:
        return this.rule() ?? this.list()
    }
  }

  private get line(): string {
    return this.lines[this.at]!
  }

  private fence(): Block | null {
    const fence = this.at === this.codeBelowItem ? FENCE_BELOW_ITEM : FENCE
    const [, indent = '', marks, language = ''] = fence.exec(this.line) ?? []
    if (marks === undefined) return null
    const isDeep = indent.length > 3
    const body: string[] = []
    for (this.at++; this.at < this.lines.length; this.at++) {
      const { line } = this
      // Code that shows a fence stands between longer ones.
      if (FENCE_END.exec(isDeep ? line.trimStart() : line)?.[1] === marks) {
        this.at++
        break
      }
      body.push(line.startsWith(indent) ? line.slice(indent.length) : line.trimStart())
    }
    return { type: 'code', language, value: body.join('\n') }
  }

  private formula(): Block | null {
    const mark = formulaMark(this.line)
    if (!mark || this.at < this.endless[mark]) return null
    const pieces: string[] = []
    let piece = afterMark(this.line)
    for (let at = this.at; ; ) {
      const end = piece.indexOf(FORMULA_ENDS[mark])
      if (end >= 0 && isBlank(piece.slice(end + 2))) {
        pieces.push(piece.slice(0, end))
        this.at = at + 1
        return { type: 'math', value: pieces.join('\n').trim() }
      }
      if (end >= 0 && at === this.at) return null
      pieces.push(piece)
      at++
      if (at === this.lines.length || stopsFormula(this.lines[at]!, mark)) {
        this.endless[mark] = at
        return null
      }
      piece = this.lines[at]!
    }
  }

  private heading(): Block | null {
    const [, marks, text] = HEADING.exec(this.line) ?? []
    if (marks === undefined) return null
    this.at++
    return { type: 'heading', level: marks.length, content: parseInline(text!) }
  }

  private rule(): Block | null {
    if (!isRule(this.line)) return null
    this.at++
    return { type: 'hr' }
  }

  private quote(): Block | null {
    const lines: string[] = []
    for (; this.at < this.lines.length; this.at++) {
      const mark = QUOTE_MARK.exec(this.line)
      if (!mark) break
      lines.push(this.line.slice(mark[0].length))
    }
    if (lines.length === 0) return null
    const blocks: Block[] =
      this.depth < MAX_QUOTE_DEPTH
        ? new BlockReader(lines, this.depth + 1).read()
        : [{ type: 'paragraph', lines: lines.map(line => parseInline(line)) }]
    return { type: 'blockquote', blocks }
  }

  private list(depth = 0): List | null {
    const first = this.listLine(this.at)
    if (!first) return null
    const { indent, ordered, number } = first
    const list: List = { type: 'list', ordered, items: [] }
    if (ordered && number !== 1) list.start = number

    const isItem = (line: ListLine) =>
      depth < MAX_LIST_DEPTH ? line.indent === indent && line.ordered === ordered : line.indent >= indent

    while (this.at < this.lines.length) {
      const next = this.nextFilled(this.at)
      const line = this.listLine(next)
      if (line && isItem(line)) {
        list.items.push(itemOf(line.text))
        this.at = next + 1
      } else if (line && line.indent >= indent + 2) {
        this.at = next
        addBlock(list.items.at(-1)!, this.list(depth + 1)!)
      } else if (
        line ||
        next === this.lines.length ||
        !this.continueItem(list.items.at(-1)!, next, indent + 2)
      ) {
        break
      }
    }
    return list
  }

  /** Adds what stands below an item and as far to the right as its text; false when the line is no part of it. */
  private continueItem(item: ListItem, at: number, indent: number): boolean {
    const line = this.lines[at]!
    if (indentOf(line) < indent) return false
    if (this.startsTable(at)) {
      this.at = at
      addBlock(item, this.table(indent)!)
      return true
    }
    const text = line.trim()
    if (FENCE_LIKE.test(text)) {
      this.codeBelowItem = at
      return false
    }
    const followsDirectly = at === this.at
    const last = item.blocks?.at(-1)
    if (!last) {
      item.content.push({ type: 'text', value: ' ' })
      for (const node of parseInline(text)) item.content.push(node)
    } else if (this.startsBlock(at)) {
      return false
    } else if (followsDirectly && last.type === 'paragraph') {
      last.lines.push(parseInline(text))
    } else {
      addBlock(item, { type: 'paragraph', lines: [parseInline(text)] })
    }
    this.at = at + 1
    return true
  }

  /** Inside a list item, rows stand as far to the right as its text. */
  private table(indent = 0): Block | null {
    if (!this.startsTable(this.at)) return null
    const header = cellsOf(this.line)
    const rows: Cell[][] = []
    for (this.at += 2; this.at < this.lines.length; this.at++) {
      const { line } = this
      if (!line.includes('|') || (indent > 0 && (indentOf(line) < indent || this.listLine(this.at)))) break
      rows.push(cellsOf(line).map(cell => parseInline(cell)))
    }
    return { type: 'table', header: header.map(cell => parseInline(cell)), rows }
  }

  private paragraph(): Block {
    const lines = [parseInline(this.line)]
    for (this.at++; this.at < this.lines.length; this.at++) {
      if (isBlank(this.line) || this.startsBlock(this.at)) break
      lines.push(parseInline(this.line))
    }
    return { type: 'paragraph', lines }
  }

  private readonly startsBlock = rememberingLast(at => this.startsMarked(at) || this.startsTable(at))

  private startsMarked(at: number): boolean {
    const line = this.lines[at]!
    switch (line.trimStart()[0]) {
      case '`':
        return FENCE_LIKE.test(line)
      case '$':
      case '\\':
        return formulaMark(line) !== null
      case '#':
        return /^#{1,6}\s/.test(line)
      case '>':
        return true
      default:
        return isRule(line) || this.listLine(at) !== null
    }
  }

  private readonly startsTable = rememberingLast(at => {
    const separator = this.lines[at + 1]
    if (!separator || !this.lines[at]!.includes('|') || !SEPARATOR.test(separator)) return false
    const cells = cellsOf(separator)
    return cells.length > 1 && cells.every(cell => SEPARATOR_CELL.test(cell))
  })

  private readonly listLine = rememberingLast(at => readListLine(this.lines[at] ?? ''))

  /** The first line from here on that isn't blank. */
  private nextFilled(from: number): number {
    if (from >= this.blanksFrom && from < this.blanksTo) return this.blanksTo
    let to = from
    while (to < this.lines.length && isBlank(this.lines[to]!)) to++
    this.blanksFrom = from
    this.blanksTo = to
    return to
  }
}

/** Lists within lists all ask about the same line when they end. */
function rememberingLast<Answer>(read: (at: number) => Answer): (at: number) => Answer {
  let last = -1
  let answer: Answer
  return at => {
    if (at !== last) answer = read(at)
    last = at
    return answer
  }
}

const isBlank = (line: string) => line.trimStart() === ''
const indentOf = (line: string) => line.length - line.trimStart().length
const isRule = (line: string) => RULE.test(line) && !CRON.test(line) && line.replace(/\s+/g, '').length >= 3

function formulaMark(line: string): FormulaMark | null {
  const mark = line.trimStart().slice(0, 2)
  return mark === '$$' || mark === '\\[' ? mark : null
}

const afterMark = (line: string) => line.trimStart().slice(2)

function stopsFormula(line: string, mark: FormulaMark): boolean {
  if (isBlank(line) || FENCE_LIKE.test(line)) return true
  const own = formulaMark(line)
  if (own !== mark) return own !== null
  const rest = afterMark(line)
  const end = rest.indexOf(FORMULA_ENDS[own])
  return end >= 0 && isBlank(rest.slice(end + 2))
}

function readListLine(line: string): ListLine | null {
  const [, space, number, text] = LIST_LINE.exec(line) ?? []
  return text === undefined || CRON.test(line)
    ? null
    : { indent: space!.length, ordered: number !== undefined, number: Number(number), text }
}

function itemOf(text: string): ListItem {
  const [, box, words = ''] = TASK.exec(text) ?? []
  if (box === undefined) return { content: parseInline(text) }
  return { content: parseInline(words), checked: box !== ' ' }
}

function addBlock(item: ListItem, block: Block): void {
  item.blocks ??= []
  item.blocks.push(block)
}

const cellsOf = (line: string) =>
  line
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '')
    .split(/(?<!\\)\|/)
    .map(cell => cell.replaceAll('\\|', '|').trim())

const OPENING = '<oai-mem-citation>'
const CLOSING = '</oai-mem-citation>'

/**
 * An answer without the memory citations in it, trimmed at its end. Code that shows such a tag keeps it, so the
 * text is read as Markdown as far as that takes: quotes, lists, fenced blocks and code spans.
 */
export function withoutMemoryCitations(text: string): string {
  if (!text.includes(OPENING)) return text.trimEnd()

  const lines = splitLines(text)
  const lists = new OpenLists()
  let kept = ''
  let keptTo = 0
  let at = 0
  while (at < lines.length) {
    const containing = lists.enter(lines[at]!)
    if (opensFence(lines[at]!, containing)) {
      at = afterFence(lines, at, containing)
      continue
    }
    // A cut may end on a later line; the rest of that line can hold further tags.
    let cut = nextCut(text, lines[at]!, lines[at]!.start)
    while (cut) {
      kept += text.slice(keptTo, cut.start)
      keptTo = cut.end
      while (at + 1 < lines.length && lines[at + 1]!.start <= cut.end) at++
      cut = nextCut(text, lines[at]!, cut.end)
    }
    at++
  }
  return (kept + text.slice(keptTo)).trimEnd()
}

interface Line {
  start: number
  end: number
  /** How many quote markers stand before it. */
  quotes: number
  /** Blanks and tabs after the quote markers. */
  indent: number
  /** Of a list item: the indent of what follows its marker. */
  itemIndent: number | null
  blank: boolean
  fence: Fence | null
}

interface Fence {
  char: string
  length: number
  /** Only a fence without words after it closes a block. */
  bare: boolean
}

function splitLines(text: string): Line[] {
  const lines: Line[] = []
  const breaks = /\r\n|\r|\n/g
  let start = 0
  for (const { index, 0: lineBreak } of text.matchAll(breaks)) {
    lines.push(readLine(text.slice(start, index), start))
    start = index + lineBreak.length
  }
  lines.push(readLine(text.slice(start), start))
  return lines
}

function readLine(text: string, start: number): Line {
  const quoted = /^(?:[ \t]*>[ \t]?)*/.exec(text)![0]
  const indent = /^[ \t]*/.exec(text.slice(quoted.length))![0].length
  const rest = text.slice(quoted.length + indent)
  const marker = /^(?:[-+*]|\d+[.)])[ \t]+/.exec(rest)?.[0]
  return {
    start,
    end: start + text.length,
    quotes: quoted.split('>').length - 1,
    indent,
    itemIndent: marker === undefined ? null : indent + marker.length,
    blank: rest.trim() === '',
    fence: readFence(rest.slice(marker?.length ?? 0)),
  }
}

function readFence(content: string): Fence | null {
  const run = /^(?:`{3,}|~{3,})/.exec(content)?.[0]
  if (run === undefined) return null
  const info = content.slice(run.length)
  if (run[0] === '`' && info.includes('`')) return null
  return { char: run[0]!, length: run.length, bare: /^[ \t]*$/.test(info) }
}

/** The list items that a line lies in, by the indent of their content. */
class OpenLists {
  private quotes = 0
  private readonly indents: number[] = []

  /** Goes on to the next line and answers the indent of the innermost item that holds it, or null. */
  enter(line: Line): number | null {
    if (line.quotes !== this.quotes) this.indents.length = 0
    this.quotes = line.quotes
    if (!line.blank) {
      while ((this.indents.at(-1) ?? 0) > line.indent) this.indents.pop()
      if (line.itemIndent !== null) this.indents.push(line.itemIndent)
    }
    return this.indents.at(-1) ?? null
  }
}

/** A fence that is indented further than three blanks is ordinary text. */
function opensFence(line: Line, containing: number | null): boolean {
  if (!line.fence) return false
  if (line.itemIndent !== null) return true
  const indent = line.indent - (containing ?? 0)
  return indent >= 0 && indent <= 3
}

/** The index of the first line after the fenced block that opens at `opening`. */
function afterFence(lines: Line[], opening: number, containing: number | null): number {
  const { fence, quotes } = lines[opening]!
  for (let at = opening + 1; at < lines.length; at++) {
    const line = lines[at]!
    if (line.quotes < quotes) return at
    if (line.quotes !== quotes) continue
    if (containing !== null && !line.blank && line.indent < containing) return at
    const closes = line.fence?.bare && line.fence.char === fence!.char && line.fence.length >= fence!.length
    if (closes) return at + 1
  }
  return lines.length
}

/** The first citation that opens at or after `from` on a line, outside its code spans. */
function nextCut(text: string, line: Line, from: number): { start: number; end: number } | null {
  const rest = text.slice(from, line.end)
  let opening = rest.indexOf(OPENING)
  if (opening === -1) return null
  for (const span of codeSpans(rest)) {
    if (opening < span.start) break
    if (opening < span.end) opening = rest.indexOf(OPENING, span.end)
    if (opening === -1) return null
  }
  const start = from + opening
  const closing = text.indexOf(CLOSING, start + OPENING.length)
  return { start, end: closing === -1 ? text.length : closing + CLOSING.length }
}

/** The stretches of a line between a run of backticks and the next run of the same length. */
function* codeSpans(line: string): Generator<{ start: number; end: number }> {
  const runs = Array.from(line.matchAll(/`+/g), ({ index, 0: run }) => ({
    start: index,
    end: index + run.length,
    // An escaped backtick is no part of the run that opens a span.
    opens: run.length - (slashesBefore(line, index) % 2),
  }))
  const partners: (number | undefined)[] = []
  const nearest = new Map<number, number>()
  for (let index = runs.length - 1; index >= 0; index--) {
    const { start, end, opens } = runs[index]!
    partners[index] = nearest.get(opens)
    nearest.set(end - start, index)
  }
  for (let index = 0; index < runs.length; index++) {
    const partner = partners[index]
    if (partner === undefined) continue
    yield { start: runs[index]!.start, end: runs[partner]!.end }
    index = partner
  }
}

function slashesBefore(line: string, index: number): number {
  let start = index
  while (line[start - 1] === '\\') start--
  return index - start
}

/** The most matches that one search collects. */
const MAX_MATCHES = 2000

const TURN = '[data-turn]'
const SKIPPED = '[data-find-skips]'

/** Text that is read in one go: a paragraph, up to a line break. */
interface TextRun {
  nodes: Text[]
  /** Its positions are those in the nodes. */
  text: string
}

export function findInTurns(root: ParentNode, query: string): Range[] {
  const wanted = query.trim().toLowerCase()
  const matches: Range[] = []
  if (wanted === '') return matches
  for (const turn of root.querySelectorAll(TURN)) {
    // Looking at how each element is drawn takes long; most turns hold nothing.
    if (!turn.textContent.toLowerCase().includes(wanted)) continue
    for (const run of textRuns(turn)) {
      for (let at = run.text.indexOf(wanted); at >= 0; at = run.text.indexOf(wanted, at + wanted.length)) {
        const range = document.createRange()
        range.setStart(...placeInRun(run, at, false))
        range.setEnd(...placeInRun(run, at + wanted.length, true))
        matches.push(range)
        if (matches.length === MAX_MATCHES) return matches
      }
    }
  }
  return matches
}

function textRuns(turn: Element): TextRun[] {
  const runs: TextRun[] = []
  const blocks = new Map<Element, Element>()
  let block: Element | null = null
  const walker = document.createTreeWalker(turn, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, node =>
    node instanceof Element && node.matches(SKIPPED) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  )
  while (walker.nextNode()) {
    const node = walker.currentNode
    if (node instanceof HTMLBRElement) block = null
    if (!(node instanceof Text)) continue
    const own = blockOf(node.parentElement!, blocks)
    if (own !== block) runs.push({ nodes: [], text: '' })
    block = own
    const run = runs.at(-1)!
    run.nodes.push(node)
    const lower = node.data.toLowerCase()
    run.text += lower.length === node.length ? lower : node.data
  }
  return runs
}

/** The element that begins a line of its own. */
function blockOf(element: Element, known: Map<Element, Element>): Element {
  const found = known.get(element)
  if (found) return found
  const { display } = getComputedStyle(element)
  const isWithin = (display.startsWith('inline') || display === 'contents') && element.parentElement
  const block = isWithin ? blockOf(element.parentElement!, known) : element
  known.set(element, block)
  return block
}

/** A start between two nodes lies in the later one, an end in the earlier. */
function placeInRun({ nodes }: TextRun, offset: number, atEnd: boolean): [Text, number] {
  let before = 0
  for (const node of nodes) {
    const after = before + node.length
    if (offset < after || (atEnd && offset === after)) return [node, offset - before]
    before = after
  }
  const last = nodes.at(-1)!
  return [last, last.length]
}

interface Marks {
  all: readonly Range[]
  current: Range | undefined
}

/** Several chats can be searched at once, and share the marks of the page. */
const marksOfBars = new Map<object, Marks>()

/** Null takes the marks of that search away. */
export function paintFindMatches(bar: object, marks: Marks | null): void {
  if (marks) marksOfBars.set(bar, marks)
  else marksOfBars.delete(bar)
  // Without it, matches can still be counted and stepped through.
  if (!('highlights' in CSS)) return
  const all = [...marksOfBars.values()]
  paint(
    'chat-find',
    all.flatMap(({ all }) => all),
  )
  paint(
    'chat-find-current',
    all.flatMap(({ current }) => current ?? []),
  )
}

function paint(name: string, ranges: readonly Range[]): void {
  // Otherwise some browsers leave them on the screen.
  CSS.highlights.get(name)?.clear()
  if (ranges.length === 0) {
    CSS.highlights.delete(name)
    return
  }
  const highlight = new Highlight()
  for (const range of ranges) highlight.add(range)
  CSS.highlights.set(name, highlight)
}

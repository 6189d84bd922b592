const HIGHLIGHT = 'sidebar-match'
/** The names of rows; what else they hold says where something is. */
const NAMES = '[data-row-name]'

/** Colours the query wherever it stands in a name. The rows know nothing of it. */
export function markMatches(list: HTMLElement, wanted: string): () => void {
  const ranges = [...list.querySelectorAll(NAMES)].flatMap(name => rangesOf(name.firstChild, wanted))
  CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges))
  return () => void CSS.highlights.delete(HIGHLIGHT)
}

function rangesOf(text: Node | null, wanted: string): Range[] {
  if (!(text instanceof Text)) return []
  const start = text.data.toLowerCase().indexOf(wanted)
  // In some languages a letter changes its length with its case.
  if (start < 0 || start + wanted.length > text.length) return []
  const range = new Range()
  range.setStart(text, start)
  range.setEnd(text, start + wanted.length)
  return [range]
}

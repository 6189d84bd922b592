import type { ClipboardEvent } from 'react'

/** What a mail or a document knows, too. All else has only a look or a place here. */
const PLAIN_ELEMENTS =
  'p, h3, ul, ol, li, blockquote, pre, code, table, thead, tbody, tr, th, td, strong, em, del, a, br, hr, div'

/** What is selected goes as what it is, without how it looks here. */
export function copyPlain(event: ClipboardEvent<HTMLElement>): void {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || (event.target as Element).closest('input, textarea')) return
  const range = selection.getRangeAt(0)
  const { commonAncestorContainer: around } = range
  // Cells without their table, and lines of code without their block, would run into each other.
  const whole = around instanceof Element ? (around.closest('table, pre') ?? around) : around
  const copy = document.createElement('div')
  addPlain(copy, whole, range)
  event.clipboardData.setData('text/html', copy.innerHTML)
  event.clipboardData.setData('text/plain', selection.toString())
  event.preventDefault()
}

function addPlain(to: Element, node: Node, range: Range): void {
  if (!range.intersectsNode(node)) return
  if (node instanceof Text) addText(to, node, range)
  if (!(node instanceof Element)) return
  const isKept = node.matches(PLAIN_ELEMENTS)
  const copy = isKept ? document.createElement(node.localName) : to
  for (const child of node.childNodes) addPlain(copy, child, range)
  if (node instanceof HTMLAnchorElement) copy.setAttribute('href', node.href)
  if (isKept && (copy.hasChildNodes() || node.matches('br, hr, td, th'))) to.append(copy)
}

function addText(to: Element, node: Text, range: Range): void {
  const { userSelect, whiteSpaceCollapse } = getComputedStyle(node.parentElement!)
  if (userSelect === 'none') return
  const start = node === range.startContainer ? range.startOffset : 0
  const end = node === range.endContainer ? range.endOffset : node.length
  const text = node.data.slice(start, end)
  const lines =
    whiteSpaceCollapse === 'collapse' || node.parentElement!.closest('pre') ? [text] : text.split('\n')
  for (const [index, line] of lines.entries()) {
    if (index > 0) to.append(document.createElement('br'))
    if (line) to.append(line)
  }
}

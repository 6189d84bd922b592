import type { ClipboardEvent } from 'react'
import { withFoldedLines } from '../markdown/folded-lines'

/** What a mail or a document knows, too. All else has only a look or a place here. */
const PLAIN_ELEMENTS =
  'p, h3, ul, ol, li, blockquote, pre, code, table, thead, tbody, tr, th, td, strong, em, del, a, br, hr, div'

/** What is selected goes as what it is, without how it looks here. */
export function copyPlain(event: ClipboardEvent<HTMLElement>): void {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || (event.target as Element).closest('input, textarea')) return
  const range = selection.getRangeAt(0)
  const copy = document.createElement('div')
  const text = withFoldedLines(range, () => {
    addSelected(copy, range, selection.toString())
    return selection.toString()
  })
  event.clipboardData.setData('text/html', copy.innerHTML)
  event.clipboardData.setData('text/plain', text)
  event.preventDefault()
}

function addSelected(to: Element, range: Range, text: string): void {
  const { commonAncestorContainer: around } = range
  const element = around instanceof Element ? around : null
  const lines = (element ?? around.parentElement!).closest('pre')
  if (lines && !text.trim().includes('\n')) to.append(text)
  // Cells without their table, and lines of code without their block, would run into each other.
  else addPlain(to, lines ?? element?.closest('table') ?? around, range)
}

function addPlain(to: Element, node: Node, range: Range): void {
  if (!range.intersectsNode(node)) return
  if (node instanceof Text) addText(to, node, range)
  if (!(node instanceof Element)) return
  const isKept = node.matches(PLAIN_ELEMENTS)
  const copy = isKept ? document.createElement(node.localName) : to
  for (const child of node.childNodes) addPlain(copy, child, range)
  if (node instanceof HTMLAnchorElement) copy.setAttribute('href', node.href)
  if (!isKept || !(copy.hasChildNodes() || node.matches('br, hr, td, th'))) return
  if (node instanceof HTMLLIElement) addSign(node, copy, to)
  to.append(copy)
}

/** A task keeps its box, and the first step of a list its number. */
function addSign(item: Element, copy: Element, list: Element): void {
  const box = item.querySelector(':scope > [role="checkbox"]')
  if (box) copy.prepend(box.ariaChecked === 'true' ? '☑ ' : '☐ ')
  const steps = item.parentElement
  if (!(steps instanceof HTMLOListElement) || list.localName !== 'ol' || list.hasChildNodes()) return
  const number = steps.start + [...steps.children].indexOf(item)
  if (number !== 1) list.setAttribute('start', String(number))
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

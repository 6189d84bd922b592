/*
 * Turns Markdown into bare text by parsing it once and reducing each block and inline node to a
 * string. At the top and in quotes, a blank line parts the blocks and empty ones drop out; blocks
 * below a list item take the same walk but are joined by single line breaks and indented.
 */
import { parseMarkdown } from './blocks'
import type { Block, InlineNode, List } from './tree'

/** What an answer says, without the marks: for a mail, a form, a shell. */
export const plainText = (markdown: string): string => blocksText(parseMarkdown(markdown))

const blocksText = (blocks: readonly Block[]): string =>
  blocks
    .map(blockText)
    .filter(text => text !== '')
    .join('\n\n')

function blockText(block: Block): string {
  switch (block.type) {
    case 'heading':
      return inlineText(block.content)
    case 'paragraph':
      return block.lines.map(inlineText).join('\n')
    case 'blockquote':
      return blocksText(block.blocks)
    case 'list':
      return listText(block)
    case 'table':
      return [block.header, ...block.rows].map(row => row.map(inlineText).join('\t')).join('\n')
    case 'code':
    case 'math':
      return block.value
    // The empty string makes `blocksText` drop the rule, so no double gap remains.
    case 'hr':
      return ''
  }
}

function listText({ ordered, start = 1, items }: List): string {
  return items
    .map(({ content, checked, blocks = [] }, index) => {
      // Numbers are counted on from `start`, whatever the source said: a list from 3 gives 3, 4,
      // 5.
      const mark = ordered ? `${start + index}. ` : '- '
      const box = checked === undefined ? '' : checked ? '[x] ' : '[ ] '
      // Indents by the width of the mark, four spaces under `10. `; the lookahead leaves empty
      // lines without trailing spaces.
      const below = blocks
        .map(blockText)
        .join('\n')
        .replace(/^(?=.)/gm, ' '.repeat(mark.length))
      return `${mark}${box}${inlineText(content)}${below && `\n${below}`}`
    })
    .join('\n')
}

const inlineText = (nodes: readonly InlineNode[]): string =>
  nodes
    .map(node => {
      if (node.type === 'text' || node.type === 'code' || node.type === 'math') return node.value
      if (node.type === 'image') return node.alt
      const words = inlineText(node.children)
      return node.type === 'link' && hasOtherAddress(node.href, words) ? `${words} (${node.href})` : words
    })
    .join('')

/** Only web addresses lead anywhere for whoever reads the text elsewhere. */
const hasOtherAddress = (href: string, words: string) =>
  /^https?:/i.test(href) && words !== href && `https://${words}` !== href && `http://${words}` !== href

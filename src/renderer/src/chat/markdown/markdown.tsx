/*
 * Turns markdown text into React elements. The text is parsed into a tree of blocks, and drawing
 * walks down that tree: quotes and list items can hold further blocks, and inline nodes nest as
 * well. A flag travels down the inline nodes and is switched off inside links, so that nothing
 * pressable is drawn within something pressable. What code and file nodes become also depends on
 * the chat's actions: without these, a file path or session link in code is drawn as plain code.
 */
import { Check } from 'lucide-react'
import { memo, type ReactElement, useMemo } from 'react'
import { parseMarkdown } from '../../../../shared/markdown/blocks'
import type { Block, Cell, InlineNode, List as ListBlock, ListItem } from '../../../../shared/markdown/tree'
import { codeIsSessionLink } from '../../../../shared/organisation/session-links'
import { codeIsFilePath } from '../../../../shared/text/file-paths'
import { classes } from '../../ui/classes'
import { Prose } from '../../ui/text'
import { useChatActions } from './chat-actions'
import { FencedCode } from './code-block'
import { inOrder } from './in-order'
import { ChatLink, FilePathLink, LinkedText, SessionLinkButton, WebLink, withWholeOptions } from './links'
import './markdown.css'

interface MarkdownProps {
  text: string
  /** "chat-md-small" for notes, "chat-md-commentary" for what an agent says while it works. */
  className?: string
}

/** A text as an agent wrote it. Whatever it holds, it is drawn as text: no page markup, no pictures. */
export const Markdown = memo(function Markdown({ text, className }: MarkdownProps) {
  // Parsing depends on the text alone, so a new className redraws the same blocks without parsing
  // again.
  const blocks = useMemo(() => parseMarkdown(text), [text])
  return (
    <Prose className={classes('chat-md', className)}>
      <Blocks blocks={blocks} />
    </Prose>
  )
})

const Blocks = ({ blocks }: { blocks: readonly Block[] }) => inOrder(blocks, drawBlock)

/**
 * There is no default case: under strict null checks, a block type added to the union without a
 * case here fails to compile.
 */
function drawBlock(block: Block): ReactElement {
  switch (block.type) {
    case 'heading':
      // The element is h3 at any level; the level shows in the class alone, so level 1 gives
      // "chat-md-h chat-md-h1".
      return (
        <h3 className={`chat-md-h chat-md-h${block.level}`}>
          <Inline nodes={block.content} />
        </h3>
      )
    case 'paragraph':
      // A break goes before each line but the first, so three lines get two breaks and a single
      // line gets none.
      return (
        <p>
          {inOrder(block.lines, (line, index) => (
            <>
              {index > 0 && <br />}
              <Inline nodes={line} />
            </>
          ))}
        </p>
      )
    case 'list':
      return <List list={block} />
    case 'blockquote':
      return (
        <blockquote>
          <Blocks blocks={block.blocks} />
        </blockquote>
      )
    case 'code':
      return <FencedCode word={block.language} code={block.value} />
    case 'math':
      return <FencedCode word="math" code={block.value} />
    case 'hr':
      return <hr />
    case 'table':
      return <Table {...block} />
  }
}

export function List({ list }: { list: ListBlock }) {
  const items = inOrder(list.items, item => <Item item={item} />)
  return list.ordered ? (
    <ol className="chat-md-list" start={list.start}>
      {items}
    </ol>
  ) : (
    <ul className="chat-md-list">{items}</ul>
  )
}

/**
 * There are three states: undefined is an ordinary item without a box, false an empty box, true a
 * box with the check in it.
 */
const Item = ({ item: { content, checked, blocks } }: { item: ListItem }) => (
  // Its sign stands where its language begins.
  <li className={checked === undefined ? undefined : 'chat-md-task'} dir="auto">
    {checked !== undefined && (
      // biome-ignore lint/a11y/useSemanticElements: it only shows what the text says
      // biome-ignore lint/a11y/useFocusableInteractive: likewise
      <span role="checkbox" aria-checked={checked} aria-disabled className="chat-md-check">
        {checked && <Check size={12} strokeWidth={3} />}
      </span>
    )}
    <Inline nodes={content} />
    {blocks && <Blocks blocks={blocks} />}
  </li>
)

function Table({ header, rows }: { header: Cell[]; rows: Cell[][] }) {
  // A column counts as numeric if it is not the first and all its cells are numbers. The test for
  // rows is needed because every() is true of an empty list. A row that is too short yields
  // undefined, which is no number, so it makes the whole column plain. Where the result is false,
  // the cells get undefined instead, which leaves the attribute out; React would write false as
  // "false".
  const hasNumbers = header.map(
    (_, column) => column > 0 && rows.length > 0 && rows.every(row => isNumber(row[column])),
  )
  return (
    <div className="chat-md-table-wrap">
      <table>
        <thead>
          <tr>
            {inOrder(header, (cell, column) => (
              <th data-number={hasNumbers[column] || undefined}>
                <Inline nodes={cell} />
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {inOrder(rows, row => (
            <tr>
              {inOrder(row, (cell, column) => (
                <td data-number={hasNumbers[column] || undefined}>
                  <Inline nodes={cell} />
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

/** Possibly with a sign before it and a unit behind it. */
const NUMBER = /^[^\p{L}\d\s]{0,2}\d[\d.,]*\s?(?:%|\p{L}{1,3})?$/u

/**
 * The cell has to be a single text node, so a bold number does not count. "-3.5 ms" and "1,200"
 * pass; "12 items" fails, as a unit has at most three letters, and so does "2024-01".
 */
const isNumber = (cell: Cell | undefined) =>
  cell?.length === 1 && cell[0]!.type === 'text' && NUMBER.test(cell[0]!.value)

interface InlineProps {
  nodes: readonly InlineNode[]
  /** Inside a link, nothing else can be pressed. */
  interactive?: boolean
}

export const Inline = ({ nodes, interactive = true }: InlineProps) =>
  inOrder(nodes, node => drawNode(node, interactive))

/**
 * Without interactive, text and code come out bare, with no search for links in them.
 */
function drawNode(node: InlineNode, interactive: boolean): ReactElement | string {
  switch (node.type) {
    case 'text':
      return interactive ? <LinkedText text={node.value} /> : node.value
    case 'code':
      return interactive ? <InlineCode code={node.value} /> : <code>{node.value}</code>
    case 'math':
      // Formulas are not typeset: the delimiters are put back around the source, so x becomes $x$
      // or \(x\).
      return node.dollar ? `$${node.value}$` : `\\(${node.value}\\)`
    case 'link': {
      // The words are drawn without links of their own, since HTML forbids a link inside a link.
      // If this node itself stands in a link, the words are all that is left of it.
      const words = <Inline nodes={node.children} interactive={false} />
      return interactive ? <WebLink href={node.href}>{words}</WebLink> : words
    }
    case 'file':
      return <FileNode path={node.path} interactive={interactive} words={node.children} />
    case 'image':
      return <Inline nodes={node.fallback} interactive={interactive} />
    case 'strong':
    case 'em':
    case 'del': {
      // The node types are also the HTML tag names. The capital matters: JSX would take a
      // lower-case name for a literal tag, not for this variable.
      const Format = node.type
      return (
        <Format>
          <Inline nodes={node.children} interactive={interactive} />
        </Format>
      )
    }
  }
}

/**
 * The first match wins: session link, file path, web address, then plain code. The first two need
 * an action to open them; a web address works without any.
 */
function InlineCode({ code }: { code: string }) {
  const actions = useChatActions()
  if (actions?.openSessionLink && codeIsSessionLink(code)) {
    return <SessionLinkButton isCode uri={code.trim()} onOpen={actions.openSessionLink} />
  }
  if (actions?.canOpenPaths && codeIsFilePath(code)) {
    return <FilePathLink isCode path={code} title={actions.openTitle(code)} onOpen={actions.openPath} />
  }
  // The code must be one address from end to end; a command with an address in it stays code.
  if (/^https?:\/\/\S+$/i.test(code)) {
    return (
      <WebLink href={code} className="chat-md-code-link">
        <code>{code}</code>
      </WebLink>
    )
  }
  return <code>{withWholeOptions(code)}</code>
}

function FileNode({ path, words, interactive }: { path: string; words: InlineNode[]; interactive: boolean }) {
  const actions = useChatActions()
  const shown = <Inline nodes={words} interactive={false} />
  if (interactive && actions?.canOpenPaths) {
    return (
      <ChatLink title={actions.openTitle(path)} onOpen={mode => actions.openPath(path, mode)}>
        {shown}
      </ChatLink>
    )
  }
  // Where the path can't be opened, it is spelled out behind the words, as in "the notes
  // (docs/a.md)"; otherwise the reader would not learn it.
  return (
    <>
      {shown} (<code>{path}</code>)
    </>
  )
}

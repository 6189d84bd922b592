import { parseMarkdown } from '../markdown/blocks'
import type { Block, InlineNode } from '../markdown/tree'
import { codeIsSessionLink, splitSessionLinks } from '../organisation/session-links'
import {
  codeIsFilePath,
  FILE_LINK_COUNT,
  FILE_LINK_LIMIT,
  fileLineTarget,
  resolveChatPath,
  splitFilePaths,
  withoutMention,
} from '../text/file-paths'
import { splitAppAttachments } from './file-mentions'
import { foldUserMessage } from './folded-message'
import { todoSnapshot } from './todos'
import { readToolInput, toolFile } from './tool-input'
import type { ConversationTurn, ToolPart, TurnPart } from './turns'

/** The files that a part names as the chat shows it, as they are written there. They stay known with the part. */
export function targetsIn(part: TurnPart, role: ConversationTurn['role']): ReadonlySet<string> {
  const known = foundTargets.get(part)
  if (known) return known
  const targets = new Set<string>()
  addPart(targets, part, role)
  foundTargets.set(part, targets)
  return targets
}

const foundTargets = new WeakMap<TurnPart, ReadonlySet<string>>()

/** The absolute paths of files that targets mean. */
export function resolveTargets(targets: Iterable<string>, cwd?: string, home?: string): Set<string> {
  const paths = new Set<string>()
  for (const target of targets) {
    // Which of the two a chat opens follows from the folders that exist.
    for (const file of new Set([target, withoutMention(target)])) {
      const path = resolveChatPath(fileLineTarget(file).path, cwd, home)
      if (path.startsWith('/')) paths.add(path)
    }
  }
  return paths
}

/** The absolute paths of all files that the turns show as links. */
export function mentionedPaths(turns: readonly ConversationTurn[], cwd?: string, home?: string): Set<string> {
  return resolveTargets(
    turns.flatMap(({ parts, role }) => parts.flatMap(part => [...targetsIn(part, role)])),
    cwd,
    home,
  )
}

/** The paths in running text, as the chat makes links of them: all, or none of a text that is too long or too full. */
export function addLinkedText(targets: Set<string>, text: string): void {
  const pieces = text.includes('orvane://') ? splitSessionLinks(text) : [text]
  for (const piece of pieces) {
    if (typeof piece !== 'string' || piece.length > FILE_LINK_LIMIT) continue
    const paths = splitFilePaths(piece).flatMap(part => (typeof part === 'string' ? [] : part.path))
    if (paths.length <= FILE_LINK_COUNT) for (const path of paths) targets.add(path)
  }
}

function addPart(targets: Set<string>, part: TurnPart, role: ConversationTurn['role']): void {
  const isPerson = role === 'user'
  if (part.kind === 'task_result') for (const { result } of part.tasks) addMarkdown(targets, result)
  else if (part.kind === 'text' && isPerson) addMessage(targets, part.text)
  else if (part.kind === 'text') addMarkdown(targets, part.text)
  else if (part.kind === 'tool' && !isPerson) addTool(targets, part)
  else if (part.kind === 'notice' && !isPerson) addLinkedText(targets, part.text)
  else if (part.kind === 'notice' || (part.kind === 'compact' && isPerson)) addMarkdown(targets, part.text)
}

/** Also the part that is shown of a long message: cut off there, a path can be another one. */
function addMessage(targets: Set<string>, text: string): void {
  for (const shown of [text, foldUserMessage(text)?.head ?? '']) {
    for (const piece of splitAppAttachments(shown)) {
      if (typeof piece === 'string') addLinkedText(targets, piece)
      else targets.add(piece.path)
    }
  }
}

function addTool(targets: Set<string>, part: ToolPart): void {
  if (todoSnapshot(part)) return
  const file = toolFile(part.name, readToolInput(part))
  if (file !== null) targets.add(file)
  addLinkedText(targets, part.output)
}

function addMarkdown(targets: Set<string>, text: string): void {
  addBlocks(targets, parseMarkdown(text))
}

function addBlocks(targets: Set<string>, blocks: readonly Block[]): void {
  for (const block of blocks) {
    if (block.type === 'heading') addInline(targets, block.content)
    else if (block.type === 'paragraph') for (const line of block.lines) addInline(targets, line)
    else if (block.type === 'blockquote') addBlocks(targets, block.blocks)
    else if (block.type === 'table')
      for (const cell of [block.header, ...block.rows].flat()) addInline(targets, cell)
    else if (block.type === 'list') {
      for (const { content, blocks = [] } of block.items) {
        addInline(targets, content)
        addBlocks(targets, blocks)
      }
    }
  }
}

function addInline(targets: Set<string>, nodes: readonly InlineNode[]): void {
  for (const node of nodes) {
    if (node.type === 'text') addLinkedText(targets, node.value)
    else if (node.type === 'file') targets.add(node.path)
    else if (node.type === 'image') addInline(targets, node.fallback)
    else if (node.type === 'strong' || node.type === 'em' || node.type === 'del')
      addInline(targets, node.children)
    else if (node.type === 'code' && !codeIsSessionLink(node.value) && codeIsFilePath(node.value)) {
      targets.add(node.value)
    }
  }
}

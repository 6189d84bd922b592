import { createLowlight } from 'lowlight'
import { LANGUAGES, type LanguageName, languageForWord } from './languages'

/** What a word of code can be. It is stored as its place in this list; 0 is anything else. */
const COLOUR_ROLES = [
  null,
  'keyword',
  'string',
  'number',
  'comment',
  'function',
  'type',
  'variable',
  'meta',
  'inserted',
  'deleted',
] as const

type ColourRole = (typeof COLOUR_ROLES)[number]

/** The roles of the highlighter's classes. The others say nothing about colour. */
const CLASS_ROLES: Readonly<Record<string, ColourRole>> = {
  keyword: 'keyword',
  literal: 'keyword',
  string: 'string',
  regexp: 'string',
  char: 'string',
  code: 'string',
  number: 'number',
  comment: 'comment',
  quote: 'comment',
  doctag: 'comment',
  title: 'function',
  function_: 'function',
  section: 'function',
  class_: 'type',
  type: 'type',
  built_in: 'type',
  name: 'type',
  'selector-tag': 'type',
  'selector-id': 'type',
  'selector-class': 'type',
  'selector-attr': 'type',
  'selector-pseudo': 'type',
  variable: 'variable',
  'template-variable': 'variable',
  property: 'variable',
  attr: 'variable',
  attribute: 'variable',
  link: 'variable',
  meta: 'meta',
  addition: 'inserted',
  deletion: 'deleted',
  // Code inside a string is code again.
  subst: null,
}

interface CodePiece {
  text: string
  role: ColourRole
}

/** An empty line has no pieces. */
export type CodeLine = readonly CodePiece[]

/** Longer texts would hold up the page; they stay plain. */
const SYNC_LIMIT = 8 * 1024
/** The grammar of Markdown looks for the ends of links from each bracket of a line again: longer lines take seconds. */
const MARKDOWN_LINE_LIMIT = 2000
/** Beyond it, lines are no elements of their own. */
export const LINE_ELEMENT_LIMIT = 20_000

export function countLines(text: string): number {
  let count = 1
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++
  return count
}

export const isTooLong = (code: string, language: LanguageName) =>
  code.length > SYNC_LIMIT ||
  countLines(code) > LINE_ELEMENT_LIMIT ||
  (language === 'markdown' && code.split('\n').some(line => line.length > MARKDOWN_LINE_LIMIT))

export const plainLines = (code: string): CodeLine[] =>
  code.split('\n').map(text => (text === '' ? [] : [{ text, role: null }]))

let latest: { code: string; language: LanguageName; lines: CodeLine[] } | undefined

export function colouredLines(code: string, language: LanguageName): CodeLine[] {
  if (latest?.code !== code || latest.language !== language) {
    latest = { code, language, lines: readLines(code, language) }
  }
  return latest.lines
}

/** Made ready when the first code is shown. */
let highlighter: ReturnType<typeof createLowlight> | undefined

/** Some grammars hold others, such as scripts in a page, and know them by these names. */
const NAMES_IN_GRAMMARS = ['xml', 'javascript', 'bash']

function makeHighlighter() {
  const made = createLowlight()
  for (const [name, { grammar }] of Object.entries(LANGUAGES)) made.register(name, grammar)
  for (const name of NAMES_IN_GRAMMARS) made.register(name, LANGUAGES[languageForWord(name)!].grammar)
  return made
}

function readLines(code: string, language: LanguageName): CodeLine[] {
  try {
    highlighter ??= makeHighlighter()
    return cutIntoLines(code, runsOf(highlighter.highlight(language, code).children))
  } catch (error) {
    console.warn('[code] Could not colour', language, error)
    return plainLines(code)
  }
}

type Node = ReturnType<ReturnType<typeof createLowlight>['highlight']>['children'][number]

/** How long each stretch of one role is, and which role it is. */
export interface Runs {
  lengths: Uint32Array
  roles: Uint8Array
}

export function runsOf(nodes: readonly Node[]): Runs {
  const lengths: number[] = []
  const roles: number[] = []
  const walk = (node: Node, role: number) => {
    if (node.type === 'text' && node.value !== '') {
      if (roles.at(-1) === role) lengths[lengths.length - 1]! += node.value.length
      else {
        lengths.push(node.value.length)
        roles.push(role)
      }
    } else if (node.type === 'element') {
      const own = roleOf(node.properties.className as string[])
      for (const child of node.children) walk(child, own ?? role)
    }
  }
  for (const node of nodes) walk(node, 0)
  return { lengths: Uint32Array.from(lengths), roles: Uint8Array.from(roles) }
}

/** Undefined when the classes say nothing; of several, the last says most. */
function roleOf(classNames: readonly string[]): number | undefined {
  const known = classNames
    .map(name => name.replace(/^hljs-/, ''))
    .findLast(name => Object.hasOwn(CLASS_ROLES, name))
  return known === undefined ? undefined : COLOUR_ROLES.indexOf(CLASS_ROLES[known]!)
}

export function cutIntoLines(code: string, { lengths, roles }: Runs): CodeLine[] {
  const lines: CodePiece[][] = [[]]
  const add = (text: string, role: ColourRole) => {
    text.split('\n').forEach((piece, index) => {
      if (index > 0) lines.push([])
      if (piece !== '') lines.at(-1)!.push({ text: piece, role })
    })
  }
  let end = 0
  lengths.forEach((length, index) => {
    add(code.slice(end, end + length), COLOUR_ROLES[roles[index]!]!)
    end += length
  })
  add(code.slice(end), null)
  return lines
}

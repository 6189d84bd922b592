/*
 * Turns a line of chat text into nodes for text, code, formulas, links, files, images and
 * emphasis. A reader walks the source once from left to right and asks at each place whether a
 * token begins there; what belongs to no token is gathered into text nodes. Words inside a format
 * or a link's label are parsed again by a reader of their own. The searches for closing marks
 * remember their last result, which holds only as long as the places they start from never go
 * back.
 */
import {
  codexFileCitation,
  fileUriPath,
  markdownFileTarget,
  safeMarkdownHref,
  trimUrl,
  webLikeHref,
} from './link-targets'
import type { InlineNode } from './tree'

/**
 * Formats can nest without end in hostile or broken text. Text below 16 formats is still read; one
 * level further in, it stays plain, which bounds the recursion.
 */
const MAX_INLINE_DEPTH = 16

/**
 * Reads the text of one line. Without links, addresses stay text: such are the words inside a link. The depth counts the
 * formats around the text.
 */
export function parseInline(source: string, links = true, depth = 0): InlineNode[] {
  // Without this, the reader would answer with one empty text node, as it does for a line without
  // tokens.
  if (source === '') return []
  return depth > MAX_INLINE_DEPTH ? [text(source)] : new InlineReader(source, links, depth).read()
}

interface Token {
  /** Null leaves the token as it stands. */
  node: InlineNode | null
  /**
   * The first place behind the token, where reading goes on.
   */
  end: number
  /** Where the text behind it begins, when that is earlier: at the full stop behind an address. */
  rest?: number
}

/**
 * What ends a token. A search for one goes on where the last search for it ended, so a line full of beginnings without
 * an end is read once for each of these, not once for each beginning.
 */
const CLOSERS = {
  line: /\n/g,
  code: /`/g,
  formula: /\\\)/g,
  dollar: /\$/g,
  label: /\]/g,
  target: /[\s)]/g,
  citation: /\}/g,
  address: /[\s<>]/g,
  strike: /~/g,
  underscore: /(?<=\S)_(?![\p{L}\p{N}\p{M}_/]|\.\w)/gu,
  underscores: /(?<=\S)__(?![\p{L}\p{N}\p{M}_/]|\.\w)/gu,
}

/**
 * Sticky, like the other patterns given to matchAt. The lookbehind keeps underscores inside names
 * and paths from opening anything, and the next character may not be a second underscore.
 */
const UNDERSCORE = /(?<![\p{L}\p{N}\p{M}_/.])_(?=[^\s_])/uy
const UNDERSCORES = /(?<![\p{L}\p{N}\p{M}_/.])__(?=\S)/uy
/** What programs call so, in running text. */
const SPECIAL_NAME =
  /__(?:all|call|class|dict|doc|enter|exit|file|future|getattr|getitem|init|iter|len|main|mocks|name|new|next|post_init|proto|pycache|repr|slots|str|tests|version)__(?![\w_])/y
const CITATION = /:codex-file-citation\{(?:[ \t]*[a-z_]+="(?:[^"\\\r\n]|\\[^\r\n])*")+[ \t]*\}/y
/**
 * Blanks, double quotes, angle brackets, backticks and characters beyond ASCII end the address.
 */
const FILE_URL = /file:\/\/\/[!#-;=?-_a-~]+/y
const WEB_URL = /https?:\/\/[!-;=?-~]+/y
const WWW = /(?<![\w.@/-])www\.[!-;=?-~]+/y
/** "$5 for a $10 book" holds no formula. */
const MONEY = /^\d[\d.,]*\s+\p{L}/u

/** What an address may hold in pairs, and what ends it. */
const ADDRESS_BRACKETS = /[()\s]/g

/** Asterisks, and the code in which they mean nothing. */
const STARS = /`[^`\n]+`|\*+/g

/**
 * Asterisks also stand in patterns, paths, products, pointers and schedules. Whoever copies these needs every one of them, so
 * a pair counts only where it could hardly be anything else.
 */
const STARRED = {
  1: {
    opening: /(?<![/.=\w)\]}])\*(?=[^\s/,;:)\]}|*-])(?!\.\S)|(?<=[\w)\]}])\*(?=[^\s\0-\x7f])/y,
    closing: /(?<=[^\s([{/])\*(?![\w/*]|\.\w)/y,
  },
  2: {
    opening: /(?<![/\w)\]}])\*\*(?=[^\s,;)\]}])|(?<=[\w)\]}])\*\*(?=[^\s\0-\x7f])/y,
    closing: /(?<=[^\s([{])\*\*(?![\w/])|(?<=[:.!?)])\*\*(?=\w)/y,
  },
  3: {
    opening: /(?<![/.=\w)\]}])\*{3}(?=[^\s,;)\]}*])/y,
    closing: /(?<=[^\s([{])\*{3}(?![\w/*])/y,
  },
}

class InlineReader {
  private readonly nodes: InlineNode[] = []
  /**
   * The last place found for each kind of closer. Infinity is kept as well, so a search that found
   * nothing is not run again.
   */
  private readonly places: Partial<Record<keyof typeof CLOSERS, number>> = {}
  private stars: { at: number; length: number }[] | null = null
  /**
   * Index into the runs of asterisks; those before it lie behind the place being read.
   */
  private nextStar = 0
  private pairs: Map<number, number> | null = null

  constructor(
    private readonly source: string,
    private readonly links: boolean,
    private readonly depth: number,
  ) {}

  /**
   * Text is put out only when a token with a node is found. Until then textStart stays behind
   * while the reading place moves on, so neighbouring plain characters end up in one node.
   */
  read(): InlineNode[] {
    const { source, nodes } = this
    let textStart = 0
    for (let at = 0; at < source.length; ) {
      const token = this.tokenAt(at)
      if (token?.node) {
        // The "!" must still be in text that was not put out yet. It is then taken out of that
        // text: in "a![b](c)" the text node holds "a" alone.
        const isImage = source[at] === '[' && at > textStart && source[at - 1] === '!'
        const textEnd = isImage ? at - 1 : at
        if (textEnd > textStart) nodes.push(text(source.slice(textStart, textEnd)))
        nodes.push(isImage ? imageOf(source.slice(at, token.end), token.node) : token.node)
        // With an address that was trimmed, the trimmed end becomes the beginning of the next
        // text.
        textStart = token.rest ?? token.end
      }
      // A token without a node is passed over whole and stays in the text. Without a token,
      // reading goes on by one character.
      at = token?.end ?? at + 1
    }
    // Most lines hold nothing else, and an array that grows takes much more room.
    if (nodes.length === 0) return [text(source)]
    if (textStart < source.length) nodes.push(text(source.slice(textStart)))
    return nodes
  }

  private tokenAt(at: number): Token | null {
    const { source } = this
    switch (source.charCodeAt(at)) {
      case BACKTICK:
        return this.code(at)
      case COLON:
        return source.startsWith(':codex-file-citation{', at) ? this.citation(at) : null
      case BACKSLASH:
        return source[at + 1] === '(' ? this.formula(at) : null
      case DOLLAR:
        return this.dollarFormula(at)
      case BRACKET:
        return this.link(at)
      case LESS:
        return this.autolink(at)
      case LETTER_F:
        return source.startsWith('file:///', at) ? this.fileUrl(at) : null
      case LETTER_H:
        return source.startsWith('http', at) ? this.webUrl(at, WEB_URL, '') : null
      case LETTER_W:
        return source.startsWith('www.', at) ? this.webUrl(at, WWW, 'https://') : null
      case STAR:
        return this.starred(at)
      case LOW_LINE:
        return this.underscored(at)
      case TILDE:
        return source[at + 1] === '~' ? this.struck(at) : null
      default:
        return null
    }
  }

  /**
   * Empty code is none. In "``a``" the first backtick therefore stays text, the second one opens
   * the code "a", and the last is text again.
   */
  private code(at: number): Token | null {
    const end = this.closer('code', at + 1)
    return end > at + 1 && end < this.lineEnd(at)
      ? { node: { type: 'code', value: this.source.slice(at + 1, end) }, end: end + 1 }
      : null
  }

  private citation(at: number): Token | null {
    if (this.closer('citation', at) > this.lineEnd(at)) return null
    const token = matchAt(CITATION, this.source, at)
    if (token === null) return null
    // Inside a link's label the citation stays as written, but it is still passed over whole, so
    // nothing in its quotes is read as a format.
    const cited = this.links ? codexFileCitation(token) : null
    const node: InlineNode | null = cited && { type: 'file', path: cited.path, children: [text(cited.name)] }
    return { node, end: at + token.length }
  }

  private formula(at: number): Token | null {
    // Starts one character behind the opening mark, so a formula holds at least one: "\(x\)" gives
    // "x".
    const end = this.closer('formula', at + 3)
    return end < this.lineEnd(at)
      ? { node: { type: 'math', value: this.source.slice(at + 2, end) }, end: end + 2 }
      : null
  }

  private dollarFormula(at: number): Token | null {
    const { source } = this
    const end = this.closer('dollar', at + 1)
    // A backtick before the closing dollar sign means that code may begin there, and code goes
    // first.
    if (end > this.lineEnd(at) || end === at + 1 || this.closer('code', at + 1) < end) return null
    const isFormula =
      !/[A-Za-z0-9\\$]/.test(source[at - 1] ?? '') &&
      !/\s/.test(source[at + 1]!) &&
      !/[\s\\]/.test(source[end - 1]!) &&
      !/[A-Za-z0-9_${#@*(`]/.test(source[end + 1] ?? '')
    if (!isFormula) return null
    const value = source.slice(at + 1, end)
    // The number alone does not decide: "$5 apples$" is text because a blank and a letter follow
    // the digits, while "$5$" is a formula.
    return MONEY.test(value) ? null : { node: { type: 'math', value, dollar: true }, end: end + 1 }
  }

  private link(at: number): Token | null {
    const { source } = this
    // The label ends at the first "]", so it can't hold another link of this form.
    const labelEnd = this.closer('label', at + 1)
    if (labelEnd === at + 1 || labelEnd > this.lineEnd(at) || source[labelEnd + 1] !== '(') return null
    const start = labelEnd + 2
    // A bracket pair inside the address counts as part of it: "[x](a(b))" leads to "a(b)". Where
    // the opening bracket has no partner, the next blank or ")" decides, so "[x](a(b)" leads to
    // "a(b".
    const end = this.pairOf(start - 1) ?? this.closer('target', start)
    if (end === start || source[end] !== ')') return null
    const label = source.slice(at + 1, labelEnd)
    return { node: linkTo(source.slice(start, end), label, this.depth), end: end + 1 }
  }

  /** Where the bracket that opens here is closed, if no blank comes before that. */
  private pairOf(bracket: number): number | undefined {
    // Pairs are found for the whole source at the first link and then looked up. A blank forgets
    // all brackets still open, since an address can't reach across it.
    if (!this.pairs) {
      this.pairs = new Map()
      let open: number[] = []
      for (const { 0: found, index } of this.source.matchAll(ADDRESS_BRACKETS)) {
        if (found === '(') open.push(index)
        else if (found !== ')') open = []
        else if (open.length > 0) this.pairs.set(open.pop()!, index)
      }
    }
    return this.pairs.get(bracket)
  }

  private autolink(at: number): Token | null {
    const { source } = this
    const scheme = ['http://', 'https://'].find(scheme => source.startsWith(scheme, at + 1))
    if (!scheme) return null
    const end = this.closer('address', at + 1)
    // The search stops at a blank or at either angle bracket. Only ">" closes the address, and
    // something must follow the scheme.
    if (source[end] !== '>' || end === at + 1 + scheme.length) return null
    const href = source.slice(at + 1, end)
    return { node: this.links ? { type: 'link', href, children: [text(href)] } : null, end: end + 1 }
  }

  private fileUrl(at: number): Token | null {
    const token = matchAt(FILE_URL, this.source, at)
    if (token === null) return null
    const url = trimUrl(token)
    const path = this.links ? fileUriPath(url) : null
    const node: InlineNode | null = path === null ? null : { type: 'file', path, children: [text(url)] }
    // Reading goes on behind the whole match, though text begins where the trimmed address ends.
    // What was trimmed is thus never read as the beginning of a token.
    return { node, end: at + token.length, rest: at + url.length }
  }

  private webUrl(at: number, pattern: RegExp, scheme: string): Token | null {
    const token = matchAt(pattern, this.source, at)
    if (token === null) return null
    const url = trimUrl(token)
    const node: InlineNode | null = this.links
      ? { type: 'link', href: scheme + url, children: [text(url)] }
      : null
    return { node, end: at + token.length, rest: at + url.length }
  }

  private starred(at: number): Token | null {
    const { source } = this
    // Only the first asterisk of a run may open a format.
    if (source[at - 1] === '*') return null
    const width = source[at + 1] !== '*' ? 1 : source[at + 2] !== '*' ? 2 : 3
    const { opening, closing } = STARRED[width]
    if (matchAt(opening, source, at) === null) return null
    let stars = this.starsFrom(at + width)
    // What is strong may hold emphasis, and the other way round.
    let inner = 0
    // Passes over runs of the other width without moving nextStar, because those runs are still
    // needed if this attempt fails. In "**a *b* c**" two single asterisks are skipped before the
    // closing pair.
    while (stars?.length === 3 - width) stars = this.stars![this.nextStar + ++inner]
    if (!stars || stars.at > this.lineEnd(at)) return null
    // An odd number of skipped runs means that an inner format is still open, so a run of three
    // closes both. In "**a *b***" the run begins at 6, the inner format takes that asterisk, and
    // the outer one ends at 7.
    const endsBoth = inner % 2 === 1 && stars.length === 3
    if (stars.length !== width && !endsBoth) return null
    const end = endsBoth ? stars.at + 3 - width : stars.at
    if (matchAt(closing, source, end) === null || this.isPattern(at, end, width)) return null
    if (width < 3) return this.format(width === 1 ? 'em' : 'strong', at, end, width)
    // Three asterisks give strong text within emphasis.
    const strong = this.format('strong', at, end, width)
    return { ...strong, node: { type: 'em', children: [strong.node!] } }
  }

  /** As in “**\/build/**” and "*test*". */
  private isPattern(at: number, end: number, width: number): boolean {
    const { source } = this
    if (width === 2) return source[at + 2] === '/' && source[end - 1] === '/'
    const before = source[at - 1]
    return (before === '"' || before === "'") && source[end + 1] === before
  }

  /** The next asterisks outside code. Places to search from never go back. */
  private starsFrom(from: number) {
    // Code is matched too, so that the asterisks in it are used up, and is then dropped from the
    // list.
    this.stars ??= [...this.source.matchAll(STARS)].flatMap(({ 0: found, index }) =>
      found[0] === '*' ? { at: index, length: found.length } : [],
    )
    while (this.nextStar < this.stars.length && this.stars[this.nextStar]!.at < from) this.nextStar++
    return this.stars[this.nextStar]
  }

  private struck(at: number): Token | null {
    const end = this.closer('strike', at + 2)
    // The first tilde found must begin the closing pair. A single one in between spoils it:
    // "~~a~b~~" stays text.
    const isPair = end > at + 2 && end < this.lineEnd(at) && this.source[end + 1] === '~'
    return isPair ? this.format('del', at, end, 2) : null
  }

  /** Only around whole words: names such as snake_case and __init__.py hold underscores of their own. */
  private underscored(at: number): Token | null {
    const { source } = this
    const special = matchAt(SPECIAL_NAME, source, at)
    // Passed over whole, so that "__init__" does not become a strong "init".
    if (special !== null) return { node: null, end: at + special.length }
    if (source[at + 1] === '_' && matchAt(UNDERSCORES, source, at) !== null) {
      const end = this.closer('underscores', at + 3)
      if (end < this.lineEnd(at)) return this.format('strong', at, end, 2)
    }
    if (matchAt(UNDERSCORE, source, at) === null) return null
    const end = this.closer('underscore', at + 2)
    return end < this.lineEnd(at) ? this.format('em', at, end, 1) : null
  }

  private format(type: 'strong' | 'em' | 'del', at: number, end: number, width: number): Token {
    const inner = this.source.slice(at + width, end)
    // A new reader gets the inner text alone, with places counted from its own beginning.
    const children = parseInline(inner, this.links, this.depth + 1)
    return { node: { type, children }, end: end + width }
  }

  private lineEnd(at: number): number {
    // Without a line break the closer is Infinity, and the end of the source takes its place. A
    // closer that was not found is then never before the line's end.
    return Math.min(this.closer('line', at), this.source.length)
  }

  /** Where a closer comes next; Infinity when there is none. Places to search from never go back. */
  private closer(kind: keyof typeof CLOSERS, from: number): number {
    const known = this.places[kind] ?? -1
    // The known place was the first one behind an earlier start, so it is still the first from
    // here on.
    if (known >= from) return known
    const pattern = CLOSERS[kind]
    // The patterns are shared by all readers and keep their lastIndex, so it is set before each
    // search.
    pattern.lastIndex = from
    const place = pattern.exec(this.source)?.index ?? Number.POSITIVE_INFINITY
    this.places[kind] = place
    return place
  }
}

/**
 * The names and the characters below must keep the same order, as they are matched by position.
 */
const [
  BACKTICK,
  COLON,
  BACKSLASH,
  DOLLAR,
  BRACKET,
  LESS,
  LETTER_F,
  LETTER_H,
  LETTER_W,
  STAR,
  LOW_LINE,
  TILDE,
] = [...'`:\\$[<fhw*_~'].map(character => character.charCodeAt(0))

const text = (value: string): InlineNode => ({ type: 'text', value })

/**
 * Expects a sticky pattern, which matches at this very place or not at all. It runs on the whole
 * source rather than a slice, because the lookbehinds need the characters before.
 */
function matchAt(pattern: RegExp, source: string, at: number): string | null {
  pattern.lastIndex = at
  return pattern.exec(source)?.[0] ?? null
}

function linkTo(target: string, label: string, depth: number): InlineNode {
  // A web target goes before a file. When the target is neither, only the label remains, as plain
  // text without formats.
  const href = safeMarkdownHref(target) ?? webLikeHref(target)
  const path = href === null ? markdownFileTarget(target) : null
  if (href === null && path === null) return text(label)
  // Addresses in the label stay text, so no link ends up within a link. The depth stays the same,
  // because a link is no format.
  const children = parseInline(label, false, depth)
  return href === null ? { type: 'file', path: path!, children } : { type: 'link', href, children }
}

function imageOf(link: string, node: InlineNode): InlineNode {
  // For "[a](b.png)" this gives "a" and "b.png". The label holds no "]", so the first "](" is the
  // one behind it.
  const [alt, src] = link.slice(1, -1).split('](') as [string, string]
  // The fallback is what would stand here if this were no image: the "!" and the link itself.
  return { type: 'image', alt, src, fallback: [text('!'), node] }
}

/** What `parseMarkdown` makes of a text. */
export type Block =
  | { type: 'heading'; level: number; content: InlineNode[] }
  /** Each line of the source is one on screen. */
  | { type: 'paragraph'; lines: InlineNode[][] }
  | List
  | { type: 'blockquote'; blocks: Block[] }
  /** The language is the word behind the opening fence, possibly empty. */
  | { type: 'code'; language: string; value: string }
  | { type: 'math'; value: string }
  | { type: 'hr' }
  /** Rows may have fewer or more cells than the header. */
  | { type: 'table'; header: Cell[]; rows: Cell[][] }

export interface List {
  type: 'list'
  ordered: boolean
  /** The first item's number, unless that is 1. */
  start?: number
  items: ListItem[]
}

export interface ListItem {
  content: InlineNode[]
  /** Only tasks have it. */
  checked?: boolean
  /** What stands below the item's own text. */
  blocks?: Block[]
}

export type Cell = InlineNode[]

export type InlineNode =
  | { type: 'text'; value: string }
  | { type: 'code'; value: string }
  /** With `dollar`, it stood between dollar signs, otherwise between "\(" and "\)". */
  | { type: 'math'; value: string; dollar?: true }
  | { type: 'strong' | 'em' | 'del'; children: InlineNode[] }
  /** The address begins with "http://", "https://" or "mailto:". */
  | { type: 'link'; href: string; children: InlineNode[] }
  /** A file on this machine; its path may end in a line. */
  | { type: 'file'; path: string; children: InlineNode[] }
  /** Pictures are never loaded: the fallback stands in their place. */
  | { type: 'image'; alt: string; src: string; fallback: InlineNode[] }

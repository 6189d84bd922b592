/** One piece of a shell command line. */
export interface CommandToken {
  /** The word with its quotes and escapes removed. */
  text: string
  /** The same characters as they stand in the line. */
  raw: string
  start: number
  /** Exclusive. */
  end: number
  /** "separator" ends one command and starts the next; "control" is any other operator. */
  kind: 'word' | 'separator' | 'control'
  /** Only the shell knows what this word becomes. */
  dynamic: boolean
}

interface LexResult {
  tokens: CommandToken[]
  /** False when the line cannot be read to its end; `tokens` then holds what came before. */
  complete: boolean
}

const MAX_NESTING = 16
const CONTROL_CHARACTER = /[\x00-\x08\x0a-\x1f]/
const OPERATOR = /[;&|<>]/

/** Splits a command line as far as needed to see which program it starts. It is no full shell grammar. */
export function lex(line: string): LexResult {
  const tokens: CommandToken[] = []
  if (CONTROL_CHARACTER.test(line)) return { tokens, complete: false }

  let at = 0
  while (at < line.length) {
    const character = line[at]!
    if (isBlank(character)) {
      at++
      continue
    }
    if (OPERATOR.test(character)) {
      const raw = line.startsWith('&&', at) ? '&&' : character
      const kind = raw === '&&' || raw === ';' ? 'separator' : 'control'
      tokens.push({ text: raw, raw, start: at, end: at + raw.length, kind, dynamic: false })
      at += raw.length
      continue
    }
    const word = readWord(line, at)
    if (!word) return { tokens, complete: false }
    tokens.push(word)
    at = word.end
  }
  return { tokens, complete: true }
}

/** The words of a line's last command, and where the first of them starts. */
export interface LastCommand {
  words: { text: string; raw: string }[]
  start: number
}

/** Null when the line cannot be read, ends in a separator, or its last command holds a pipe or redirection. */
export function lastCommandWords(line: string): LastCommand | null {
  const { tokens, complete } = lex(line)
  if (!complete) return null
  const command = tokens.slice(tokens.findLastIndex(token => token.kind === 'separator') + 1)
  if (command.length === 0 || command.some(token => token.kind !== 'word')) return null
  return { words: command.map(({ text, raw }) => ({ text, raw })), start: command[0]!.start }
}

function isBlank(character: string): boolean {
  return character === ' ' || character === '\t'
}

/** Null when the word has no end. */
function readWord(line: string, start: number): CommandToken | null {
  let text = ''
  let dynamic = false
  let at = start
  while (at < line.length) {
    const character = line[at]!
    if (isBlank(character) || OPERATOR.test(character)) break
    if (character === '\\') {
      if (at + 1 === line.length) return null
      text += line[at + 1]
      at += 2
    } else if (isQuote(character)) {
      const end = quoteEnd(line, at, 1)
      if (end === null) return null
      const quoted = line.slice(at + 1, end - 1)
      text += character === "'" ? quoted : quoted.replace(/\\([\\"$`])/g, '$1')
      dynamic ||= character === '`' || (character === '"' && /[$`]/.test(quoted))
      at = end
    } else if (line.startsWith('$(', at)) {
      const end = groupEnd(line, at, 1)
      if (end === null) return null
      text += line.slice(at, end)
      dynamic = true
      at = end
    } else {
      dynamic ||= character === '$'
      text += character
      at++
    }
  }
  return { text, raw: line.slice(start, at), start, end: at, kind: 'word', dynamic }
}

function isQuote(character: string): boolean {
  return character === "'" || character === '"' || character === '`'
}

/** Where the quoted part that opens at `open` is over, past its closing quote. */
function quoteEnd(line: string, open: number, depth: number): number | null {
  if (depth > MAX_NESTING) return null
  const quote = line[open]!
  let at = open + 1
  while (at < line.length) {
    if (line[at] === quote) return at + 1
    if (quote !== "'" && line[at] === '\\') {
      at += 2
    } else if (quote !== "'" && line.startsWith('$(', at)) {
      const end = groupEnd(line, at, depth + 1)
      if (end === null) return null
      at = end
    } else {
      at++
    }
  }
  return null
}

/** Where the "$(" group that opens at `open` is over, past its closing parenthesis. */
function groupEnd(line: string, open: number, depth: number): number | null {
  if (depth > MAX_NESTING) return null
  let parentheses = 1
  let at = open + 2
  while (at < line.length) {
    const character = line[at]!
    if (character === '\\') {
      at += 2
    } else if (isQuote(character)) {
      const end = quoteEnd(line, at, depth + 1)
      if (end === null) return null
      at = end
    } else {
      at++
      if (character === '(') parentheses++
      if (character === ')' && --parentheses === 0) return at
    }
  }
  return null
}

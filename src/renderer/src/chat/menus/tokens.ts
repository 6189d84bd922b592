import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import {
  REF_PATTERN,
  SESSION_LINK_HOST,
  SESSION_LINK_PROTOCOL,
} from '../../../../shared/organisation/session-links'
import { COMMAND_WORD, prefixOf } from './commands'
import { skillPrefix } from './trigger'

/** Words in a message that are more than words: a command that the agent runs, a session that is linked. */
interface TokenRange {
  start: number
  end: number
  kind: 'command' | 'session'
}

export interface TextPiece {
  text: string
  kind?: TokenRange['kind']
}

interface PieceOptions {
  /** Null paints no commands. */
  commands: readonly ChatCommand[] | null
  codex: boolean
  /** The name under which a session is mentioned. */
  sessionName(ref: string): string | null
}

export function composerPieces(text: string, { commands, codex, sessionName }: PieceOptions): TextPiece[] {
  const sessions = sessionRanges(text, sessionName)
  let next = 0
  const isFree = ({ start, end }: TokenRange) => {
    while (next < sessions.length && sessions[next]!.end <= start) next++
    return next === sessions.length || sessions[next]!.start >= end
  }
  const named = commands ? commandRanges(text, commands, codex).filter(isFree) : []
  return cutPieces(
    text,
    [...sessions, ...named].sort((a, b) => a.start - b.start),
  )
}

const MENTION = new RegExp(
  `\\(${SESSION_LINK_PROTOCOL}//${SESSION_LINK_HOST}/(${REF_PATTERN})\\)(?![A-Za-z0-9-])`,
  'g',
)

/** Links in parentheses, with the session's name where it stands before them. */
function sessionRanges(text: string, nameOf: (ref: string) => string | null): TokenRange[] {
  const ranges: TokenRange[] = []
  for (const { 0: link, 1: ref, index } of text.matchAll(MENTION)) {
    const name = nameOf(ref!.toLowerCase())
    const hasName = name !== null && text.slice(0, index).endsWith(`${name} `)
    const start = hasName ? index - name.length - 1 : index
    // A name may itself hold a link.
    while (ranges.length > 0 && ranges.at(-1)!.start >= start) ranges.pop()
    ranges.push({ start, end: index + link.length, kind: 'session' })
  }
  return ranges
}

/** The commands that the agent would run: any at the very start; elsewhere only skills and the person's own. */
function commandRanges(text: string, commands: readonly ChatCommand[], codex: boolean): TokenRange[] {
  const wordOf = (command: ChatCommand) => prefixOf(command) + command.name
  const atStart = new Set(commands.map(wordOf))
  const inside = new Set(
    commands
      .filter(command => command.source !== 'builtin' && prefixOf(command) === skillPrefix(codex))
      .map(wordOf),
  )
  const first = text.search(/\S/)
  const ranges: TokenRange[] = []
  for (const { 0: word, index: start } of text.matchAll(new RegExp(COMMAND_WORD, 'g'))) {
    if (inside.has(word) || (start === first && atStart.has(word))) {
      ranges.push({ start, end: start + word.length, kind: 'command' })
    }
  }
  return ranges
}

/** The text in pieces, in order; of ranges that overlap, the first counts. */
function cutPieces(text: string, ranges: readonly TokenRange[]): TextPiece[] {
  const pieces: TextPiece[] = []
  let end = 0
  for (const range of ranges) {
    if (range.start < end) continue
    if (range.start > end) pieces.push({ text: text.slice(end, range.start) })
    pieces.push({ text: text.slice(range.start, range.end), kind: range.kind })
    end = range.end
  }
  if (end < text.length) pieces.push({ text: text.slice(end) })
  return pieces
}

/*
 * Turns Markdown into a short plain quote. A turn's answer segments are joined with blank lines,
 * then firstParagraph walks the lines, skipping fenced code, table rows and rules, and plainText
 * strips the marks from what is left. threadQuote cuts the result to its limits, or says "(code)"
 * when a fence was all there was to quote.
 */
import { cutText } from '../text/clean-line'
import { turnSegments } from './part-kinds'
import type { ConversationTurn } from './turns'

const QUOTE_MAX_LINES = 3
const QUOTE_MAX_CHARS = 240
/** More of a line is not looked at: for its marks that takes ever longer. */
const LINE_MAX_CHARS = 5000

const FENCE = /^(`{3,}|~{3,})/
const TABLE_ROW = /^\|/
/**
 * Tested before plainText, which would take the first mark of "- - -" for a list bullet.
 */
const RULE = /^(?:-[ \t]*){3,}$|^(?:\*[ \t]*){3,}$|^(?:_[ \t]*){3,}$/

/** What a thread answers, in a few words. */
export function replyQuote(reply: ConversationTurn): string {
  const answers = turnSegments(reply.parts).filter(segment => segment.kind === 'answer')
  const texts = answers.flatMap(segment => segment.parts.map(part => (part.kind === 'text' ? part.text : '')))
  return threadQuote(texts.join('\n\n'))
}

/** The first paragraph of an answer as plain text. */
export function threadQuote(answer: string): string {
  const { lines, holdsCode } = firstParagraph(answer)
  if (lines.length === 0) return holdsCode ? '(code)' : ''
  const quote = lines.slice(0, QUOTE_MAX_LINES).join('\n')
  if (lines.length <= QUOTE_MAX_LINES && quote.length <= QUOTE_MAX_CHARS) return quote
  // One character less leaves room for the ellipsis, so a quote has at most 240.
  return `${cutText(quote, QUOTE_MAX_CHARS - 1).trimEnd()}…`
}

function firstParagraph(answer: string): { lines: string[]; holdsCode: boolean } {
  const lines: string[] = []
  let holdsCode = false
  let fence: string | null = null
  for (const line of answer.split(/\r?\n/).map(line => line.trim())) {
    // A fourth line is gathered but not shown: it tells threadQuote that the paragraph goes on.
    if (lines.length > QUOTE_MAX_LINES) break
    if (fence !== null) {
      if (closes(line, fence)) fence = null
      continue
    }
    fence = FENCE.exec(line)?.[1] ?? null
    if (fence !== null) {
      holdsCode = true
      continue
    }
    // Blank lines before the first text are passed over; later ones end the paragraph.
    if (line === '' && lines.length > 0) break
    if (TABLE_ROW.test(line) || RULE.test(line)) continue
    const text = plainText(cutText(line, LINE_MAX_CHARS))
    if (text !== '') lines.push(text)
  }
  return { lines, holdsCode }
}

/**
 * A fence closes only on its own character, at least as many times: "```" leaves "~~~" open.
 */
const closes = (line: string, fence: string) =>
  line.length >= fence.length && line === fence[0]!.repeat(line.length)

/** One line of Markdown without its marks. Code keeps what looks like marks in it. */
function plainText(line: string): string {
  const code: string[] = []
  // Code goes first, swapped for its index between null characters, and comes back last, so that
  // the mark patterns can't touch the asterisk in `*.ts`.
  const text = line
    .replace(/(`+)([^`]+)\1/g, (_, _marks, inner: string) => `\0${code.push(inner) - 1}\0`)
    .replace(/^#{1,6}\s+/, '')
    .replace(/\s+#+$/, '')
    .replace(/^(?:[-+*]|\d+[.)])\s+(?:\[[ xX]\]\s+)?/, '')
    .replace(/^>\s?/, '')
    .replace(/!?\[([^\]]*)\]\((?:[^()]|\([^()]*\))*\)/g, '$1')
    .replace(/\*\*|__|~~/g, '')
    .replace(/(^|[\s(])([*_])(?=\S)(.*?\S)\2(?=$|[\s).,!?:;])/g, '$1$3')
  return text.replace(/\0(\d+)\0/g, (_, index: string) => code[Number(index)]!).trim()
}

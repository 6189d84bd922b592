/*
 * Turns a dialog with Accept and Decline side by side on one row into a permission card. It works
 * from the bottom up: the last such row, the nearest header above it, then the rows between them
 * as question and context. The result is null as soon as one of these is missing or too far off.
 */
import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import { isBusyRow } from '../../agent-programs/screen/busy'
import { ENDS_ASKING, MCP_CHOICE, MCP_HEADER_END, MCP_HEADER_START, SEPARATOR } from './patterns'
import { CONTEXT_MAX_LINES, cutQuestion, joinRows, menuIsLast } from './rows'
import { sign } from './signature'

const PANEL_ROWS = 16
const HEADER_ROWS = 5
const ROWS_BELOW = 3

/** The dialog in which an MCP server asks something of the person through Claude Code. */
export function readMcpConfirm(region: readonly string[]): AgentPrompt | null {
  const rows = region.map(row => row.trim())
  const choiceRow = rows.findLastIndex(row => MCP_CHOICE.test(row))
  if (choiceRow < 0 || rows.length - 1 - choiceRow > ROWS_BELOW || !menuIsLast(region, choiceRow)) return null

  const top = rows.findLastIndex((row, index) => index < choiceRow && MCP_HEADER_START.test(row))
  if (top < 0 || choiceRow - top > PANEL_ROWS || region.slice(top).some(isBusyRow)) return null
  // The header may wrap, but its rows have to end before the choice row.
  const headerRows = rows.slice(top, Math.min(top + HEADER_ROWS, choiceRow))
  const headerEnd = headerRows.findIndex(row => MCP_HEADER_END.test(row))
  if (headerEnd < 0) return null

  const header = joinRows(headerRows.slice(0, headerEnd + 1))
  const panel = rows.slice(top + headerEnd + 1, choiceRow).filter(row => row !== '' && !SEPARATOR.test(row))
  const asked = panel.findLastIndex(row => ENDS_ASKING.test(row))
  // Without a question row the index is -1, so the header becomes the question and the whole panel
  // stays as context.
  const question = panel[asked] ?? header
  const context = [header, ...(asked < 0 ? panel : panel.slice(0, asked))].slice(0, CONTEXT_MAX_LINES)

  // Each group holds the highlight before its answer. If a form has it on a field instead, both
  // are undefined and the card isn't answerable.
  const [, accept, decline] = MCP_CHOICE.exec(rows[choiceRow]!)!
  const options: AgentPrompt['options'] = [
    { index: 0, number: null, label: 'Accept', selected: accept !== undefined },
    { index: 1, number: null, label: 'Decline', selected: decline !== undefined },
    { index: 2, number: null, label: 'Cancel', selected: false, escape: true },
  ]
  const labels = options.map(({ label }) => label)
  return {
    agent: 'claude',
    kind: 'permission',
    question: cutQuestion(question),
    context,
    options,
    multi: false,
    answerable: options.filter(option => option.selected).length === 1,
    signature: sign(['claude', 'mcp', question, context, labels]),
  }
}

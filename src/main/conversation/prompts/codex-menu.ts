import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import { endsInPanelKeys } from '../../agent-programs/screen/key-hints'
import { openedTitle } from '../../agent-programs/screen/opened'
import { isBlank, paragraphsOf, trimTrailingBlank } from '../../agent-programs/screen/text'
import { codexQuestionOption, scanOptions } from './option-scan'
import { CONTEXT_MAX_LINES, cleanRow, cutQuestion, joinRows } from './rows'
import { sign } from './signature'

/** The row of keys below the menus in which something is chosen with Enter. */
const MENU_KEYS = /^enter(?: to submit \| esc to cancel$|(?:\/esc)? (?:select|continue|confirm|default) ·)/i
/** Only before the conversation begins, and then the question stands alone on the screen. */
const START_KEYS = /\^c quit$/
const PLAN_QUESTION = /^Implement this plan\?$/
/** Stands above what an MCP server, or Codex on its behalf, wants to know. */
const FORM_HEADING = /^Field \d+\/\d+\b/

/**
 * A menu of Codex that has no words of a request or of the agent's own question. The chat answers whether a plan is to be
 * implemented and a tool may run; the others change settings, or something that only the terminal shows.
 */
export function readCodexMenu(screen: readonly string[]): AgentPrompt | null {
  const rows = trimTrailingBlank(screen.map(cleanRow))
  const keys = rows.pop()?.trim() ?? ''
  const { options: found, firstRow, lastRow } = scanOptions(rows)
  const isOpen = rows.slice(lastRow + 1).every(row => isBlank(row) || row.trim() === '↓')
  if (!MENU_KEYS.test(keys) || found.length === 0 || !isOpen) return null

  const above = paragraphsOf(rows.slice(0, firstRow).map(row => row.trim()))
  const form = above.findLastIndex(([row]) => FORM_HEADING.test(row!))
  const [asked = [], ...about] = START_KEYS.test(keys) ? above : above.slice(form < 0 ? -1 : form)
  const isForm = form >= 0
  const question = isForm ? joinRows(asked.slice(1)) : (asked[0] ?? '')
  const context = [...(isForm ? [] : asked.slice(1)), ...about.flat()].slice(0, CONTEXT_MAX_LINES)
  const options = found.map(codexQuestionOption)
  const labels = options.map(({ label }) => label)
  const selected = options.findIndex(option => option.selected)
  const kind = isForm || PLAN_QUESTION.test(question) ? 'permission' : 'menu'
  return {
    agent: 'codex',
    kind,
    question: cutQuestion(question),
    context,
    options,
    multi: false,
    answerable: kind === 'permission' && selected >= 0,
    signature: sign(['codex', 'menu', question, context, labels]),
  }
}

/** What somebody has opened in Codex, such as its status: only the terminal shows and closes it. */
export function readCodexPanel(screen: readonly string[]): AgentPrompt | null {
  const question = endsInPanelKeys(screen.filter(row => !isBlank(row))) ? openedTitle(screen, 'codex') : null
  if (question === null) return null
  return {
    agent: 'codex',
    kind: 'menu',
    question,
    context: [],
    options: [],
    multi: false,
    answerable: false,
    signature: sign(['codex', 'panel', question]),
  }
}

import type { TerminalScreen } from './terminal-screen'

/** What shells print when a command isn't complete yet. */
const CONTINUATION_PROMPTS = new Set([
  '>',
  'dquote>',
  'quote>',
  'cmdsubst>',
  'bquote>',
  'heredoc>',
  'pipe>',
  'then>',
  'else>',
  'for>',
  'while>',
  'function>',
  'do>',
  'case>',
])

/** Whether the shell waits for the rest of a command. A command typed now would become part of it. */
export function showsContinuationPrompt(screen: TerminalScreen): boolean {
  return CONTINUATION_PROMPTS.has(screen.textBeforeCursor().trim())
}

import { awaitsAnswer } from '../../../shared/commands/prompt'
import type { TerminalScreen } from '../screen/terminal-screen'

/** What zsh names before the ">" of a continuation prompt: the constructs that aren't closed yet. */
const OPEN_CONSTRUCTS = new Set([
  'dquote',
  'quote',
  'bquote',
  'cmdsubst',
  'mathsubst',
  'braceparam',
  'heredoc',
  'heredocd',
  'pipe',
  'errpipe',
  'cmdand',
  'cmdor',
  'if',
  'then',
  'elif',
  'elif-then',
  'else',
  'for',
  'foreach',
  'while',
  'until',
  'repeat',
  'select',
  'do',
  'case',
  'function',
  'subsh',
  'cursh',
  'array',
  'math',
  'cond',
  'always',
])
/** How prompts end that a shell without a line editor shows. */
const PLAIN_PROMPT = /[$#%❯]$/

/** Whether the shell waits for the rest of a command. A command typed now would become part of it. */
export function showsContinuationPrompt(screen: TerminalScreen): boolean {
  return isContinuationPrompt(screen.textBeforeCursor().trim())
}

function isContinuationPrompt(prompt: string): boolean {
  if (!prompt.endsWith('>')) return false
  const constructs = prompt.slice(0, -1).split(' ')
  return constructs.every(name => name === '' || OPEN_CONSTRUCTS.has(name))
}

/**
 * Whether a line that was typed stands behind a prompt at which a shell reads commands. Null while the line isn't on
 * the screen. `editing`: a line editor is at work, which a program that merely reads a line does without; null where that can't
 * be told.
 */
export function standsAtPrompt(
  screen: TerminalScreen,
  line: string,
  editing: boolean | null,
): boolean | null {
  const shown = textBeforeCursor(screen, line.length).trimEnd()
  if (!shown.endsWith(line)) return null
  const prompt = shown.slice(0, shown.length - line.length).trim()
  const isPrompt = (editing ?? !awaitsAnswer(prompt)) || PLAIN_PROMPT.test(prompt)
  return prompt !== '' && !asksForMore(prompt, line) && isPrompt
}

/** With the rows above, where a line of that length needs them: fish breaks its lines itself (seen in 3.6). */
function textBeforeCursor(screen: TerminalScreen, length: number): string {
  const rows = screen.shown()
  let text = screen.textBeforeCursor()
  let top = screen.cursorRow()
  while (rows[top]?.continuesAbove) top--
  while (top > 0 && text.length < length) text = rows[--top]!.text() + text
  return text
}

/** What was typed before the shell asked for it stands in front of the prompt. */
function asksForMore(prompt: string, line: string): boolean {
  return [...prompt].some(
    (_, typedAhead) =>
      line.includes(prompt.slice(0, typedAhead)) && isContinuationPrompt(prompt.slice(typedAhead)),
  )
}

import type { AgentKind } from '../../shared/agents'
import { AGENT_PROGRAMS } from './programs'
import { lowestRules, opencodeComposerEnd } from './screen/input-box'
import { readRuledBox } from './screen/ruled-box'
import { readScreenStatus } from './screen/screen-status'
import type { TerminalScreen } from './screen/terminal-screen'

/** "!" stands there while commands are run. */
const COMPOSER = /^[›!]/
const RULED_PROMPT = /^\s*([❯>])/
/** How the prompts of shells and interpreters end. A number may stand before a percent sign in any status row. */
const SHELL_PROMPT = /(?:[$#❯➜λ»]|(?<!\d)%|(?:^|\S)>)\s/

/**
 * The agent that draws its input box, or a question in its place, inside a program of which no process tells: tmux, ssh or
 * a container. Null when there is none, or when it has ended and a prompt follows below. `known` is the agent that was
 * last heard of there.
 */
export function drawnAgent(screen: TerminalScreen, known: AgentKind | null): AgentKind | null {
  const rows = screen.shown().map(line => line.text())
  const [bottom = -1, top = -1] = lowestRules(rows)
  if (screen.cursorRow() > bottom && SHELL_PROMPT.test(screen.textBeforeCursor())) return null

  const asks = readScreenStatus(rows).question !== null
  const panel = opencodeComposerEnd(rows)
  const composer = rows.findLastIndex(row => COMPOSER.test(row))
  // What stands higher belongs to the conversation.
  const lowest = Math.max(bottom, panel, composer)
  // An agent's own rows are set in there, but for the first one below a line, and the end of Codex's lists, which hide the cursor.
  // Others were printed after its end.
  const below = rows.slice(lowest === bottom ? lowest + 2 : lowest + 1, screen.cursorRow() + 1)
  const isList = lowest === composer && screen.isCursorHidden()
  if (!asks && !isList && below.some(row => /^\S/.test(row))) return null
  if (panel >= 0 && panel === lowest) return 'opencode'
  // Today's versions have it between two rules.
  if (composer >= 0 && (composer === lowest || (top >= 0 && composer === top + 1))) return 'codex'

  const prompt = top < 0 ? null : RULED_PROMPT.exec(rows[top + 1]!)
  if (!prompt && !asks) return null
  if (known && (asks || AGENT_PROGRAMS[known].readBox === readRuledBox)) return known
  return prompt?.[1] === '>' ? 'agy' : 'claude'
}

import type { AgentKind } from '../../../shared/agents'
import { isInputBoxRule, panelAboveBox, ruledBoxEnd } from './input-box'
import { endsInPanelKeys } from './key-hints'
import { collapseSpaces, isBlank } from './text'

/** Claude Code's panels begin below a rule of their own. */
const PANEL_TOP = /^▔{8,}$/
/** OpenCode's dialogs have the key that closes them beside their title, and may stand over other text. */
const DIALOG_TITLE = /(?:^|\s{2,})(\S(?:\s?\S)*)\s{2,}esc(?:\/enter)?(?:\s{2,}|\s*$)/
/** Signs that stand before a title or frame it. */
const SIGNS = /^(?:>_|[☐│↯])\s*/
/** Codex draws nothing in the two rows above its panels. */
const ROWS_ABOVE = 2
const KEYS_OVER_TEXT = /^(.*\s{3})(?:\S+ \S+ · )+esc (?:back|close)\s*$/
const LONGEST_TITLE = 60

const TITLE_ROWS: Partial<Record<AgentKind, (rows: readonly string[]) => string | undefined>> = {
  claude: rows => {
    const opened = ruledBoxEnd(rows) < 0 ? rows : (panelAboveBox(rows) ?? [])
    const top = opened.findLastIndex(row => PANEL_TOP.test(row.trim()) || isInputBoxRule(row))
    return top < 0 ? undefined : opened.slice(top + 1).find(row => !isBlank(row))
  },
  codex: rows => {
    const inFront = titleOverText(rows)
    if (inFront !== undefined) return inFront
    const last = rows.findLast(row => !isBlank(row)) ?? ''
    // What leaves the input box in its place says what it is before its keys.
    if (isTitle(last) && last.includes(' · ') && endsInPanelKeys([last])) return last
    return rows.findLast(
      (row, index) => isTitle(row) && rows.slice(Math.max(0, index - ROWS_ABOVE), index).every(isBlank),
    )
  },
  opencode: rows => rows.map(row => DIALOG_TITLE.exec(row)?.[1]).findLast(title => title !== undefined),
}

/** What an agent has opened in place of its input box or above it, such as "Settings"; null when that can't be told. */
export function openedTitle(rows: readonly string[], agent: AgentKind): string | null {
  const row = TITLE_ROWS[agent]?.(rows)
  return row !== undefined && isTitle(row) ? titleIn(row) : null
}

/** Of a panel that Codex draws over the middle of its conversation, which goes on beside it (seen in 0.177.4). */
function titleOverText(rows: readonly string[]): string | undefined {
  const keys = rows.findLastIndex(row => KEYS_OVER_TEXT.test(row))
  if (keys < 0) return undefined
  const left = KEYS_OVER_TEXT.exec(rows[keys]!)![1]!.length
  const above = rows.slice(0, keys)
  // Beside the panel, no text goes through its edge.
  const outside = above.findLastIndex(row => !/^[ ›]? ?$/.test(row.slice(left - 2, left)))
  return above
    .slice(outside + 1)
    .map(row => row.slice(left))
    .find(isTitle)
}

/** Neither an option, a row of keys nor something that was said. */
const isTitle = (row: string) => /^\p{Lu}/u.test(titleIn(row)) && titleIn(row).length <= LONGEST_TITLE

/** Tabs and keys stand behind a title. */
const titleIn = (row: string) =>
  collapseSpaces(
    row
      .trim()
      .replace(SIGNS, '')
      .split(/\s{2,}|\s·\s/)[0]!,
  )

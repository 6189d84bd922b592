import { collapseSpaces, isBlank } from './text'

/** Claude Code's panels begin below such a row. */
const PANEL_TOP = /^▔{8,}/
/** OpenCode's dialogs have the key that closes them beside their title, and may stand over other text. */
const DIALOG_TITLE = /(?:^|\s{2,})(\S(?:\s?\S)*)\s{2,}esc(?:\/enter)?(?:\s{2,}|\s*$)/
/** An option of a list, not what is above it. */
const OPTION = /^\s*[›❯]|^\s*(?:\d+\.|\[.\])\s/
const LONGEST_TITLE = 60

/** What an agent has opened in place of its input box or above it, such as "Settings"; null when that can't be told. */
export function openedTitle(rows: readonly string[]): string | null {
  const top = rows.findLastIndex(row => PANEL_TOP.test(row))
  if (top >= 0) return titleIn(rows.slice(top + 1).find(row => !isBlank(row)))
  const dialog = rows.findLast(row => DIALOG_TITLE.test(row))
  if (dialog !== undefined) return titleIn(DIALOG_TITLE.exec(dialog)![1])
  // Codex leaves two rows free above its panels.
  return titleIn(
    rows.findLast(
      (row, index) =>
        !isBlank(row) && !OPTION.test(row) && rows.slice(Math.max(0, index - 2), index).every(isBlank),
    ),
  )
}

/** Tabs stand behind a title, with more space between them than between words. */
function titleIn(row = ''): string | null {
  const title = collapseSpaces(
    row
      .trim()
      .replace(/^>_\s/, '')
      .split(/\s{2,}/)[0]!,
  )
  return title === '' || title.length > LONGEST_TITLE ? null : title
}

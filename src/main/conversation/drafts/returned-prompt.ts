import type { InputBoxReading } from '../../agent-programs/screen/input-box'
import { collapseSpaces } from '../../agent-programs/screen/text'
import { whatShows } from '../../typing/text-in-box'

const PLACEHOLDERS = /^(?:\[Pasted text #\d+(?: ?\+\d+ lines?)?\]\s*)+$/
const PLACEHOLDER_LINES = /\[Pasted text #\d+(?: ?\+(\d+) lines?)?\]/g
/** Claude Code folds no shorter line. */
const FOLDED_LINE_MIN = 800

/**
 * Whether an input box holds the prompt that its agent put back: as it was, or folded. What the person pasted since looks folded,
 * too, so that counts only if this prompt can be what was folded.
 */
export function holdsReturnedPrompt(box: InputBoxReading, returned: string): boolean {
  const typed = collapseSpaces(box.typed)
  if (typed === '') return false
  const [shown, whole] = [whatShows(typed), whatShows(returned)]
  if (box.clipped ? whole.endsWith(shown) : whole === shown) return true
  if (!PLACEHOLDERS.test(typed)) return false
  const breaks = returned.trimEnd().split('\n').length - 1
  const folded = [...typed.matchAll(PLACEHOLDER_LINES)].reduce(
    (sum, [, lines]) => sum + Number(lines ?? 0),
    0,
  )
  return folded === breaks && (breaks > 0 || returned.length >= FOLDED_LINE_MIN)
}

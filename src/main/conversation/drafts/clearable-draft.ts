import type { InputBoxReading } from '../../agent-programs/screen/input-box'

const PLACEHOLDER = /\[(?:Pasted text|Image) #\d+/

/**
 * What can be taken out of Claude Code's input box by keys and stay whole: one row of plain text. Null for anything
 * else.
 */
export function clearableDraft(box: InputBoxReading | null): string | null {
  if (!box || box.clipped || box.typedRows !== 1) return null
  const draft = box.typed.trim()
  return draft === '' || draft.startsWith('!') || PLACEHOLDER.test(draft) ? null : draft
}

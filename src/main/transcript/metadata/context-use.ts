import type { ContextUse } from '../../../shared/conversation/metadata'
import { asRecord } from '../../disk/json-record'

const CLAUDE_STANDARD_WINDOW = 200_000
const CLAUDE_LONG_WINDOW = 1_000_000

/**
 * The context's use after a model call. Claude Code never writes the window's size: a use that the standard
 * window can't hold gives the long one away, and it then stays known until the conversation is cleared.
 */
export function contextOf(
  used: number,
  model: string | null,
  window: number | null,
  before: ContextUse | undefined,
): ContextUse | undefined {
  if (used === 0) return before
  if (window !== null) return { used, window }
  const long = used > CLAUDE_STANDARD_WINDOW || before?.window === CLAUDE_LONG_WINDOW
  return { used, window: long && model?.startsWith('claude') ? CLAUDE_LONG_WINDOW : null }
}

/** A token count of a record; anything but a number above 0 counts as none. */
export function tokenCount(counts: unknown, field: string): number {
  const count = asRecord(counts)[field]
  return typeof count === 'number' && Number.isFinite(count) && count > 0 ? count : 0
}

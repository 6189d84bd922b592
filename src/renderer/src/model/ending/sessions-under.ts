import type { SessionEntry } from '../../../../shared/records/lists'

/**
 * The sessions that stand under one and may end with it. Relations between sessions aren't recorded yet, so none
 * does.
 */
export function sessionsUnder(_sessionId: string): readonly SessionEntry[] {
  return []
}

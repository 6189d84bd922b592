/** A conversation id that may become part of a file path. */
export const UUID_LIKE = /^[A-Za-z0-9-]{8,64}$/

/** The id of a Claude Code, Codex or Antigravity conversation. */
export const CONVERSATION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/** Agents and people write ids in either case. */
export function isSameId(one: string | null | undefined, other: string): boolean {
  return one?.toLowerCase() === other.toLowerCase()
}

export const OPENCODE_SESSION_ID = /^ses_[A-Za-z0-9]{1,64}$/

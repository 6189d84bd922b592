/** The id of a Claude Code, Codex or Antigravity conversation. */
export const CONVERSATION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

export const OPENCODE_SESSION_ID = /^ses_[A-Za-z0-9]{1,64}$/

/** What a conversation's own records tell about its settings; null when they tell nothing. */
export interface TranscriptMeta {
  model: string | null
  effort: string | null
  /** The permission or sandbox mode as the chat shows it; null is the agent's default mode. */
  mode?: string | null
  context?: ContextUse
}

/** How much of the context window the latest model call used. */
export interface ContextUse {
  /** Tokens, above 0. */
  used: number
  /** The window's size in tokens, or null when the records don't tell it. */
  window: number | null
}

/** The last character of prompts, as most people have them. */
export const PROMPT_END = /[$#%>❯➜λ»]$/

/** Whether a shell reads commands behind this text: many say so by asking for pastes to be marked. */
export const isPrompt = (beforeCursor: string, marksPastes: boolean) =>
  marksPastes || PROMPT_END.test(beforeCursor.trimEnd())

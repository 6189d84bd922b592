/** The last character of prompts, as most people have them. */
export const PROMPT_END = /[$#%>❯➜λ»]$/

/** Whatever is typed behind it is taken for a secret, or for a name. */
const LOGIN = /\b(?:password|passphrase|passcode|pin|code|login|username)\b[^:]*:\s*$/i
/** What may be answered can stand behind the question. */
const QUESTION = /(?:\?|[[(]y(?:es)?\/no?[\])])\s*(?:[[(][^\])]*[\])])?\s*:?\s*$/i

/** Whether a shell reads commands behind this text: many say so by asking for pastes to be marked. */
export const isPrompt = (beforeCursor: string, marksPastes: boolean) =>
  marksPastes || PROMPT_END.test(beforeCursor.trimEnd())

/** Whether a program waits for an answer behind this text, such as one that a shell's start file runs. */
export const awaitsAnswer = (beforeCursor: string) => LOGIN.test(beforeCursor) || QUESTION.test(beforeCursor)

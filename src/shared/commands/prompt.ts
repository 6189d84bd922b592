/** The last character of prompts, as most people have them. */
export const PROMPT_END = /[$#%>❯➜λ»]$/
/** What is longer asks nothing, and would take long to read. */
const LONGEST_QUESTION = 1000

/** Whatever is typed behind it is taken for a secret, or for a name. A prompt's path may hold such a word, too. */
const LOGIN = /(?<![\w/~.-])(?:password|passphrase|passcode|pin|code|login|username)\b(?!\/).*:$/i
/** What is taken for no answer can stand behind the question. */
const QUESTION = /\?\s*(?:[[(][^\])]*[\])])?\s*:?$/
/** Such as "Attach to [1]:" and "Press Enter to continue". */
const CHOICE = /(?:\w \[[\w.-]*\]:|\b(?:press|type|hit)\b.*\b(?:enter|return|keys?)\b.*)$/i

const YES_OR_NO = [
  // "[yn]?", "(Y/n)", "[y,n,q,?]?", "(yes)"
  /[[(](?:n?y[nae]{1,3}|y(?:es)?(?:[/,|][^)]*)?)[\])][\s?:]*$/i,
  // "[J/n]", "Overwrite? y/N", "(да/нет)", but no branch, as in "git:(fix/nav)" and "~/shop (fix/nav)"
  /(?:(?<!\S|^\S*[~/]\S*\s)[[(]|[?？]\s*[[(]?)(?:\p{L}\/\p{L}|\p{L}+\/[nн]\p{L}{0,3})[\])]?[\s?:]*$/iu,
  // "[y]es, [n]o, [r]ename:"
  /\[y\]es, .*:$/i,
  // Programs say their name first, in any language, and those of macOS what they are about to do.
  /^(?:[\w.-]+: .+|(?:are you sure|do you want|continue|proceed|remove|override|overwrite|replace)\b.*)[?？]$/i,
]

/** Whether a shell reads commands behind this text: many say so by asking for pastes to be marked. Null where that can't be told. */
export const isPrompt = (beforeCursor: string, marksPastes: boolean | null) =>
  (marksPastes ?? !awaitsAnswer(beforeCursor)) || PROMPT_END.test(beforeCursor.trimEnd())

/** Whether a program waits for an answer behind this text, such as one that a shell's start file runs. */
export const awaitsAnswer = (beforeCursor: string) =>
  isOneOf([LOGIN, QUESTION, CHOICE, ...YES_OR_NO], beforeCursor)

/** Whether any text that is typed behind this one would be taken for a yes or a no. */
export const asksYesOrNo = (beforeCursor: string) => isOneOf(YES_OR_NO, beforeCursor)

const isOneOf = (patterns: readonly RegExp[], beforeCursor: string) =>
  beforeCursor.length <= LONGEST_QUESTION && patterns.some(pattern => pattern.test(beforeCursor.trim()))

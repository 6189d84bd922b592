/** The cursor's row and those above it that a question for a password may take. */
export const SECRET_PROMPT_ROWS = 3
const MAX_PROMPT_LENGTH = 120
const MAX_SECRET_LENGTH = 4096

/** Most programs are known by how they read: the Mac tells. These words are for those that it can't know, such as those elsewhere. */
const PROMPTS = [
  /^\[sudo\] password for [^:]+:$/i,
  /^[^\s@]+@[^\s:]+['’]s password:$/i,
  /^password(?: for (?:[^:]+|['’].+['’]))?:$/i,
  /^(?:\(current\)|(?:enter|retype) new|new|old|current|enter|retype)(?: unix)? password:$/i,
  /^enter passphrase(?: for key ['’].+['’])?:$/i,
  /^enter pin(?: for [^:]+)?:$/i,
  /^(?:repeat|verify|confirm) password:$/i,
]

/** The question for a password that these rows end in, in its own words; null when they don't. */
export function secretPrompt(screen: string, columns = Infinity): string | null {
  const lines = screen.split(/\r?\n/).map(line => line.trimEnd())
  while (lines.at(-1) === '') lines.pop()
  let candidate = lines.pop() ?? ''
  for (;;) {
    // Some show a star for each letter.
    candidate = candidate.trimStart().replace(/: ?\*+$/, ':')
    const isOther =
      candidate === '' || candidate.length > MAX_PROMPT_LENGTH || /\?|y\s*\/\s*n/i.test(candidate)
    if (isOther) return null
    if (PROMPTS.some(prompt => prompt.test(candidate))) return candidate
    // Only a row that is full can be the beginning of one that the terminal wrapped.
    const above = lines.pop()
    if (above === undefined || above.length < columns - 1 || above.length > columns) return null
    candidate = above.padEnd(columns) + candidate
  }
}

/** One line of ordinary characters: any other would be a key. */
export const validSecret = (value: string) =>
  value.length > 0 && value.length <= MAX_SECRET_LENGTH && !/[\0-\x1f\x7f-\x9f]/.test(value)

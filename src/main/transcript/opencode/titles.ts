import { beginning } from '../../beginning'

const PREFIX = 'OC | '
const MAX_TITLE_CHARS = 40
const CUT_TITLE_CHARS = 37

/** The terminal title that OpenCode shows for a session. */
export function opencodeTerminalTitle(title: string): string {
  return PREFIX + (title.length > MAX_TITLE_CHARS ? `${beginning(title, CUT_TITLE_CHARS)}…` : title)
}

/** What the title of the session begins with that a terminal title shows, or null when it shows none. */
export function opencodeTitleStart(terminalTitle: string): string | null {
  if (!terminalTitle.startsWith(PREFIX)) return null
  // Where the cut went through an emoji, its first half shows as a replacement character.
  return terminalTitle.slice(PREFIX.length).replace(/\uFFFD?…$/, '') || null
}

import type { OwnState } from '../agent-program'

export interface CodexTitle {
  /** The conversation's name; null until it has one. */
  name: string | null
  place: string
}

const WORKS = /^[\u2800-\u28ff]\s/
/** What stands between the brackets blinks. */
const ASKS = /^\[ . \] [^|]+\| /

/** "⠇ name | folder", without the name until there is one. While it asks, it says so before that. */
export function readTitle(title = ''): CodexTitle {
  const text = title.replace(WORKS, '').replace(ASKS, '')
  const end = text.lastIndexOf(' | ')
  return end < 0 ? { name: null, place: text } : { name: text.slice(0, end), place: text.slice(end + 3) }
}

/** Without a sign it may rest, or the person has chosen another title. */
export function stateInTitle(title: string): OwnState['state'] | null {
  if (WORKS.test(title)) return 'working'
  return ASKS.test(title) ? 'waiting' : null
}

import { type Link, replaceLinkKeeper } from './internals'

/** The oldest are forgotten. */
const MOST_LINKS = 20_000
/** In characters, as in other terminals. What is longer is no link. */
const LONGEST_ADDRESS = 2083

/**
 * By itself the emulator follows every line of every link, to forget those that have left the history. Each new line
 * then costs as much as there are links, and one that a program never ended makes everything behind it slow.
 */
export function keepLinks(emulator: object): void {
  const links = new Map<number, Link>()
  let last = 0
  replaceLinkKeeper(emulator, {
    registerLink(link) {
      if (link.uri.length > LONGEST_ADDRESS) return 0
      const before = links.get(last)
      // One link in several pieces.
      if (link.id && link.id === before?.id && link.uri === before.uri) return last
      links.set(++last, link)
      links.delete(last - MOST_LINKS)
      return last
    },
    addLineToLink() {},
    getLinkData: number => links.get(number),
  })
}

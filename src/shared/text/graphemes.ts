const segmenter = new Intl.Segmenter()

/** The characters as a person counts them. */
export function splitGraphemes(text: string): string[] {
  return Array.from(segmenter.segment(text), ({ segment }) => segment)
}

interface SplitName {
  head: string
  tail: string
  headCount: number
  tailCount: number
}

/** Cuts a name where its middle may give way: the tail is never longer than half of it. */
export function splitMiddleName(name: string, maxTail: number): SplitName {
  const characters = splitGraphemes(name)
  const tailCount = Math.min(Math.max(0, maxTail), Math.floor(characters.length / 2))
  const headCount = characters.length - tailCount
  return {
    head: characters.slice(0, headCount).join(''),
    tail: characters.slice(headCount).join(''),
    headCount,
    tailCount,
  }
}

import { type ChangeObject, diffArrays } from 'diff'

/** Between the pages of a text. */
export const PAGE_BREAK = '\0'
/** To find more of them takes too long: then all between the first and the last counts as one. */
const MAX_DIFFERENCES = 2000

/**
 * Makes one text of two that both began as `before`: what either side deleted is gone, and what either added is there. Where
 * both added at the same place, mine stands behind theirs, unless they say the same, or only one of them is to be `kept`.
 */
export function mergeTexts(before: string, mine: string, theirs: string, kept?: 'mine' | 'theirs') {
  const lines = linesIn(before)
  const my = editOf(lines, linesIn(mine))
  const their = editOf(lines, linesIn(theirs))
  const merged = new MergedText(kept)
  /** What stands between two lines that nobody changed. */
  let between = { before: '', mine: '', theirs: '' }
  for (const [at, line] of [...lines, ''].entries()) {
    between.mine += my.added.get(at)?.text ?? ''
    between.theirs += their.added.get(at)?.text ?? ''
    if (line !== '' && (my.words[at] !== line || their.words[at] !== line)) {
      between.before += line
      between.mine += my.words[at] ?? ''
      between.theirs += their.words[at] ?? ''
      continue
    }
    merged.addChanged(between, line)
    merged.add(line)
    between = { before: '', mine: '', theirs: '' }
  }
  return { text: merged.pieces.join(''), hasClash: merged.hasClash }
}

/** The lines in which two texts differ, with what each has there. */
export function differingPassages(mine: string, theirs: string): { mine: string; theirs: string }[] {
  const old = linesIn(theirs)
  const { words, added } = editOf(old, linesIn(mine))
  const passages: ReturnType<typeof differingPassages> = []
  for (let at = 0; at <= old.length; at++) {
    const start = at
    while (at < old.length && words[at] === undefined) at++
    const passage = { mine: added.get(start)?.text ?? '', theirs: old.slice(start, at).join('') }
    if (passage.mine !== passage.theirs) passages.push(passage)
  }
  return passages
}

/** Where a place in a text is after others have changed that: behind the same letter of the same word. */
export function followOffset(before: string, after: string, offset: number): number {
  const now = followLetter(before, after, offset)
  // Whoever has made a space goes on behind one.
  const isBehindSpace = (text: string, at: number) => /\s/.test(text.charAt(at - 1))
  const hasLostIt =
    isBehindSpace(before, offset) && !isBehindSpace(after, now) && isBehindSpace(after, now + 1)
  return hasLostIt ? now + 1 : now
}

function followLetter(before: string, after: string, offset: number): number {
  const old = wordsIn(before)
  const { words, added } = editOf(old, wordsIn(after))
  let end = 0
  let endNow = 0
  for (const [at, word] of old.entries()) {
    const now = words[at] ?? ''
    const text = (added.get(at)?.text ?? '') + now
    end += word.length
    endNow += text.length
    if (end < offset) continue
    if (now) return endNow - Math.min(end - offset, now.length)
    // The word is gone. What has come in its place may begin alike.
    const typed = word.slice(0, word.length - (end - offset))
    let same = 0
    while (same < typed.length && typed[same] === text[same]) same++
    return endNow - text.length + same
  }
  return endNow
}

const ONE_WORD = /\0|[^\s\0]+/g
const linesIn = (row: string): string[] => row.match(/[^\n\0]*[\n\0]|[^\n\0]+/g) ?? []
/** Each has the space before it. What space ends a page stands alone. */
const wordsIn = (row: string): string[] => row.match(/\0|\s*[^\s\0]+|\s+/g) ?? []

function atFirstBreak(text: string) {
  const at = text.indexOf(PAGE_BREAK)
  return at < 0 ? { words: text, pages: '' } : { words: text.slice(0, at), pages: text.slice(at) }
}

class MergedText {
  readonly pieces: string[] = []
  /** Both added something at the same place. */
  hasClash = false

  constructor(private readonly kept: 'mine' | 'theirs' | undefined) {}

  /** Words that stood apart don't become one. */
  add(text: string, between = ' '): void {
    if (text === '') return
    const isApart = /[\s\0]$|^$/.test(this.pieces.at(-1) ?? '') || /^[\s\0]/.test(text)
    this.pieces.push(isApart ? text : between + text)
  }

  /** `next` is what follows. */
  addChanged({ before, mine, theirs }: { before: string; mine: string; theirs: string }, next: string): void {
    if (mine === before || theirs === before || theirs === mine) {
      this.add(mine === before ? theirs : mine)
      return
    }
    const old = wordsIn(before)
    const my = editOf(old, wordsIn(mine))
    const their = editOf(old, wordsIn(theirs))
    const breaks = breaksToKeep(
      old,
      [my, their],
      /[^\0]$/.test(this.pieces.at(-1) ?? ''),
      /^[^\0]/.test(next),
    )
    dropRepeated(my, their, breaks)
    let newPages = ''
    for (let at = 0; at <= old.length; at++) {
      newPages += this.addAdded(old, my, their, at)
      const [myWord, theirWord] = [my.words[at], their.words[at]]
      const left = myWord === old[at] ? theirWord : myWord
      const word = breaks.has(at) ? PAGE_BREAK : myWord && theirWord && left
      if (word === undefined && at < old.length) {
        this.add(spaceOf(old[at]!, myWord ?? theirWord))
        continue
      }
      this.add(newPages)
      this.add(word ?? '')
      newPages = ''
    }
  }

  /** Answers what both added behind the page: that comes after all of its words. */
  private addAdded(old: readonly string[], my: RowEdit, their: RowEdit, at: number): string {
    const mine = atFirstBreak(my.added.get(at)?.text ?? '')
    const theirs = atFirstBreak(their.added.get(at)?.text ?? '')
    const isClash = mine.words.trim() !== '' && theirs.words.trim() !== ''
    this.hasClash ||= isClash
    if (isClash && this.kept === 'mine') undo(their, at, old)
    else this.add(theirs.words)
    if (isClash && this.kept === 'theirs') undo(my, at, old)
    else this.add(mine.words, at === 0 ? '\n' : ' ')
    return theirs.pages + mine.pages
  }
}

/** Whether one text has all words of the other, in their order. */
function hasWordsOf(text: string, other: string): boolean {
  const words = other.match(ONE_WORD) ?? []
  let found = 0
  for (const [word] of text.matchAll(ONE_WORD)) if (word === words[found]) found++
  return text === other || (found > 0 && found === words.length)
}

/** What one side made of a row of words. */
interface RowEdit {
  /** Each old word as it stands there, perhaps behind other space; undefined for one that was deleted. */
  words: (string | undefined)[]
  /** New text by the old word that it stands before, with how many it took the place of. */
  added: Map<number, { text: string; replaced: number }>
}

/** What became of the one row, from its beginning to its end. */
function differences(
  old: string[],
  now: string[],
): Pick<ChangeObject<string[]>, 'added' | 'removed' | 'count'>[] {
  const shortest = Math.min(old.length, now.length)
  let start = 0
  while (start < shortest && old[start] === now[start]) start++
  let end = 0
  while (end < shortest - start && old.at(-1 - end) === now.at(-1 - end)) end++
  const middles = [old, now].map(row => row.slice(start, row.length - end)) as [string[], string[]]
  const same = { added: false, removed: false }
  return [
    { ...same, count: start },
    ...(diffArrays(...middles, { maxEditLength: MAX_DIFFERENCES }) ?? [
      { ...same, removed: true, count: middles[0].length },
      { ...same, added: true, count: middles[1].length },
    ]),
    { ...same, count: end },
  ]
}

function editOf(old: readonly string[], now: readonly string[]): RowEdit {
  const edit: RowEdit = { words: [], added: new Map() }
  const bare = (words: readonly string[]) => words.map(word => word.trim())
  let to = 0
  let replaced = 0
  for (const { added, removed, count } of differences(bare(old), bare(now))) {
    const words = removed ? Array<undefined>(count).fill(undefined) : now.slice(to, to + count)
    if (!removed) to += count
    if (added) edit.added.set(edit.words.length - replaced, { text: words.join(''), replaced })
    else for (const word of words) edit.words.push(word)
    replaced = removed ? count : 0
  }
  return edit
}

/** Between what is left of the old words, what both added stands once. */
function dropRepeated(my: RowEdit, their: RowEdit, breaks: ReadonlySet<number>): void {
  let start = 0
  for (let at = 0; at <= my.words.length; at++) {
    const isLeft = my.words[at]?.trim() && their.words[at]?.trim()
    if (!isLeft && !breaks.has(at) && at < my.words.length) continue
    const places = Array.from({ length: at - start + 1 }, (_, place) => start + place)
    const textOf = ({ added }: RowEdit) => places.map(place => added.get(place)?.text ?? '').join('')
    const [myText, theirText] = [textOf(my), textOf(their)]
    const repeated = hasWordsOf(theirText, myText) ? my : hasWordsOf(myText, theirText) ? their : null
    for (const place of places) repeated?.added.delete(place)
    start = at + 1
  }
}

/** Somebody may be about to write on: what space they made stays also without the word behind it. */
function spaceOf(old: string, now = ''): string {
  return now === old && old.trim() ? '' : now.slice(0, now.length - now.trimStart().length)
}

/** Puts back the words that others took the place of. */
function undo({ words, added }: RowEdit, at: number, old: readonly string[]): void {
  for (let word = at; word < at + added.get(at)!.replaced; word++) words[word] = old[word]
}

/** A page that one side deleted while the other wrote on it keeps those words apart from its neighbours. */
function breaksToKeep(
  old: readonly string[],
  sides: readonly [RowEdit, RowEdit],
  beginsInPage: boolean,
  endsInPage: boolean,
): Set<number> {
  const breaks = old.flatMap((word, at) => (word === PAGE_BREAK ? [at] : []))
  const pages = [...breaks, old.length].map((end, page) => ({ start: (breaks[page - 1] ?? -1) + 1, end }))
  const kept = new Set<number>()
  for (const [side, { words }] of sides.entries()) {
    const isWritten = ({ start, end }: { start: number; end: number }) =>
      [...sides[1 - side]!.added].some(
        ([at, { text }]) => at >= start && at <= end && atFirstBreak(text).words.trim() !== '',
      )
    const hasWords = ({ start, end }: { start: number; end: number }) =>
      (beginsInPage && start === 0) ||
      (endsInPage && end === old.length) ||
      words.slice(start, end).some(word => word !== undefined)
    for (let first = 0, last = 0; first < pages.length; first = ++last) {
      // Without the breaks between them, these are one page on that side: the one that it left.
      while (last < breaks.length && words[breaks[last]!] === undefined) last++
      const joined = pages.slice(first, last + 1)
      const empty = joined.findIndex(({ start, end }) => start === end)
      const left = [joined.findIndex(hasWords), empty, 0].find(page => page >= 0)!
      for (const [page, place] of joined.entries()) {
        if (page !== left && isWritten(place)) kept.add(breaks[first + page - (page > left ? 1 : 0)]!)
      }
    }
  }
  return kept
}

/*
 * Finds the lines below a folder that hold a query, 200 at most. searchContent runs the query as a
 * ripgrep pattern and, after a short head start, as plain text as well; the text's results count
 * only if the pattern has none. The text search also goes behind links, and where ripgrep can't be
 * run it walks the folder and reads the files here. Both ways give the same kind of match, with
 * lines counted from one and columns from zero.
 */
import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ContentMatch } from '../../shared/files'
import { ContentMatches, cutLine } from './content-matches'
import { type Place, searchAlsoLinked } from './linked-folders'
import { runRipgrep } from './ripgrep'
import { SearchTime } from './search-time'
import { asWalked, LEFT_OUT, walkFiles } from './walk'

/**
 * Counts lines, not the places within them.
 */
const MAX_MATCHES = 200
/**
 * Holds for the text search, with ripgrep or without. The pattern search has no such limit.
 */
const MAX_FILE_BYTES = 1024 * 1024
const MAX_MATCHES_IN_LINE = 10
/** What isn't there keeps both searches busy to their ends, so the second one doesn't wait for the first in a large project. */
const HEAD_START_MS = 20

/** Where there is no ripgrep. */
const WALK = 'built-in search'

/**
 * In lower case and with the dot, as isText compares them with a path's extension.
 */
const NO_TEXT = '.png .jpg .jpeg .gif .ico .svg .woff .woff2 .ttf .eot .zip .tar .gz'.split(' ')

/**
 * With smart case, a query in small letters fits any case, and one with a capital only its own.
 * Five lines from each file at most, so 200 lines come from at least 40 files.
 */
const AS_PATTERN = [
  ...['--json', '--max-count', '5', '--max-columns', '500', '--no-heading', '--line-number', '--column'],
  ...['--smart-case', '--hidden', ...LEFT_OUT.map(name => `--glob=!${name}/`)],
]

/** As the walk searches: plain text, whatever git ignores. */
const AS_TEXT = [
  ...['--json', '--fixed-strings', '--ignore-case', `--max-filesize=${MAX_FILE_BYTES}`],
  ...NO_TEXT.map(extension => `--iglob=!*${extension}`),
]

interface Search {
  results: ContentMatch[]
  /** How they were found. */
  method: string
  /**
   * Belongs to the search whose results these are: when the text search answers, it says nothing
   * about the pattern search.
   */
  isCutShort: boolean
}

/** The lines below a folder that hold a pattern, or else a text. */
export async function searchContent(folder: string, query: string): Promise<Search> {
  // An empty pattern would fit every line.
  if (query === '') return { results: [], method: '', isCutShort: false }
  const isFound = new AbortController()
  const pattern = searchWithPattern(folder, query)
  // A pattern search that ends within the head start decides at once: with results, no text search
  // begins; without, it begins right away. If the time runs out first, `early` is undefined and
  // both run side by side.
  const text = Promise.race([pattern, sleep(HEAD_START_MS)]).then(early =>
    early?.results.length ? null : searchText(folder, query, isFound.signal),
  )
  const asPattern = await pattern
  if (asPattern.results.length === 0) return (await text) ?? asPattern
  // The text search may still be running, and nobody waits for it any more.
  isFound.abort()
  return asPattern
}

async function searchWithPattern(folder: string, query: string): Promise<Search> {
  const time = new SearchTime()
  const matches = new ContentMatches(folder, MAX_MATCHES)
  // Behind "--", a query such as "--flag" is not read as an option.
  const args = [...AS_PATTERN, '--', query, '.']
  const method = await runRipgrep(folder, args, chunk => matches.take(chunk), time)
  return { results: await matches.all(), method: method ?? '', isCutShort: time.isCutShort }
}

/** As plain text, also behind links. */
export async function searchText(
  folder: string,
  query: string,
  signal?: AbortSignal,
  run = runRipgrep,
): Promise<Search> {
  const time = new SearchTime()
  const results: ContentMatch[] = []
  let method = WALK
  // Also true once the search is called off, so that no further folder is begun.
  const isEnough = () => results.length >= MAX_MATCHES || signal?.aborted === true
  // Answers false when ripgrep could not be run. Nothing was added then, and the caller has to
  // read the files itself.
  const searchIn = async ({ below, without }: Place, files = ['.']) => {
    // Only the room that is left: after 150 lines from earlier folders, this one may add 50.
    const matches = new ContentMatches(folder, MAX_MATCHES - results.length, below)
    const args = [...AS_TEXT, ...asWalked(without), '--', query, ...files]
    const by = await run(join(folder, below), args, chunk => matches.take(chunk), time, signal)
    if (by) {
      method = by
      results.push(...(await matches.all()))
    }
    return by !== null
  }
  const isText = (path: string) => !NO_TEXT.includes(extname(path).toLowerCase())
  await searchAlsoLinked(
    folder,
    time,
    async place => {
      if (await searchIn(place)) return isEnough()
      // The walk gives paths from the place, but results need them from the searched folder:
      // "a.txt" behind the link "one" becomes "one/a.txt".
      const start = place.below && `${place.below}/`
      for await (const path of walkFiles(join(folder, place.below), place.without)) {
        if (isText(path)) results.push(...(await linesIn(folder, start + path, query)))
        if (isEnough()) break
      }
      return isEnough()
    },
    async links => {
      const texts = links.filter(isText).map(path => `./${path}`)
      // With no files to name, ripgrep would choose for itself what to search.
      const isDone = texts.length === 0 || (await searchIn({ below: '', without: [] }, texts))
      if (!isDone) for (const path of texts) results.push(...(await linesIn(folder, path, query)))
      return isEnough()
    },
  )
  // The walk adds all lines of a file at once and may go past the limit, as from 198 to 203.
  return { results: results.slice(0, MAX_MATCHES), method, isCutShort: time.isCutShort }
}

async function linesIn(folder: string, relativePath: string, query: string): Promise<ContentMatch[]> {
  const wanted = query.toLowerCase()
  const path = join(folder, relativePath)
  const text = await readText(path)
  // Most files don't hold the text, and this spares splitting them into lines.
  if (!text?.toLowerCase().includes(wanted)) return []
  return text.split('\n').flatMap((text, index) => {
    const matches = placesOf(text.toLowerCase(), wanted)
    const [first] = matches
    return first ? cutLine({ path, relativePath, line: index + 1, column: first.start, text, matches }) : []
  })
}

/** What can't be read is passed over. */
async function readText(path: string): Promise<string | null> {
  try {
    // The size is asked first, so that a huge file is never loaded.
    return (await stat(path)).size > MAX_FILE_BYTES ? null : await readFile(path, 'utf8')
  } catch {
    return null
  }
}

/**
 * Both texts must be in lower case already. Places don't overlap: "aa" is found in "aaa" once, at
 * 0 to 2, since the search goes on at 2.
 */
function placesOf(line: string, wanted: string): { start: number; end: number }[] {
  const places: { start: number; end: number }[] = []
  let start = line.indexOf(wanted)
  while (start >= 0 && places.length < MAX_MATCHES_IN_LINE) {
    const end = start + wanted.length
    places.push({ start, end })
    start = line.indexOf(wanted, end)
  }
  return places
}

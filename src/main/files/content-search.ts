import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ContentMatch } from '../../shared/files'
import { ContentMatches, cutLine } from './content-matches'
import { runRipgrep } from './ripgrep'
import { AS_WALKED, LEFT_OUT, walkFiles } from './walk'

const MAX_MATCHES = 200
const MAX_FILE_BYTES = 1024 * 1024
const MAX_MATCHES_IN_LINE = 10
/** What isn't there keeps both searches busy to their ends, so the second one doesn't wait for the first in a large project. */
const HEAD_START_MS = 20

const NO_TEXT = '.png .jpg .jpeg .gif .ico .svg .woff .woff2 .ttf .eot .zip .tar .gz'.split(' ')

const AS_PATTERN = [
  ...['--json', '--max-count', '5', '--max-columns', '500', '--no-heading', '--line-number', '--column'],
  ...['--smart-case', '--hidden', ...LEFT_OUT.map(name => `--glob=!${name}/`)],
]

/** As the walk searches: plain text, in each file that people look for, whatever git ignores. */
const AS_TEXT = [
  ...['--json', '--fixed-strings', '--ignore-case', `--max-filesize=${MAX_FILE_BYTES}`, ...AS_WALKED],
  ...NO_TEXT.map(extension => `--iglob=!*${extension}`),
]

interface Search {
  results: ContentMatch[]
  /** How they were found. */
  method: string
}

/** The lines below a folder that hold a pattern, or else a text. */
export async function searchContent(folder: string, query: string): Promise<Search> {
  if (query === '') return { results: [], method: '' }
  const isFound = new AbortController()
  const pattern = searchWith(AS_PATTERN, folder, query)
  const text = Promise.race([pattern, sleep(HEAD_START_MS)]).then(early =>
    early?.results.length ? null : searchWith(AS_TEXT, folder, query, isFound.signal),
  )
  const asPattern = await pattern
  if (!asPattern) return { results: await searchByWalk(folder, query), method: 'built-in search' }
  if (asPattern.results.length === 0) return (await text) ?? asPattern
  isFound.abort()
  return asPattern
}

async function searchWith(
  options: string[],
  folder: string,
  query: string,
  signal?: AbortSignal,
): Promise<Search | null> {
  const matches = new ContentMatches(folder, MAX_MATCHES)
  const take = (chunk: Buffer) => matches.take(chunk)
  const method = await runRipgrep(folder, [...options, '--', query, '.'], take, signal)
  return method === null ? null : { results: await matches.all(), method }
}

export async function searchByWalk(folder: string, query: string): Promise<ContentMatch[]> {
  const wanted = query.toLowerCase()
  const results: ContentMatch[] = []
  for await (const relativePath of walkFiles(folder)) {
    const path = join(folder, relativePath)
    const text = NO_TEXT.includes(extname(path).toLowerCase()) ? null : await readText(path)
    const lines = text?.toLowerCase().includes(wanted) ? text.split('\n') : []
    for (const [index, text] of lines.entries()) {
      const matches = placesOf(text.toLowerCase(), wanted)
      if (!matches[0]) continue
      results.push(cutLine({ path, relativePath, line: index + 1, column: matches[0].start, text, matches }))
      if (results.length >= MAX_MATCHES) return results
    }
  }
  return results
}

/** What can't be read is passed over. */
async function readText(path: string): Promise<string | null> {
  try {
    return (await stat(path)).size > MAX_FILE_BYTES ? null : await readFile(path, 'utf8')
  } catch {
    return null
  }
}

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

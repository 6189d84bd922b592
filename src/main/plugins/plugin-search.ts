/*
 * Searches GitHub for repositories that carry the plugin topic and turns whatever comes back into
 * one answer for the window. The typed text becomes a query address, the reply is fetched and read
 * as text, and its status decides whether it's parsed as a result or explained as a refusal.
 * Failures of the network or of GitHub are returned as values with a reason and a sentence.
 * Entries are checked field by field, so an odd one is dropped or filled with defaults without
 * spoiling the rest.
 */
import {
  PLUGIN_BROWSE_QUERY_MAX,
  PLUGIN_BROWSE_TOPIC,
  type PluginSearchAnswer,
  type PluginSearchItem,
  type PluginSearchOrder,
  type PluginSearchProblem,
} from '../../shared/plugins/search'
import { isRecord, type JsonRecord, parseRecord } from '../disk/json-record'

const TIMEOUT_MS = 10_000
/**
 * Used twice: as the page size asked for, and as the limit on entries read if more should come.
 */
const PER_PAGE = 30
/**
 * Counts the ellipsis too.
 */
const MAX_DESCRIPTION = 300
/** They would join or exclude words, where people only mean to name them. */
const OPERATORS = ['OR', 'AND', 'NOT']
/**
 * Neither half admits a slash, so a match has exactly one, and readItem relies on that when it
 * splits the name. The owner has 1 to 39 characters.
 */
const FULL_NAME = /^[A-Za-z0-9](?:[A-Za-z0-9-]{0,38})\/[A-Za-z0-9._-]{1,100}$/

/** Finds the repositories that their authors have marked as plugins. */
export async function searchPlugins(
  typed: unknown,
  order: PluginSearchOrder,
  base: string | undefined,
  timeoutMs = TIMEOUT_MS,
): Promise<PluginSearchAnswer> {
  if (!base) return failed('off', 'Search is off here.')
  // One signal covers both the headers and the body, so the time isn't granted twice.
  const signal = AbortSignal.timeout(timeoutMs)
  const headers = {
    Accept: 'application/vnd.github+json',
    'User-Agent': 'Orvane',
    'X-GitHub-Api-Version': '2022-11-28',
  }
  const answer = await fetch(browseAddress(base, typed, order), { headers, signal }).catch(() => null)
  if (!answer) {
    const seconds = Math.round(timeoutMs / 1000)
    // The fetch fails with null in both cases; only the signal tells a timeout from a lost
    // connection.
    if (signal.aborted) return failed('offline', `GitHub did not answer in ${seconds}s.`)
    return failed('offline', 'Could not reach GitHub — check the connection.')
  }
  const text = await answer.text().catch(() => null)
  // An empty body is still a body, hence the comparison with null: an empty refusal must reach
  // refusalOf with its status.
  if (text === null) return failed('offline', 'The answer from GitHub was cut off.')
  if (answer.status !== 200) return refusalOf(answer, text, Date.now())
  const found = parseBrowseAnswer(parseRecord(text))
  return found ?? failed('bad_response', 'GitHub answered with something that is not a search result.')
}

const failed = (reason: PluginSearchProblem, message: string): PluginSearchAnswer => ({
  status: 'error',
  reason,
  message,
})

export function browseAddress(base: string, typed: unknown, order: PluginSearchOrder): string {
  // The topic comes first even when no words are left, so an empty search lists the plugins in
  // general. An order other than "updated" counts as stars.
  const query = new URLSearchParams({
    q: [`topic:${PLUGIN_BROWSE_TOPIC}`, ...wordsIn(typed)].join(' '),
    sort: order === 'updated' ? 'updated' : 'stars',
    order: 'desc',
    per_page: String(PER_PAGE),
  })
  return `${base.replace(/\/+$/, '')}/search/repositories?${query}`
}

function wordsIn(typed: unknown): string[] {
  if (typeof typed !== 'string') return []
  // Spaces are collapsed before the cut, so that they don't use up the permitted length.
  const text = typed.replace(/\s+/g, ' ').trim().slice(0, PLUGIN_BROWSE_QUERY_MAX)
  const words = text.split(' ').map(word => word.replace(/^-+/, ''))
  // Filtering comes after the hyphens are gone: "--" has become empty by now, and "-NOT" has
  // become an operator.
  return words.filter(word => word && !OPERATORS.includes(word))
}

/**
 * Null means that this is no search result at all; an empty list of items is a good answer with
 * nothing found.
 */
export function parseBrowseAnswer(body: JsonRecord | null): PluginSearchAnswer | null {
  if (!Array.isArray(body?.['items'])) return null
  const items = new Map<string, PluginSearchItem>()
  for (const entry of body['items'].slice(0, PER_PAGE)) {
    const item = isRecord(entry) ? readItem(entry) : null
    // Names that differ only in case mean the same repository. The first one wins, and the map
    // keeps the order of the answer.
    const key = item?.repo.toLowerCase() ?? ''
    if (item && !items.has(key)) items.set(key, item)
  }
  return {
    status: 'ok',
    total: Math.max(items.size, wholeNumber(body['total_count'])),
    items: [...items.values()],
    incomplete: body['incomplete_results'] === true,
  }
}

/**
 * Only a bad name rejects the entry. Other fields fall back to null, 0 or false.
 */
function readItem(entry: JsonRecord): PluginSearchItem | null {
  const { full_name: repo, pushed_at: pushedAt, archived } = entry
  if (typeof repo !== 'string' || !FULL_NAME.test(repo)) return null
  const [owner, name] = repo.split('/') as [string, string]
  return {
    repo,
    owner,
    name,
    description: descriptionOf(entry),
    stars: wholeNumber(entry['stargazers_count']),
    pushedAt: typeof pushedAt === 'string' && !Number.isNaN(Date.parse(pushedAt)) ? pushedAt : null,
    archived: archived === true,
  }
}

function descriptionOf({ description }: JsonRecord): string | null {
  if (typeof description !== 'string') return null
  const line = description.replace(/\s+/g, ' ').trim()
  // A description of nothing but spaces becomes null, like a missing one.
  return (line.length > MAX_DESCRIPTION ? `${line.slice(0, MAX_DESCRIPTION - 1)}…` : line) || null
}

/**
 * 12.7 gives 12, -3 gives 0, and so does what isn't a finite number.
 */
const wholeNumber = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0

export function refusalOf(
  { status, headers }: Pick<Response, 'status' | 'headers'>,
  text: string,
  now: number,
): PluginSearchAnswer {
  // A 403 can have other causes, so the status alone doesn't prove a limit; a header or the text
  // has to confirm it.
  const isLimited = headers.get('x-ratelimit-remaining') === '0' || /rate limit/i.test(text)
  if (![403, 429].includes(status) || !isLimited)
    return failed('refused', `GitHub refused the search (HTTP ${status}).`)
  const limit = headers.get('x-ratelimit-limit') ?? '10'
  const reset = Number(headers.get('x-ratelimit-reset'))
  // The reset is a moment in seconds, while `now` is in milliseconds. A missing header reads as 0
  // and leads to retry-after, which is a duration already. A reset in the past gives no positive
  // wait, and the message then says "in a minute".
  const wait = reset > 0 ? Math.ceil(reset - now / 1000) : Number(headers.get('retry-after'))
  const end = wait > 0 ? `in ${wait}s` : 'in a minute'
  return failed(
    'rate_limited',
    `GitHub allows ${limit} searches a minute without signing in. Try again ${end}.`,
  )
}

/*
 * Checks the catalogue's parser, the matching and ranking of hints, and the provider's cache and
 * timing. Hints pass through the real parser before they are ranked, so the ranking is tried on
 * what it would get in use. The provider runs on a clock that the tests move by hand, and its
 * tests count the requests made instead of looking inside.
 */
import { expect, test, vi } from 'vitest'
import type { ElementDescription } from '../picking/describe-element'
import { createWebStorage } from '../storage'
import { parseHintCatalog } from './catalog'
import { type HintFetchResult, HintProvider } from './provider'
import { matchPath, rankHints } from './ranking'

/**
 * Valid as it stands; `more` replaces single fields to break or vary it. The draft is the id with
 * a dot, so a long id lengthens both texts.
 */
const item = (id: string, more: object = {}) => ({
  id,
  label: id,
  draft: `${id}.`,
  scope: 'both',
  platforms: ['web'],
  ...more,
})
const read = (hints: unknown[], more: object = {}) => parseHintCatalog({ ok: true, hints, ...more })
/**
 * Upper and lower case are mixed on purpose: the role "Tab" has to match a rule for "tab".
 */
const BUTTON = {
  tag: 'button',
  className: 'Save big',
  attributes: { role: 'Tab', 'react-components': 'App > SaveButton', 'data-testid': 'save' },
} as unknown as ElementDescription

// Each wrong item fails for one reason of its own. The rule [] in "e" counts as no rule, and the 7
// in "f" is dropped from its paths.
test('reads only what is whole', () => {
  const wrong = [
    null,
    item(''),
    item('a', { platforms: ['web', 'ios'] }),
    item('b', { platforms: [] }),
    item('c', { scope: 'all' }),
    item('d', { element: { tags: 'button' } }),
  ]
  const right = [item('e', { element: [] }), item('f', { paths: ['/a', 7] })]
  expect(read([...wrong, ...right])?.hints.map(({ id }) => id)).toEqual(['e', 'f'])
  expect([2, 7, 4.5, 6].map(maxDisplay => read([], { maxDisplay })?.maxDisplay)).toEqual([4, 4, 4, 6])
  expect([parseHintCatalog({ hints: [] }), parseHintCatalog({ ok: true }), parseHintCatalog([])]).toEqual([
    null,
    null,
    null,
  ])
})

// A slash at the end makes no difference, but case does. "*" needs exactly one part, "**" also
// takes none, and a star inside a part, as in "/a*", is an ordinary character.
test.each([
  ['/', '/', 'exact'],
  ['/a', '/a/', 'exact'],
  ['/a', '/A', null],
  ['/a/**', '/a', 'pattern'],
  ['/a/**', '/a/b/c', 'pattern'],
  ['/a/*', '/a/b', 'pattern'],
  ['/a/*', '/a', null],
  ['/a/*', '/a/b/c', null],
  ['/**/c/*', '/a/c/c/d', 'pattern'],
  ['/a*', '/ab', null],
  ['a', '/a', null],
  ['/a//b', '/a//b', null],
])('the pattern %s for %s: %s', (pattern, path, match) => {
  expect(matchPath(pattern, path)).toBe(match)
})

test('a pattern of many wildcards takes no longer than others', () => {
  // 201 parts against 100 segments take 201 × 101 steps. Trying each "**" at every place in turn
  // would grow beyond any useful time.
  expect(matchPath(`${'/**/a'.repeat(100)}/b`, '/a'.repeat(100))).toBeNull()
})

test('ranks by place and element, and begins with another equal one on each page', () => {
  const rank = (hints: object[], element: ElementDescription | null = null, path = '/') =>
    rankHints(read(hints)!.hints, { platform: 'web', path, element }, 10).map(({ id }) => id)
  // The hash of "/" leaves 2 when divided by 3, so the third hint leads. Divided by 2 it leaves 0,
  // so the pair below keeps its order.
  expect(rank([item('a'), item('b'), item('c')])).toEqual(['c', 'a', 'b'])
  expect(rank([item('a'), item('b')])).toEqual(['a', 'b'])
  // The exact path scores 40, the pattern 25 and the hint for everywhere 0.
  expect(rank([item('a'), item('b', { paths: ['/**'] }), item('c', { paths: ['/'] })])).toEqual([
    'c',
    'b',
    'a',
  ])
  expect(rank([item('a', { scope: 'element' }), item('b', { scope: 'screen' })])).toEqual(['b'])
  expect(rank([item('a', { scope: 'element' }), item('b', { scope: 'screen' })], BUTTON)).toEqual(['a'])
  // One character over each limit, 12 for labels and 200 for drafts. The Korean label has exactly
  // 12 and stays.
  const long = [item('a', { label: 'x'.repeat(13) }), item('b', { draft: 'x'.repeat(201) })]
  expect(rank([...long, item('c', { active: false }), item('눌러도반응없어요눌러도요')])).toEqual([
    '눌러도반응없어요눌러도요',
  ])
  const rules = [{ tags: ['BUTTON'] }, { roles: ['tab'] }, { classIncludes: ['save'] }, { testIds: ['save'] }]
  for (const element of [...rules, { componentIncludes: ['SaveB'] }]) {
    // A rule that does not match only costs the points: "a" scores 0 and comes after "b" with 30,
    // but is not removed.
    expect(rank([item('a', { element: { tags: ['a'] } }), item('b', { element })], BUTTON)).toEqual([
      'b',
      'a',
    ])
  }
})

test('a host without paths gets what is for its platform, in the catalogue’s order', () => {
  const app = { platforms: ['app'] }
  const hints = [
    item('a', app),
    item('b', { ...app, paths: ['/**'] }),
    item('c'),
    item('d', app),
    item('e', app),
  ]
  // "b" asks for a path and "c" is for the web, so both go. Without a path the group is not
  // rotated.
  const ranked = rankHints(read(hints)!.hints, { platform: 'app', path: null, element: null }, 10)
  expect(ranked.map(({ id }) => id)).toEqual(['a', 'd', 'e'])
})

test('asks once a day, keeps what it has, and leaves a service alone that refuses', async () => {
  const clock = { now: 1e12 }
  const asked: (string | null)[] = []
  let answer: HintFetchResult = { kind: 'ok', raw: { ok: true, hints: [item('a')] }, etag: 'e' }
  const source = {
    fetchHints: async (etag: string | null) => {
      asked.push(etag)
      return answer
    },
  }
  const storage = createWebStorage()
  const open = async () => {
    const provider = new HintProvider({ source, storage, cacheKey: 'key', now: () => clock.now })
    await provider.load()
    await provider.refresh()
    return provider
  }
  await open()
  const provider = await open()
  // The second provider found the first one's answer in the storage and had no need to ask.
  expect(asked).toEqual([null])
  // Exactly a day is no longer new enough. The first refresh asks with the stored etag and fails,
  // and the second falls within the five minutes of rest.
  clock.now += 24 * 60 * 60 * 1000
  answer = { kind: 'fail' }
  await provider.refresh()
  await provider.refresh()
  expect(asked).toEqual([null, 'e'])
  // A failure keeps the hints that were there.
  expect(provider.catalog()?.hints).toHaveLength(1)
  // The rest is over at exactly five minutes. "not-modified" then renews the time of the entry, so
  // the next refresh does not ask.
  clock.now += 5 * 60 * 1000
  answer = { kind: 'not-modified' }
  await provider.refresh()
  await provider.refresh()
  expect(asked).toEqual([null, 'e', 'e'])
  clock.now += 24 * 60 * 60 * 1000
  answer = { kind: 'fail', permanent: true }
  await provider.refresh()
  clock.now += 24 * 60 * 60 * 1000
  await provider.refresh()
  // The refusal was the fourth request; even a day later this provider does not ask again.
  expect(asked).toHaveLength(4)
})

test('a host that takes too long is told to stop', async () => {
  vi.useFakeTimers()
  let signal: AbortSignal | undefined
  const fetchHints = (_: string | null, given?: AbortSignal) => {
    // Never settles, so only the time limit can end the wait.
    signal = given
    return new Promise<never>(() => {})
  }
  const asked = new HintProvider({ source: { fetchHints } }).refresh()
  // The async form also lets promises run, which is needed because the source is called in a later
  // microtask.
  await vi.advanceTimersByTimeAsync(4999)
  expect(signal?.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(signal?.aborted).toBe(true)
  // The refresh itself resolves, although the source never answered.
  await asked
  vi.useRealTimers()
})

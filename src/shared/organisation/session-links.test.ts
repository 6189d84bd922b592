/*
 * Pins how session links are read, found in running text, typed into a search field and resolved
 * to sessions. The table tests each feed text to one reader, where null stands for text that names
 * no session. The last test passes what resolveSessionLink found on to
 * describeSessionLinkProblems, so the wording it expects depends on the missing, ambiguous and
 * overflow parts of that result.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../records/workspaces'
import {
  describeSessionLinkProblems,
  parseSessionLink,
  resolveSessionLink,
  SESSION_LINK_REGEX,
  sessionIdQuery,
} from './session-links'

const ID = '1c9f03aa-5b7e-4d0c-9a51-0c2f6a1d7e42'

// A reference has 8 to 36 characters and begins with a hex digit: "1c9f03a" has 7, the id with an
// added 0 has 37. Bad parts drop out one by one, and the answer is null when none are left. The
// scheme matches in any case, but the host is compared as written.
test.each([
  ['one id', `orvane://session/${ID}`, [ID]],
  [
    'capitals, repeats and bad parts',
    'ORVANE://session/1C9F03AA,1c9f03aa,77b0de1g,77b0de12',
    ['1c9f03aa', '77b0de12'],
  ],
  ['a query behind the path', 'orvane://session/1c9f03aa?x=1', ['1c9f03aa']],
  ['a host in capitals', 'orvane://Session/1c9f03aa', null],
  ['another scheme', 'https://session/1c9f03aa', null],
  [
    'only references that are too short, too long or start badly',
    `orvane://session/1c9f03a,-1c9f03aa,${ID}0`,
    null,
  ],
  ['no link', 'see 1c9f03aa', null],
])('reads a session link: %s', (_, text, refs) => {
  expect(parseSessionLink(text)).toEqual(refs)
})

// A link may not stop in the middle of a word. Before the x of "77b0de12x" the pattern gives up
// the second reference and ends at the first; "1c9f03aaz" has nothing shorter to fall back on.
test.each([
  ['see orvane://session/1c9f03aa.', ['orvane://session/1c9f03aa']],
  ['orvane://session/1c9f03aa,77b0de12, and', ['orvane://session/1c9f03aa,77b0de12']],
  ['orvane://session/1c9f03aa,77b0de12x', ['orvane://session/1c9f03aa']],
  ['orvane://session/1c9f03aaz', null],
])('finds links in "%s"', (text, links) => {
  expect(text.match(SESSION_LINK_REGEX)).toEqual(links)
})

test.each([
  [' 3F2A ', '3f2a'],
  ['3f2', null],
  ['3f2g', null],
  ['orvane://session/1C9F03AA,77b0de12', '1c9f03aa'],
])('reads the search text "%s" as the beginning of an id', (query, prefix) => {
  expect(sessionIdQuery(query)).toBe(prefix)
})

test('resolves ids and unique beginnings, and says what it could not show', () => {
  const ids = [
    'aaaaaaaa-1',
    'aaaaaaaa-2',
    'bbbbbbbb',
    'cccccccc',
    'dddddddd',
    'eeeeeeee',
    'ffffffff',
    'bbbbbbbb-long',
  ]
  const workspace = {
    sessions: ids.map(id => ({ id, name: id, cwd: '/', type: 'regular' })),
  } as unknown as Workspace

  // "bbbbbbbb" also begins "bbbbbbbb-long", but an exact id wins, so it is not ambiguous.
  // "cccccccc-" is longer than the id it resembles and begins none.
  const found = resolveSessionLink(['bbbbbbbb', 'aaaaaaaa', '99999999', 'cccccccc', 'cccccccc-'], [workspace])
  expect(found.sessions.map(entry => entry.session.id)).toEqual(['bbbbbbbb', 'cccccccc'])
  expect(describeSessionLinkProblems(found)).toBe(
    'Session not found: 99999999, cccccccc- (it may have been closed) · Matches more than one session: aaaaaaaa — use a longer id',
  )

  const many = resolveSessionLink(['bbbbbbbb', 'cccccccc', 'dddddddd', 'eeeeeeee', 'ffffffff'], [workspace])
  expect(many.sessions).toHaveLength(4)
  expect(describeSessionLinkProblems(many)).toBe('Showing the first 4 sessions — split view holds 4')
  expect(describeSessionLinkProblems(resolveSessionLink(['bbbbbbbb'], [workspace]))).toBeNull()
})

/*
 * Covers a session's labels from cleaning raw tags and roles, through applying a change in place,
 * to merging an edit with what others wrote meanwhile. Applying a change cleans its tags with
 * `normalizeTags`, so the rules in the first table hold there too.
 */
import { expect, test } from 'vitest'
import { applySessionLabels, type Labelled, labelChange, type SessionLabelChange } from './labels'
import { parseSessionWorkRole } from './session-roles'
import { MAX_TAGS_PER_SESSION, normalizeTags } from './tags'

const letters = [...'abcdefghijklmnop']

// Each fox takes two UTF-16 units, so a cut after an odd number of them would leave half a
// character.
test.each<[string, unknown[], string[]]>([
  ['blanks around and within', ['  batch \t 7 ', '', '  '], ['batch 7']],
  ['repeats in another letter case', ['API', 'api', 'web'], ['API', 'web']],
  ['a comma ends a tag', ['a, b', 'b,c,'], ['a', 'b', 'c']],
  ['what is no text', [7, null, 'x', {}], ['x']],
  ['more than a session may have', letters, letters.slice(0, MAX_TAGS_PER_SESSION)],
  ['a long tag, without cutting a character in half', ['🦊'.repeat(60)], ['🦊'.repeat(40)]],
])('tags to store: %s', (_, given, stored) => {
  expect(normalizeTags(given)).toEqual(stored)
  // Cleaning stored tags again must alter nothing, or applying the same labels would count as a
  // change.
  expect(normalizeTags(stored)).toEqual(stored)
})

// "constructor" is a key that plain objects inherit, so looking roles up with `in` would accept
// it.
test.each([
  ['lead', 'lead'],
  [null, null],
  ['Lead', 'invalid'],
  ['', 'invalid'],
  [undefined, 'invalid'],
  ['constructor', 'invalid'],
])('the role read from %j is %j', (value, role) => {
  expect(parseSessionWorkRole(value)).toBe(role)
})

test.each<[string, Labelled, SessionLabelChange, Labelled, boolean]>([
  ['an absent field stays', { role: 'work', tags: ['a'] }, {}, { role: 'work', tags: ['a'] }, false],
  [
    'the same again',
    { role: 'work', tags: ['a'] },
    { role: 'work', tags: [' a'] },
    { role: 'work', tags: ['a'] },
    false,
  ],
  ['nothing where nothing was', {}, { role: null, tags: [] }, {}, false],
  ['cleared', { role: 'work', tags: ['a'] }, { role: null, tags: [' '] }, {}, true],
  ['another order of tags', { tags: ['a', 'b'] }, { tags: ['b', 'a'] }, { tags: ['b', 'a'] }, true],
])('labels: %s', (_, session, change, expected, changed) => {
  expect(applySessionLabels(session, change)).toBe(changed)
  // Strict equality tells a missing key from an undefined one: cleared labels must be deleted from
  // the session.
  expect(session).toStrictEqual(expected)
})

test('what somebody else has set while labels were edited stays', () => {
  const before = { role: null, tags: ['api', 'ui'] }
  const now = { role: 'work', tags: ['api', 'ui', 'urgent'] } as const
  const edit = (edited: Parameters<typeof labelChange>[1]) =>
    labelChange(before, edited, { ...now, tags: [...now.tags] })
  expect(edit(before)).toEqual({})
  // "api" was removed by the edit, "urgent" is unknown to `before` and so stays, and the added
  // "db" goes last.
  expect(edit({ role: null, tags: ['ui', 'db'] })).toEqual({ tags: ['ui', 'urgent', 'db'] })
  // A role has no merge rule, so the edited one replaces "work"; the untouched tags are left out.
  expect(edit({ role: 'lead', tags: ['api', 'ui'] })).toEqual({ role: 'lead' })
})

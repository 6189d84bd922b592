import { expect, test } from 'vitest'
import { applySessionLabels, type SessionLabelChange } from './labels'
import { parseSessionWorkRole } from './session-roles'
import { MAX_TAGS_PER_SESSION, normalizeTags } from './tags'
import type { TerminalSession } from './workspaces'

const letters = [...'abcdefghijklmnop']

test.each<[string, unknown[], string[]]>([
  ['blanks around and within', ['  batch \t 7 ', '', '  '], ['batch 7']],
  ['repeats in another letter case', ['API', 'api', 'web'], ['API', 'web']],
  ['a comma ends a tag', ['a, b', 'b,c,'], ['a', 'b', 'c']],
  ['what is no text', [7, null, 'x', {}], ['x']],
  ['more than a session may have', letters, letters.slice(0, MAX_TAGS_PER_SESSION)],
  ['a long tag, without cutting a character in half', ['🦊'.repeat(60)], ['🦊'.repeat(40)]],
])('tags to store: %s', (_, given, stored) => {
  expect(normalizeTags(given)).toEqual(stored)
  expect(normalizeTags(stored)).toEqual(stored)
})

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

type Labelled = Pick<TerminalSession, 'role' | 'tags'>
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
  expect(session).toStrictEqual(expected)
})

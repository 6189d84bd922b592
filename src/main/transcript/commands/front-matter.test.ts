/*
 * Checks how the head of a skill or command file turns into fields, using texts alone and no disk.
 * The fields then answer two questions: which description is shown, and whether a person may call
 * the command.
 */
import { expect, test } from 'vitest'
import { BODY_LINE, descriptionOf, frontmatterFields, isUserInvocable } from './front-matter'

test('fields are read with their quotes off and their further lines on, and the first line of text', () => {
  // Mixes both kinds of line end. "--- yaml ends" closes the block because only its first three
  // characters count, and the two ignored lines are neither a field nor indented.
  const text = `---\r
name: "ship it"\r
description: >\r
  Builds the app\r
\tand uploads it.\r
note: |-
  Line
argument-hint: '[version]'
- ignored
x!: ignored
--- yaml ends

  Do the following.
Then more.`
  expect([...frontmatterFields(text)]).toEqual([
    ['name', 'ship it'],
    ['description', 'Builds the app and uploads it.'],
    ['note', 'Line'],
    ['argument-hint', '[version]'],
    [BODY_LINE, 'Do the following.'],
  ])
})

test.each([
  ['no front matter', '\n  Tidy the code\nname: x', 'Tidy the code'],
  ['an empty description', '---\ndescription: ""\n---\nTidy', 'Tidy'],
  ['nothing', '', ''],
])('with %s the description is the first line of text', (_, text, description) => {
  expect(descriptionOf(frontmatterFields(text))).toBe(description)
})

test.each([
  ['false', false],
  ['No', false],
  ['" off "', false],
  ['0', false],
  ['true', true],
  ['', true],
])('user-invocable: %s', (value, invocable) => {
  expect(isUserInvocable(frontmatterFields(`---\nuser-invocable: ${value}\n---\n`))).toBe(invocable)
})

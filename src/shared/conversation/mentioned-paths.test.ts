/*
 * Takes turns the whole way from a part's text or tool call to absolute paths. Small builders make
 * one turn each, and the table resolves them with `/repo/app` as the working folder and
 * `/home/me/` as home. The last test is about the limit on paths and a missing folder.
 */
import { expect, test } from 'vitest'
import { mentionedPaths } from './mentioned-paths'
import type { ConversationTurn, ToolPart, TurnPart } from './turns'

const turn = (role: ConversationTurn['role'], ...parts: TurnPart[]): ConversationTurn => ({
  role,
  ts: null,
  parts,
})
const says = (text: string) => turn('assistant', { kind: 'text', text })
const asks = (text: string) => turn('user', { kind: 'text', text })
const calls = (name: string, input: object, output = '') => {
  const part: ToolPart = { kind: 'tool', name, summary: '', input: JSON.stringify(input), output }
  return turn('assistant', part)
}
const many = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => `src/f${from + index}.ts`).join(' ')

// In the row of the cut-off path, the trimmed message has that path at 388 to 403, across the
// limit of 400. The head ends at the blank before it, at 387, so no shortened `docs/a.md.ba` is
// added. A plan that can be read is skipped with its output; otherwise the output is searched like
// that of another tool.
test.each([
  ['a path with a line in a sentence', says('See docs/plan.md:12 now.'), ['/repo/app/docs/plan.md']],
  ['a path in inline code', says('See `plan.md`'), ['/repo/app/plan.md']],
  ['a code block', says('```\ndocs/plan.md\n```'), []],
  ['the home folder', says('~/notes/a.md'), ['/home/me/notes/a.md']],
  ['a folder above', says('../lib/x.md'), ['/repo/lib/x.md']],
  ['an absolute path as it stands', says('/a/../b/x.md'), ['/a/../b/x.md']],
  ['links', says('[it](docs/a.md) [web](https://a.example/b/c.md)'), ['/repo/app/docs/a.md']],
  ['a session link', says('`orvane://session/1c9f03aa`'), []],
  [
    'lists, quotes and tables',
    says('- `a.md`\n\n> `b.md`\n\n|x|\n|-|\n|`c.md`|'),
    ['a', 'b', 'c'].map(n => `/repo/app/${n}.md`),
  ],
  ['too many paths in one text', says(many(0, 501)), []],
  [
    'an attachment',
    asks('Look @/tmp/orvane-chat/2026-01-01/1-ab.png'),
    ['/tmp/orvane-chat/2026-01-01/1-ab.png'],
  ],
  [
    'a path cut off where a long message folds',
    asks(`${' x'.repeat(194)} docs/a.md.backup${' x'.repeat(400)}`),
    ['/repo/app/docs/a.md.backup'],
  ],
  [
    'an edited file',
    calls('Edit', { file_path: 'a.ts' }, 'Changed src/b.ts'),
    ['/repo/app/a.ts', '/repo/app/src/b.ts'],
  ],
  ['a plan', calls('TodoWrite', { todos: [{ content: 'Mend src/a.ts' }] }, 'src/b.ts'), []],
  ['a plan that can’t be read', calls('TodoWrite', {}, 'src/b.ts'), ['/repo/app/src/b.ts']],
  ['a person’s tool', { ...calls('Edit', { file_path: 'a.ts' }), role: 'user' as const }, []],
  ['thinking', turn('assistant', { kind: 'thinking', text: 'src/a.ts' }), []],
])('finds the files in %s', (_, named, paths) => {
  expect([...mentionedPaths([named], '/repo/app', '/home/me/')].toSorted()).toEqual(paths)
})

test('several texts may name more files together, and without a folder only whole paths count', () => {
  // The limit holds for each text: 501 paths in one give none, 500 in each of two give all 1000.
  expect(mentionedPaths([says(many(0, 500)), says(many(500, 500))], '/repo').size).toBe(1000)
  // Without a folder `src/a.ts` stays relative, and only paths that begin with a slash are kept.
  expect([...mentionedPaths([says('src/a.ts /b/c.ts')])]).toEqual(['/b/c.ts'])
})

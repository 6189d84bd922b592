/*
 * Checks the Markdown parser by writing its tree as a compact string and comparing that with an
 * expected one, so a whole structure fits on one line of a table. Block cases run the source
 * through the full parser, inline cases call the inline parser directly, and both are printed by
 * the same pair of mutually recursive printers. The later tests look at plain text output, nesting
 * limits and running time instead. The cases share no state, so their order does not matter.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../test/processor-time'
import { parseMarkdown } from './blocks'
import { parseInline } from './inline'
import { plainText } from './plain-text'
import type { Block, InlineNode } from './tree'

/** The tree as short text: "ul(item, item[ol@3(nested)])". */
const blocks = (list: readonly Block[]) => list.map(short).join(' ')

/**
 * Calls `blocks` for nested blocks and `inline` for text. Both are constants that are set before a
 * test first runs, so their place in the file does not matter.
 */
function short(block: Block): string {
  switch (block.type) {
    case 'heading':
      return `h${block.level}(${inline(block.content)})`
    case 'paragraph':
      return `p(${block.lines.map(inline).join(' / ')})`
    case 'list': {
      const items = block.items.map(({ content, checked, blocks: below }) => {
        // False and undefined must stay apart: `- [ ]` prints ☐, an item that is no task prints
        // nothing.
        const box = checked === undefined ? '' : checked ? '☑' : '☐'
        // An empty array is truthy and would print `[]`, so an expected `ul(a)` also demands that
        // an item with nothing below it has no `blocks` at all.
        return `${box}${inline(content)}${below ? `[${blocks(below)}]` : ''}`
      })
      // A start of 1 that the parser failed to leave out would show up as `ol@1`.
      const start = block.start === undefined ? '' : `@${block.start}`
      return `${block.ordered ? 'ol' : 'ul'}${start}(${items.join(', ')})`
    }
    case 'blockquote':
      return `quote(${blocks(block.blocks)})`
    case 'code':
      return `code:${block.language}(${block.value})`
    case 'math':
      return `math(${block.value})`
    case 'hr':
      return 'hr'
    case 'table':
      // The header is printed as the first row, and cells are not padded, so rows shorter or
      // longer than the header stay visible, as in `a|b / 1|{em 2}|3 / 4`.
      return `table(${[block.header, ...block.rows].map(row => row.map(inline).join('|')).join(' / ')})`
  }
}

/**
 * Text is printed bare and every other node in braces. Two neighbouring text nodes therefore look
 * like one, and how the parser splits plain text is not tested.
 */
const inline = (nodes: readonly InlineNode[]): string =>
  nodes
    .map(node => {
      switch (node.type) {
        case 'text':
          return node.value
        case 'code':
          return `{code ${node.value}}`
        case 'math':
          return `{${node.dollar ? '$' : 'math'} ${node.value}}`
        case 'link':
          return `{${node.href} ${inline(node.children)}}`
        case 'file':
          return `{file ${node.path} ${inline(node.children)}}`
        case 'image':
          return `{image ${node.alt}:${node.src} ${inline(node.fallback)}}`
        // Covers strong, em and del, whose type serves as the label.
        default:
          return `{${node.type} ${inline(node.children)}}`
      }
    })
    .join('')

// Each pair is a source and its printed tree. Code cannot live inside a list here: `1. a`, a fence
// and `2. c` give `ol(a) code:sh(b) ol@2(c)`, where the second list keeps its number through
// `start`.
test.each([
  ['one\r\ntwo\rthree\n \nfour', 'p(one / two / three) p(four)'],
  ['one\n---\n* * *\n- * -', 'p(one) hr hr hr'],
  ['# a #\n####### b\n # c\n#d\n###### e', 'h1(a #) p(####### b /  # c / #d) h6(e)'],
  ['one\n# two', 'p(one) h1(two)'],
  ['* * * * * make\n* 9 * * 1-5\n* * * * *', 'p(* * * * * make / * 9 * * 1-5 / * * * * *)'],
  ['<b>x</b>\n<div>', 'p(<b>x</b> / <div>)'],
  // Fences
  ['```TS title="x"\na\n\n  ````\n ``` \nb', 'code:TS(a\n\n  ````) p(b)'],
  ['  ```js\n  a\n    b\n c\n  ```', 'code:js(a\n  b\nc)'],
  ['a\n```\nnever\n# ends', 'p(a) code:(never\n# ends)'],
  ['```` x\na', 'code:x(a)'],
  ['````md\n```sh\nls\n```\n````\nAnd you?', 'code:md(```sh\nls\n```) p(And you?)'],
  ['- a\n  ````\n  ```\n  b\n  ```\n  ````\nc', 'ul(a) code:(```\nb\n```) p(c)'],
  ['```npm test```\nAnd you?', 'p(``{code npm test}`` / And you?)'],
  // Formulas
  ['$$\na\n\nb\n$$', 'p($$ / a) p(b) p($$)'],
  ['$$\n a\nb $$\nc', 'math(a\nb) p(c)'],
  [' \\[ a \\]\n$$a$$', 'math(a) math(a)'],
  ['$$ a $$ b', 'p($$ a $$ b)'],
  ['$$ a\n\\[ b \\]', 'p($$ a) math(b)'],
  ['$$ a\n$$ b $$', 'p($$ a) math(b)'],
  // Quotes
  ['> a\n>> b\n>\n> - c\nd', 'quote(p(a) quote(p(b)) ul(c)) p(d)'],
  // Lists
  ['- a\n  b\n\n  c\nd', 'ul(a b c) p(d)'],
  ['1. a\n2. b\n- c', 'ol(a, b) ul(c)'],
  ['3. a\n\n4. b', 'ol@3(a, b)'],
  ['- a\n  - b\n    1. c\n  - d\n- e', 'ul(a[ul(b[ol(c)], d)], e)'],
  ['- a\n - b', 'ul(a) ul(b)'],
  ['- a\n  - b\n  c\n  d\n\n  e\n  > f', 'ul(a[ul(b) p(c / d) p(e)]) quote(p(f))'],
  ['+ a\n1) b\n-\n-c', 'p(+ a / 1) b / - / -c)'],
  ['- [x] a\n- [ ]\n- [X]b\n- [y] c', 'ul(☑a, ☐, [X]b, [y] c)'],
  ['1. a\n   ```sh\n   b\n   ```\n2. c', 'ol(a) code:sh(b) ol@2(c)'],
  [
    '- a\n  - b\n\n    ```js\n    c\n      d\n    ```\n  - e\n\n    ```\nf',
    'ul(a[ul(b)]) code:js(c\n  d) ul(e) code:(f)',
  ],
  ['    ```js\n    a', 'p(    ```js /     a)'],
  // Tables
  ['a | b\n:- | -:\n 1 | *2* | 3\n|4|\nx', 'table(a|b / 1|{em 2}|3 / 4) p(x)'],
  ['| a |\n| - |', 'p(| a | / | - |)'],
  ['|a|b|\n|-|-|\n|`x \\| y`|2 \\||', 'table(a|b / {code x | y}|2 |)'],
  ['- a\n\n  |b|c|\n  |-|-|\n  |1|2|\n  - |3|4|\n|5|6|', 'ul(a[table(b|c / 1|2) ul(|3|4|)]) p(|5|6|)'],
])('%j', (source, expected) => {
  expect(blocks(parseMarkdown(source))).toBe(expected)
})

// Marks that form nothing must survive as text, and a link with a refused target keeps its words:
// `[c](javascript:x)` prints just `c`. The last case shows that no format, code or link reaches
// across a line break.
test.each([
  ['a `b` ``c`` `', 'a {code b} `{code c}{code  }'],
  ['\\*a\\*', '\\{em a\\}'],
  ['**a** *b* ~~c~~ ***d*** **', '{strong a} {em b} {del c} {em {strong d}} **'],
  [
    '__a__ _b_ snake_case_name __init__.py é_a_ _ b_',
    '{strong a} {em b} snake_case_name __init__.py é_a_ _ b_',
  ],
  ['**a _b `c`_** ~~**d**~~', '{strong a {em b {code c}}} {del {strong d}}'],
  // Formulas and money
  ['\\(x_1\\) $a_1$ $b$c $ d$ \\$e$ $f\\$', '{math x_1} {$ a_1} $b$c $ d$ \\$e$ $f\\$'],
  ['$5 for a $10 book, $5$', '$5 for a $10 book, {$ 5}'],
  // Links
  ['[a **b**](https://x.y/z) [c](javascript:x) [d](y.z)', '{https://x.y/z a {strong b}} c {file y.z d}'],
  [
    '([a](https://x.y/z_(b_(c))), [d](e/(f)/g.tsx) [h](i(j) k)',
    '({https://x.y/z_(b_(c)) a}, {file e/(f)/g.tsx d} {file i(j h} k)',
  ],
  ['![a](https://x.y/z.png) !b', '{image a:https://x.y/z.png !{https://x.y/z.png a}} !b'],
  ['<https://x.y/?a_b_c> <b>', '{https://x.y/?a_b_c https://x.y/?a_b_c} <b>'],
  ['(see https://x.y/a_(b)). HTTPS://x.y', '(see {https://x.y/a_(b) https://x.y/a_(b)}). HTTPS://x.y'],
  ['www.x.y, mail@www.x.y', '{https://www.x.y www.x.y}, mail@www.x.y'],
  ['file:///a%20b.md.', '{file /a b.md file:///a%20b.md}.'],
  ['[https://x.y](https://z.z)', '{https://z.z https://x.y}'],
  [
    ':codex-file-citation{path="/a/b \\"c\\".csv" purpose="output"} :codex-file-citation{path="b"}',
    '{file /a/b "c".csv b "c".csv} :codex-file-citation{path="b"}',
  ],
  ['*a\nb* `c\nd` [e\n](f)', '*a\nb* `c\nd` [e\n](f)'],
])('%j inside a line', (source, expected) => {
  expect(inline(parseInline(source))).toBe(expected)
})

// Globs, cron lines, sums and pointers are full of stars and underscores that mean themselves. Any
// mark wrongly read as a format would add braces and lose characters, so comparing with the source
// itself is enough.
test.each([
  'src/*.ts and test/*.ts',
  'src/**/a.ts, src/**/b.ts and **/build/**',
  '**/*.ts,**/*.js',
  'test_*.py or *_test.py',
  'rm *.log *.tmp && ls a* b* {*,c}',
  'find . -name "*test*" --include=*old*',
  '0 */2 * * * *',
  '*/5 * * * *',
  'if __name__ == "__main__"',
  '/\\*.*\\*/ and API_KEY=***hidden***',
  '2 * 3 * 4, 2*3*4, a * b * c, (a+b)*c*(d), 2**3**4',
  'SELECT t.*, u.*, count(*), sum(*)',
  'int *a, *b; char **argv,**envp',
  'def f(*args, **kwargs): g(*args, **kwargs)',
  '/.*foo.*/ and /* a */',
  'src/__tests__/a.ts and __mocks__/b.ts',
])('%j keeps all its characters', source => {
  expect(inline(parseInline(source))).toBe(source)
})

// The counterpart of the test above: marks that do format although they touch letters or
// punctuation, such as Korean particles directly behind the closing stars. A change to the rules
// for marks has to satisfy both tables.
test.each([
  ['**중요**합니다. 이것은**중요**합니다', '{strong 중요}합니다. 이것은{strong 중요}합니다'],
  ['API**를** *꼭*보세요', 'API{strong 를} {em 꼭}보세요'],
  ['**“중요”**는 **(주의)**입니다', '{strong “중요”}는 {strong (주의)}입니다'],
  [
    '**Note:**see **`src/*.ts`** and *`a*b`*',
    '{strong Note:}see {strong {code src/*.ts}} and {em {code a*b}}',
  ],
  ['**only *this* one** **or *that***', '{strong only {em this} one} {strong or {em that}}'],
  [
    '**.env**, **src/chat/**, (*a*) "**b**" *c.*',
    '{strong .env}, {strong src/chat/}, ({em a}) "{strong b}" {em c.}',
  ],
  ['*only **these** two* *and **that***', '{em only {strong these} two} {em and {strong that}}'],
  ['*args and *this*', '*args and {em this}'],
])('%j has its marks read', (source, expected) => {
  expect(inline(parseInline(source))).toBe(expected)
})

test.each([
  ['HTTPS://x.y', 'HTTPS://x.y'],
  ['mailto:a@b.c', 'mailto:a@b.c'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['127.0.0.1:80', 'http://127.0.0.1:80'],
  ['1.2.3.4', 'file 1.2.3.4'],
  ['docs.example.com/a', 'https://docs.example.com/a'],
  ['www.example.com', 'https://www.example.com'],
  ['src/a%20b.ts:12:3', 'file src/a b.ts:12:3'],
  ['../a.md#L3-L9', 'file ../a.md#L3-L9'],
  ['a.md#usage', 'file a.md'],
  ['50%.md', 'file 50%.md'],
  ['#usage', null],
  ['word:12', null],
  ['word', 'file word'],
  ['vscode://x', null],
  ['C:/x', null],
  ['javascript%3Aalert', null],
  ['a%00b', null],
  ['file:///C:/a.md', 'file C:/a.md'],
  ['file:///a%2', null],
  ['file:////host/a', null],
  ['file:///a?b', null],
])('a link to %j', (target, expected) => {
  // Only the first node counts: a refused target leaves plain text there, which ends up as null
  // below.
  const [node] = parseInline(`[x](${target})`)
  const found = node?.type === 'link' ? node.href : node?.type === 'file' ? `file ${node.path}` : null
  expect(found).toBe(expected)
})

test('an answer as plain text keeps its numbers, code and addresses, and nothing else that was drawn', () => {
  const answer =
    '## Do *this*\n3. **Run**\n   - [x] `a`\n4. [See](https://x.y) [x.y](https://x.y)\n\n```sh\nnpm test\n```\n---\n|a|b|\n|-|-|\n|1|2|\n> Why?'
  // The rule `---` leaves no gap of its own, the task is indented by three spaces because `3. ` is
  // three wide, and the second link loses its address because its words already say it.
  expect(plainText(answer)).toBe(
    'Do this\n\n3. Run\n   - [x] a\n4. See (https://x.y) x.y\n\nnpm test\n\na\tb\n1\t2\n\nWhy?',
  )
})

test('quotes, lists and formats nest only so deep', () => {
  // Follows only the first block of each level, which is enough for a source that is one chain of
  // quotes.
  const depthOf = (list: readonly Block[]): number =>
    list[0]?.type === 'blockquote' ? 1 + depthOf(list[0].blocks) : 0
  const quotes = parseMarkdown(`${'>'.repeat(40)} a`)
  expect(depthOf(quotes)).toBe(33)
  // Of the 40 marks, 33 became quotes, and the other 7 must remain as text rather than vanish.
  expect(blocks(quotes)).toContain(`p(${'>'.repeat(7)} a)`)

  const lines = Array.from({ length: 200 }, (_, level) => `${'  '.repeat(level)}${level % 2 ? '-' : '1.'} a`)
  const lists = blocks(parseMarkdown(lines.join('\n')))
  // Nesting stops growing long before level 200, yet the next check finds all 200 items, so deeper
  // ones are flattened and not lost. The pattern finds ordered lists only because they start at 1
  // and thus print no `@`.
  expect(lists.match(/[uo]l\(/g)).toHaveLength(101)
  expect(lists.match(/a/g)).toHaveLength(200)

  const formats = inline(parseInline(`a ${'_'.repeat(100)}`))
  expect(formats.match(/\{strong/g)).toHaveLength(17)
})

test('a text made to be hard to read takes as long as any other', () => {
  const citation = ':codex-file-citation{a="'
  // Many of these open something that the repeated text never closes. A parser that searched to
  // the end of the text from each copy would need time that grows with the square of the length.
  const openers = [
    '`',
    '[',
    '*',
    '**a',
    '_',
    '__',
    '_a ',
    '__a ',
    '~~',
    '$',
    '$a ',
    '\\(',
    '<',
    '<http://',
    'http://',
  ]
    .concat(
      'www.',
      'file:///',
      '![',
      '[a](',
      '[a](b',
      '[a](b()',
      '[a]( ',
      citation,
      `${citation}" b="`,
      'a|',
      '>',
      '> ',
      '$$\n',
    )
    .concat(
      '$$ a\n',
      '\\[\n',
      '- ',
      '- a\n',
      '1. ',
      '|\n',
      'a|b\n',
      '-|-\n',
      '#',
      '# a\n',
      '```',
      '\n',
      ' ',
      '\t\n',
    )
    .concat(`${'>'.repeat(33)}\n`, `${'> '.repeat(40)}a\n`, '**a _b ~~c ', '😀_', ')', 'https://a)')
  // Far above what it takes, so that a slow machine passes; quadratic time would be minutes.
  const LINEAR_MS = 3000
  const timeOf = (text: string) => processorTime(() => parseMarkdown(text))
  for (const opener of openers) {
    // `repeat` cuts the count to a whole number, so `**a` is repeated 83,333 times. The opener is
    // passed as the message, since the loop would otherwise not tell which one was slow.
    expect(timeOf(opener.repeat(250_000 / opener.length)), JSON.stringify(opener)).toBeLessThan(LINEAR_MS)
  }

  // Here depth and length are combined: if each of 700 open lists looked through the 400,000 line
  // breaks again, that would be 280 million steps. The second ending puts a quote at column 1400,
  // where the text of the deepest item begins (2 × 699 + 2), with a very wide row in it and
  // another behind it.
  const deep = Array.from({ length: 700 }, (_, level) => `${'  '.repeat(level)}- a`).join('\n')
  for (const end of [
    `${'\n'.repeat(4e5)}b`,
    `\n${' '.repeat(1400)}> ${'-|'.repeat(2e5)}\n${'-|'.repeat(2e5)}`,
  ]) {
    expect(timeOf(deep + end)).toBeLessThan(LINEAR_MS)
  }
})

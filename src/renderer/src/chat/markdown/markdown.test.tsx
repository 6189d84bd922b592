/*
 * Draws Markdown and code to static markup and compares the HTML, so no browser is needed and no
 * click is tried. Most tests go through `drawn`, which puts the text into a chat whose actions do
 * nothing; passing null instead draws it as outside a chat. The limits for folding, linking and
 * colouring are tested on both sides or just beyond, so changing one of those numbers means
 * changing the samples here.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { withoutMention } from '../../../../shared/text/file-paths'
import { type ChatActions, ChatActionsContext } from './chat-actions'
import { HighlightedCode } from './highlighted-code'
import { LANGUAGES, type LanguageName, languageForFence } from './languages'
import { Markdown } from './markdown'

/**
 * The titles begin with "Look at" to show that they come from `openTitle` and not from the default
 * of `FilePathLink`.
 */
const chat: ChatActions = {
  sessionId: 'any',
  transport: {} as ChatTransport,
  openGallery() {},
  openPath() {},
  openTitle: target => `Look at ${target}`,
  fileOf: withoutMention,
  canOpenPaths: true,
  openSessionLink() {},
}

function drawn(text: string, actions: ChatActions | null = chat): string {
  const page = renderToStaticMarkup(
    <ChatActionsContext value={actions}>
      <Markdown text={text} />
    </ChatActionsContext>,
  )
  // Takes off the outer `div`, so that expectations can begin with the blocks themselves.
  return page.replace(/^<div class="[^"]*">|<\/div>$/g, '')
}

/**
 * Without the icons, whose markup has nothing to do with the code.
 */
const codeOf = (text: string) => drawn(text).replace(/<svg.*?<\/svg>/gs, '')

test('blocks become the elements that show them', () => {
  expect(drawn('### a\none\ntwo', null)).toBe('<h3 class="chat-md-h chat-md-h3">a</h3><p>one<br/>two</p>')
  expect(drawn('3. a\n   - [x] b\n> **c** ~~*d*~~\n---', null)).toMatch(
    /^<ol class="chat-md-list" start="3"><li dir="auto">a<ul class="chat-md-list"><li class="chat-md-task" dir="auto"><span role="checkbox" aria-checked="true".*<\/span>b<\/li><\/ul><\/li><\/ol><blockquote><p><strong>c<\/strong> <del><em>d<\/em><\/del><\/p><\/blockquote><hr\/>$/,
  )
  // The row has one cell more than the head, and it is kept.
  expect(drawn('a|b\n-|-\nx|y|z', null)).toContain(
    '<th>a</th><th>b</th></tr></thead><tbody><tr><td>x</td><td>y</td><td>z</td></tr>',
  )
  // HTML in the text is shown as letters, and a picture from the web becomes a link to it.
  expect(drawn('<img src=x onerror=alert(1)> ![a](https://x.y/a.png)', null)).toBe(
    '<p>&lt;img src=x onerror=alert(1)&gt; !<a href="https://x.y/a.png" target="_blank" rel="noopener noreferrer" draggable="false">a</a></p>',
  )
})

test('options of commands stay whole', () => {
  const option = (name: string) => `<span class="chat-option">${name}</span>`
  // The hyphen in `well-known` follows a letter, and `-` and `--` have no letter behind them, so
  // none of these is wrapped.
  const words = `git log ${option('--oneline')} ${option('-n')} 5, well-known - or --`
  expect(drawn('git log --oneline -n 5, well-known - or --')).toBe(`<p>${words}</p>`)
  expect(drawn('`ls -la`')).toBe(`<p><code>ls ${option('-la')}</code></p>`)
})

/** What can be pressed in a text: the titles of its buttons and the addresses of its links. */
const pressable = (text: string, actions: ChatActions | null) =>
  [...drawn(text, actions).matchAll(/title="([^"]*)"|href="([^"]*)"/g)].map(match => match[1] ?? match[2])

test('what can be opened depends on where the text stands', () => {
  const text =
    'src/a.ts `b.ts:3` [c](d.ts) orvane://session/8c41f2aa `orvane://session/8c41f2aa` `https://x.y`'
  const session = 'Show this session'
  const files = ['src/a.ts', 'b.ts:3', 'd.ts'].map(path => `Look at ${path}`)
  expect(pressable(text, chat)).toEqual([...files, session, session, 'https://x.y'])
  // The @ of a mention belongs neither to the path nor to its title.
  expect(pressable('Read @src/a.ts and @types/b.d.ts', chat)).toEqual([
    'Look at src/a.ts',
    'Look at types/b.d.ts',
  ])
  const withTypes = { ...chat, fileOf: (path: string) => withoutMention(path, ['@types']) }
  expect(drawn('Read @src/a.ts and @types/b.d.ts', withTypes)).toMatch(
    /@<span[^>]*>src\/a.ts.* and <span[^>]*>@types/,
  )
  // A session on another machine, then a document outside a chat.
  const elsewhere = { ...chat, canOpenPaths: false }
  expect(pressable(text, elsewhere)).toEqual([session, session, 'https://x.y'])
  expect(pressable(text, null)).toEqual(['https://x.y'])
  // A file that can't be opened still shows its path behind the words of the link.
  expect(drawn('[c](d.ts)', elsewhere)).toBe('<p>c (<code>d.ts</code>)</p>')
  // Words of a link are no links themselves.
  expect(pressable('[`e.ts` src/a.ts](https://x.y)', chat)).toEqual(['https://x.y'])
  // With one path too many, none is linked, rather than the first 500.
  expect(pressable('a/b.c '.repeat(500), chat)).toHaveLength(500)
  expect(pressable('a/b.c '.repeat(501), chat)).toEqual([])
})

test('long code is folded, and named by its fence', () => {
  // The fence has no word, so the block is named `text`.
  const code = (lines: number) => `\`\`\`\n${'x\n'.repeat(lines)}\`\`\``
  const lineCount = (page: string) => page.match(/hl-line/g)!.length
  expect(lineCount(codeOf(code(30)))).toBe(30)
  expect(codeOf(code(30))).not.toContain('Show all')
  expect(lineCount(codeOf(code(31)))).toBe(20)
  expect(codeOf(code(31))).toContain('Show all 31 lines')
  expect(codeOf(code(1))).toContain('>text</span>')
  expect(codeOf('$$x$$')).toContain('data-language="math"')
})

/**
 * The type demands a sample for each language. They stand in the order of `LANGUAGES`, because the
 * test compares both lists of keys, and each must hold something that its grammar colours.
 */
const SAMPLES: Record<LanguageName, string> = {
  apache: 'ServerName x\n# a',
  cmake: 'set(A 1)',
  cpp: 'int a = 1;',
  css: 'a { color: #fff; }',
  diff: '+a\n-b',
  dockerfile: 'FROM node',
  ejs: '<b><%= 1 %></b>',
  env: 'A="b"',
  go: 'func a() {}',
  html: '<b>a</b>',
  http: 'GET / HTTP/1.1',
  js: 'const a = 1',
  json: '{"a": 1}',
  jsx: 'const a = <b title="a" />',
  markdown: '# a',
  mermaid: 'flowchart LR',
  nginx: 'listen 80;',
  php: '<?php return 1;',
  python: 'def a(): pass',
  scheme: '(define a 1)',
  shell: 'if true; then echo "a"; fi',
  sql: 'SELECT 1',
  svelte: '<b>a</b>',
  toml: 'a = 1',
  ts: 'type A = string',
  tsx: 'const a = <b title="a" />',
  vue: '<b>a</b>',
  yaml: 'a: 1',
}

test('every language is coloured, and no letter is lost', () => {
  // Undoes React's escaping in a single pass, so an ampersand that was just restored can't begin
  // another entity.
  const textOf = (page: string) =>
    page.replace(/<[^>]*>/g, '').replace(/&(lt|gt|quot|#x27|amp);/g, (_, name: string) => ENTITIES[name]!)
  expect(Object.keys(SAMPLES)).toEqual(Object.keys(LANGUAGES))
  for (const [language, code] of Object.entries(SAMPLES)) {
    const page = renderToStaticMarkup(<HighlightedCode code={code} language={language as LanguageName} />)
    // `hl-line` and `hl-code` are there for plain text too; only another class shows that a colour
    // was given.
    expect(page, language).toMatch(/class="hl-(?!line|code)/)
    expect(textOf(page)).toBe(code)
  }
  // A comment that runs over three lines is cut into a span for each, and the empty line in the
  // middle keeps its own empty element.
  const page = codeOf('```JavaScript x\n/* a\n\nb */ const c = 1\n```')
  expect(page).toContain(
    '<span class="hl-line"><span class="hl-comment">/* a</span></span>\n<span class="hl-line"></span>\n<span class="hl-line"><span class="hl-comment">b */</span> <span class="hl-keyword">const</span> c = <span class="hl-number">1</span></span>',
  )
})

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#x27': "'", amp: '&' }

// Each sample passes another limit. The JSON has 9003 characters, more than 8192. The Markdown has
// only 8000, but all in one line, where 2000 are allowed.
test('code that is too long to colour says so', () => {
  const json = `[${'1,'.repeat(4500)}1]`
  const draw = (code: string, word: string) =>
    renderToStaticMarkup(<HighlightedCode code={code} language={languageForFence(word)} />)
  expect(draw(json, 'json')).toContain('Too long to highlight')
  expect(draw(json, 'json')).not.toContain('hl-number')
  // No language belongs to this word, so the length doesn't matter and no note appears.
  expect(draw(json, 'text')).not.toContain('Too long')
  // These breaks make 20,002 lines, which are drawn as one text without line elements.
  expect(draw('\n'.repeat(20_001), '')).not.toContain('hl-line')
  // It would hold up the page for more than a second.
  expect(draw('[a](b'.repeat(1600), 'md')).toContain('Too long to highlight')
})

// Case is ignored and only the first word counts: `sh -e` is looked up as `sh`.
test.each([
  ['C++', 'cpp'],
  ['sh -e', 'shell'],
  ['xhtml', 'html'],
  ['mts', 'ts'],
  ['', null],
  ['txt', null],
  ['plaintext', null],
  ['rust', null],
  ['constructor', null],
])('the fence word %j', (word, language) => {
  expect(languageForFence(word)).toBe(language)
})

test.each([
  ['18,204|312', true],
  ['$5.50|−3 %', true],
  ['40 ms|1.2 s', true],
  ['3 orders|2', false],
  ['4|none', false],
  ['4|**5**', false],
])('a column of %s has numbers below each other: %s', (cells, isNumbers) => {
  // The first column holds nothing but 1 and yet no mark is expected for it. The second has three
  // cells with its heading, and either all or none are marked: a single cell with words or bold
  // text is enough for none.
  const rows = cells.split('|').map(cell => `1|${cell}`)
  const table = drawn(['a|b', '-|-', ...rows].join('\n'), null)
  expect(table.match(/data-number/g)?.length ?? 0).toBe(isNumbers ? 3 : 0)
})

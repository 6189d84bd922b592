/*
 * Decides which grammar colours a piece of code. A word from a fence or a file extension is looked
 * up in a map built once from the table of languages, and gives the name under which the
 * highlighter registers the grammar. Several names may share one grammar, and a word that nobody
 * listed gives null, which is drawn as plain text.
 */
import type { LanguageFn } from 'highlight.js'
import apache from 'highlight.js/lib/languages/apache'
import bash from 'highlight.js/lib/languages/bash'
import cmake from 'highlight.js/lib/languages/cmake'
import cpp from 'highlight.js/lib/languages/cpp'
import diff from 'highlight.js/lib/languages/diff'
import dockerfile from 'highlight.js/lib/languages/dockerfile'
import go from 'highlight.js/lib/languages/go'
import http from 'highlight.js/lib/languages/http'
import ini from 'highlight.js/lib/languages/ini'
import javascript from 'highlight.js/lib/languages/javascript'
import json from 'highlight.js/lib/languages/json'
import markdown from 'highlight.js/lib/languages/markdown'
import nginx from 'highlight.js/lib/languages/nginx'
import php from 'highlight.js/lib/languages/php'
import python from 'highlight.js/lib/languages/python'
import scheme from 'highlight.js/lib/languages/scheme'
import scss from 'highlight.js/lib/languages/scss'
import sql from 'highlight.js/lib/languages/sql'
import typescript from 'highlight.js/lib/languages/typescript'
import xml from 'highlight.js/lib/languages/xml'
import yaml from 'highlight.js/lib/languages/yaml'

/** Pages with JavaScript between "<%" and "%>". */
const ejs: LanguageFn = hljs => ({
  name: 'EJS',
  subLanguage: 'xml',
  contains: [
    hljs.COMMENT('<%#', '%>'),
    { begin: /<%[-=_]?/, end: /[-_]?%>/, subLanguage: 'javascript', excludeBegin: true, excludeEnd: true },
  ],
})

/**
 * The pattern lets a keyword hold hyphens, so `stateDiagram-v2` is read as one word. A bracket
 * opens a label only right behind a word or a closing bracket: in `A[Start]` just `Start` becomes
 * a string, as both brackets are excluded.
 */
const mermaid: LanguageFn = hljs => ({
  name: 'Mermaid',
  keywords: {
    $pattern: '[A-Za-z][\\w-]*',
    keyword: `graph flowchart sequenceDiagram classDiagram stateDiagram stateDiagram-v2 erDiagram gantt pie journey
      gitGraph mindmap timeline quadrantChart subgraph end direction participant actor as activate deactivate loop alt
      else opt par and critical break rect note over of class state namespace click style classDef linkStyle title
      section dateFormat axisFormat autonumber`,
    literal: 'TB TD BT RL LR',
  },
  contains: [
    hljs.COMMENT(/%%/, /$/),
    hljs.QUOTE_STRING_MODE,
    { scope: 'string', begin: /\|/, end: /\|/ },
    { scope: 'string', begin: /(?<=[\w\])}])[[({]+/, end: /[\])}]+/, excludeBegin: true, excludeEnd: true },
  ],
})

interface Language {
  /**
   * Registered under the language's name when the highlighter is made.
   */
  grammar: LanguageFn
  /** What else people write behind a fence, or as a file's extension, for it. */
  words?: string
}

/**
 * Words are separated by single spaces and written in lower case, as they are looked up that way.
 * `xml`, `javascript` and `bash` must stay among them: `makeHighlighter` finds the grammars for
 * nested code by these words, and without one it would throw and leave all code plain.
 */
const REGISTERED = {
  apache: { grammar: apache },
  cmake: { grammar: cmake },
  cpp: { grammar: cpp, words: 'c++ cc cxx hpp hxx c h' },
  css: { grammar: scss, words: 'scss less' },
  diff: { grammar: diff, words: 'patch' },
  dockerfile: { grammar: dockerfile, words: 'docker' },
  ejs: { grammar: ejs },
  env: { grammar: ini, words: 'dotenv' },
  go: { grammar: go, words: 'golang' },
  html: { grammar: xml, words: 'htm xml angular-html svg xhtml' },
  http: { grammar: http },
  js: { grammar: javascript, words: 'javascript mjs cjs js-vue' },
  json: { grammar: json, words: 'jsonc json5' },
  jsx: { grammar: javascript },
  markdown: { grammar: markdown, words: 'md mkd mdown mkdn' },
  mermaid: { grammar: mermaid },
  nginx: { grammar: nginx },
  php: { grammar: php },
  python: { grammar: python, words: 'py' },
  scheme: { grammar: scheme, words: 'scm racket' },
  shell: { grammar: bash, words: 'bash sh zsh cmd console ksh fish' },
  sql: { grammar: sql },
  svelte: { grammar: xml },
  toml: { grammar: ini, words: 'ini cfg' },
  ts: { grammar: typescript, words: 'typescript angular-ts mts cts' },
  tsx: { grammar: typescript },
  vue: { grammar: xml },
  yaml: { grammar: yaml, words: 'yml' },
} satisfies Record<string, Language>

/**
 * Taken from the keys, which `satisfies` keeps exact; a new entry in the table extends the type.
 */
export type LanguageName = keyof typeof REGISTERED

/**
 * The same table with the wider entry type, so that `words` can be read from entries that have
 * none.
 */
export const LANGUAGES: Readonly<Record<LanguageName, Language>> = REGISTERED

/**
 * Each name is a word for itself. If two languages listed the same word, the later one would win.
 */
const BY_WORD = new Map(
  (Object.keys(REGISTERED) as LanguageName[]).flatMap(name =>
    [name, ...(LANGUAGES[name].words?.split(' ') ?? [])].map(word => [word, name] as const),
  ),
)

/**
 * A map has no inherited keys, so `constructor` gives null like other unknown words.
 */
export const languageForWord = (word: string): LanguageName | null =>
  BY_WORD.get(word.trim().toLowerCase()) ?? null

/** The language of a fenced block, from what stands behind its opening fence. */
export const languageForFence = (info: string) => languageForWord(info.trim().split(/\s/, 1)[0]!)

/**
 * Also narrows the type, so callers need no check for null of their own.
 */
export const canHighlight = (language: LanguageName | null): language is LanguageName =>
  language !== null && Object.hasOwn(LANGUAGES, language)

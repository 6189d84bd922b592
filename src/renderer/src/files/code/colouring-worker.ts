import dockerfile from 'highlight.js/lib/languages/dockerfile'
import powershell from 'highlight.js/lib/languages/powershell'
import { common, createLowlight } from 'lowlight'
import { runsOf } from '../../chat/markdown/colouring'
import type { FileLanguage } from './languages'

/** Colours one file beside the page, which a long one would hold up. */

const highlighter = createLowlight({ ...common, dockerfile, powershell })
/** Where the highlighter has another name for it. */
const GRAMMARS: Partial<Record<FileLanguage, string>> = {
  jsx: 'javascript',
  tsx: 'typescript',
  html: 'xml',
  sass: 'scss',
  toml: 'ini',
  docker: 'dockerfile',
  git: 'bash',
}

addEventListener('message', ({ data }: MessageEvent<{ text: string; language: FileLanguage }>) => {
  const { text, language } = data
  postMessage(runsOf(highlighter.highlight(GRAMMARS[language] ?? language, text).children))
})

/*
 * Turns reports into plain text, one labelled line per known fact. The list renderer joins what
 * the item renderer makes, so a change to an item's lines shows in both.
 */
import { COMPONENTS, type ElementDescription } from '../picking/describe-element'
import { parseSourceAttr, SOURCE_ATTR } from '../picking/source-attribute'
import type { Priority } from '../report/report'

/** A report for whoever mends it at once: copied instead of sent. */
export interface DevClip {
  comment: string
  screen: string
  element: ElementDescription | null
  priority?: Priority
}

export function renderDevClipItem({ comment, screen, element, priority = 'unset' }: DevClip): string {
  const lines = [`[피드백] ${comment.trim()}`, `화면: ${screen}`]
  if (element) {
    const { selector, tag, text, attributes } = element
    lines.push(`요소: ${selector ?? tag}${text ? ` "${text}"` : ''}`)
    const components = attributes[COMPONENTS]
    if (components) lines.push(`컴포넌트: ${components}`)
    // An attribute that doesn't parse costs only this line, not the clip.
    const source = parseSourceAttr(attributes[SOURCE_ATTR])
    if (source) lines.push(`소스: ${source.file}:${source.line}`)
  }
  if (priority !== 'unset') lines.push(`우선순위: ${priority}`)
  return lines.join('\n')
}

/** Numbered when there are several. */
export function renderDevClipList(clips: readonly DevClip[]): string {
  const texts = clips.map(renderDevClipItem)
  // No clips give an empty text, and one clip stands without a number.
  if (texts.length < 2) return texts.join('')
  // Three spaces match the width of "1. ", and line breaks inside a comment are indented too.
  return texts.map((text, index) => `${index + 1}. ${text.replaceAll('\n', '\n   ')}`).join('\n\n')
}

/*
 * Turns code into a `pre` with one element for each line and a coloured span for each piece that
 * has a role. Text without a known language, or too long to colour, takes the same path as plain
 * lines.
 */
import { memo, useMemo } from 'react'
import { type CodeLine, colouredLines, isTooLong, LINE_ELEMENT_LIMIT, plainLines } from './colouring'
import { inOrder } from './in-order'
import { canHighlight, type LanguageName } from './languages'
import './code.css'

interface HighlightedCodeProps {
  code: string
  /** Null for plain text. */
  language: LanguageName | null
}

export const HighlightedCode = memo(function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const { lines, note } = useMemo(() => {
    // Lines are cut at "\n" alone, so a "\r" would stay at the end of each.
    const text = code.replaceAll('\r\n', '\n')
    // Only code that would have been coloured gets the note; plain text has nothing to miss.
    const note = canHighlight(language) && isTooLong(text, language)
    return { lines: canHighlight(language) && !note ? colouredLines(text, language) : plainLines(text), note }
  }, [code, language])
  return (
    <>
      <CodeLines lines={lines} />
      {note && <p className="hl-note">Too long to highlight</p>}
    </>
  )
})

const CodeLines = memo(function CodeLines({ lines }: { lines: readonly CodeLine[] }) {
  return (
    <pre className="hl-code">
      <code>
        {lines.length > LINE_ELEMENT_LIMIT ? lines.map(textOf).join('\n') : inOrder(lines, drawLine)}
      </code>
    </pre>
  )
})

const textOf = (line: CodeLine) => line.map(({ text }) => text).join('')

/**
 * The line break stands between the line elements, so the text of the `code` element is still the
 * code itself.
 */
const drawLine = (line: CodeLine, index: number) => (
  <>
    {index > 0 && '\n'}
    <span className="hl-line">
      {inOrder(line, ({ text, role }) => (role ? <span className={`hl-${role}`}>{text}</span> : text))}
    </span>
  </>
)

/*
 * Draws a fenced block and folds it when it is long; the copy button takes the whole code even
 * then. What the fold cuts off waits in `data-folded` on the button, where `withFoldedLines` finds
 * it and adds it to the `code` element under the same parent.
 */
import { memo, useState } from 'react'
import { CopyIconButton } from '../../ui/copy-button'
import { countLines } from './colouring'
import { foldAbove } from './fold-above'
import { HighlightedCode } from './highlighted-code'
import { languageForFence } from './languages'

const FOLD_CODE_AFTER_LINES = 30
const FOLDED_CODE_LINES = 20

interface FencedCodeProps {
  /** As it stood behind the fence; possibly empty. */
  word: string
  code: string
}

export const FencedCode = memo(function FencedCode({ word, code }: FencedCodeProps) {
  const [isOpen, setIsOpen] = useState(false)
  const lineCount = countLines(code)
  const isLong = lineCount > FOLD_CODE_AFTER_LINES
  // A block of 31 lines shows 20 and hides 11; one of 30 stays whole. As `shown` is an exact
  // beginning of `code`, the rest starts with the line break that joins both.
  const shown = isLong && !isOpen ? code.split('\n', FOLDED_CODE_LINES).join('\n') : code
  const name = word || 'text'
  return (
    <div className="chat-md-code" data-language={name}>
      <div className="chat-md-code-head">
        <span className="truncate">{name}</span>
        <CopyIconButton label="Copy code" copiedLabel="Code copied" textOf={() => code} />
      </div>
      <HighlightedCode code={shown} language={languageForFence(word)} />
      {isLong && (
        <button
          type="button"
          className="chat-md-code-fold"
          aria-expanded={isOpen}
          data-folded={isOpen ? undefined : code.slice(shown.length)}
          onClick={event =>
            isOpen ? foldAbove(event.currentTarget, () => setIsOpen(false)) : setIsOpen(true)
          }
        >
          {isOpen ? 'Show less' : `Show all ${lineCount} lines`}
        </button>
      )}
    </div>
  )
})

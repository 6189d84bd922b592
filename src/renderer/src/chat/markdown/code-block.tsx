import { Check, Copy } from 'lucide-react'
import { memo, useEffect, useState } from 'react'
import { IconButton } from '../../ui/button'
import { countLines } from './colouring'
import { HighlightedCode } from './highlighted-code'
import { languageForFence } from './languages'

const FOLD_CODE_AFTER_LINES = 30
const FOLDED_CODE_LINES = 20
const COPIED_FEEDBACK_MS = 1500

interface CodeBlockProps {
  /** As it stood behind the fence; possibly empty. */
  word: string
  code: string
}

export const CodeBlock = memo(function CodeBlock({ word, code }: CodeBlockProps) {
  const [isOpen, setIsOpen] = useState(false)
  const lineCount = countLines(code)
  const isLong = lineCount > FOLD_CODE_AFTER_LINES
  const shown = isLong && !isOpen ? code.split('\n', FOLDED_CODE_LINES).join('\n') : code
  const name = word || 'text'
  return (
    <div className="chat-md-code" data-language={name}>
      <div className="chat-md-code-head">
        <span className="truncate">{name}</span>
        <CopyButton text={code} />
      </div>
      <HighlightedCode code={shown} language={languageForFence(word)} />
      {isLong && (
        <button
          type="button"
          className="chat-md-code-fold"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          {isOpen ? 'Show less' : `Show all ${lineCount} lines`}
        </button>
      )}
    </div>
  )
})

function CopyButton({ text }: { text: string }) {
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (copies === 0) return
    const timer = setTimeout(setCopies, COPIED_FEEDBACK_MS, 0)
    return () => clearTimeout(timer)
  }, [copies])
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(text)
      setCopies(count => count + 1)
    } catch (error) {
      console.warn('[chat] Could not copy code:', error)
    }
  }
  const isCopied = copies > 0
  return (
    <IconButton
      size="small"
      title={isCopied ? 'Copied' : 'Copy code'}
      aria-label={isCopied ? 'Code copied' : 'Copy code'}
      onClick={copy}
    >
      {isCopied ? <Check size={14} /> : <Copy size={14} />}
    </IconButton>
  )
}

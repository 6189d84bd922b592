import { Bot, Check, Copy, FileText, Link } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { IconButton } from '../../ui/button'
import { type AnswerPlace, answerForAgent, answerMeta } from './answer-copies'
import styles from './turns.module.css'

const COPIED_MS = 1500

/** Buttons of which the one that copied last has a check mark for a moment. */
function useCopying() {
  const [copied, setCopied] = useState<{ name: string } | null>(null)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(setCopied, COPIED_MS, null)
    return () => clearTimeout(timer)
  }, [copied])
  return (name: string, title: string, icon: ReactNode, textOf: (button: Element) => string) => (
    <IconButton
      key={name}
      size="small"
      title={title}
      aria-label={name}
      onMouseDown={keepKeyboard}
      onClick={async ({ currentTarget }) => {
        try {
          await navigator.clipboard.writeText(textOf(currentTarget))
          setCopied({ name })
        } catch (error) {
          console.warn('[chat] The clipboard did not take the text:', error)
        }
      }}
    >
      {copied?.name === name ? <Check size={14} /> : icon}
    </IconButton>
  )
}

/** The message box keeps it. */
export const keepKeyboard = (event: { preventDefault(): void }) => event.preventDefault()

const COPY_MINE = 'Copy your message'

export function CopyMine({ text }: { text: string }) {
  const copyButton = useCopying()
  return (
    <span className={styles.beside} data-find-skips>
      {copyButton(COPY_MINE, COPY_MINE, <Copy size={14} />, () => text)}
    </span>
  )
}

interface CopyAnswerProps {
  markdown: string
  placeOf(): AnswerPlace
}

export function CopyAnswer({ markdown, placeOf }: CopyAnswerProps) {
  const copyButton = useCopying()
  const [asMarkdown, asText] = ['Copy answer as Markdown', 'Copy answer as plain text']
  return (
    <>
      {copyButton(asMarkdown, asMarkdown, <Copy size={14} />, () => markdown)}
      {copyButton(asText, asText, <FileText size={14} />, drawnAnswer)}
      {copyButton(
        'Copy answer for an agent',
        'Copy for agent — the answer with its session link, turn and time',
        <Bot size={14} />,
        () => answerForAgent(placeOf(), markdown),
      )}
      {copyButton(
        'Copy a link to this answer',
        'Copy link — the session link, turn and time, without the answer',
        <Link size={14} />,
        () => answerMeta(placeOf()),
      )}
    </>
  )
}

/** What a person would get by selecting it. */
const drawnAnswer = (button: Element) =>
  [...button.closest('[data-turn]')!.querySelectorAll<HTMLElement>('[data-answer]')]
    // biome-ignore lint/performance/useDomNodeTextContent: with its line breaks
    .map(block => block.innerText.trim())
    .join('\n\n')

/*
 * The copy buttons beside a person's message and below an answer. Each hands CopyIconButton a
 * function, so plain text and origin lines are made when the text is asked for, not on each
 * drawing. All of them cancel the default of a mouse press, which would move the focus to the
 * button.
 */
import { Bot, FileText, Link } from 'lucide-react'
import { plainText } from '../../../../shared/markdown/plain-text'
import { CopyIconButton } from '../../ui/copy-button'
import { type AnswerPlace, answerForAgent, answerMeta } from './answer-copies'
import styles from './turns.module.css'

/** The message box keeps it. */
export const keepKeyboard = (event: { preventDefault(): void }) => event.preventDefault()

export const CopyMine = ({ text }: { text: string }) => (
  <span className={styles.beside} data-find-skips>
    <CopyIconButton label="Copy your message" textOf={() => text} onMouseDown={keepKeyboard} />
  </span>
)

interface CopyAnswerProps {
  /**
   * The source text; the plain version is derived from it.
   */
  markdown: string
  /**
   * A function, so that the answer's number and total are looked up at the time of copying.
   */
  placeOf(): AnswerPlace
}

/**
 * Four forms of one answer: its Markdown, its plain text, the origin with the answer, and the
 * origin alone. The last two share answerMeta and so name the place in the same way.
 */
export const CopyAnswer = ({ markdown, placeOf }: CopyAnswerProps) => (
  <>
    <CopyIconButton label="Copy answer as Markdown" textOf={() => markdown} onMouseDown={keepKeyboard} />
    <CopyIconButton
      label="Copy answer as plain text"
      icon={<FileText size={14} />}
      textOf={() => plainText(markdown)}
      onMouseDown={keepKeyboard}
    />
    <CopyIconButton
      label="Copy answer for an agent"
      title="Copy for agent — the answer with its session link, turn and time"
      icon={<Bot size={14} />}
      textOf={() => answerForAgent(placeOf(), markdown)}
      onMouseDown={keepKeyboard}
    />
    <CopyIconButton
      label="Copy a link to this answer"
      title="Copy link — the session link, turn and time, without the answer"
      icon={<Link size={14} />}
      textOf={() => answerMeta(placeOf())}
      onMouseDown={keepKeyboard}
    />
  </>
)

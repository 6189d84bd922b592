import { isBusyRow, screenShowsBusy } from './busy'
import { linesUnderInputBox } from './input-box'
import { questionIn, questionRegion, showsQuestion } from './question'

/** What an agent is doing, as strictly as its screen tells. */
export interface ScreenStatus {
  busy: boolean
  /** The line that states the question which waits for a person. Never while busy. */
  question: string | null
  /** An input box takes prompts. */
  hasInputBox?: true
}

/** An input box waits for a prompt, and nothing else goes on. */
export const isAtRest = ({ busy, question, hasInputBox }: ScreenStatus) =>
  !busy && question === null && hasInputBox === true

/**
 * Busy comes first, since an agent that asks stops showing its spinner. Dialog words above a waiting input box
 * are part of the conversation, so they don't count.
 */
export function readScreenStatus(rows: readonly string[]): ScreenStatus {
  const underBox = linesUnderInputBox(rows)
  const box = underBox === rows ? {} : { hasInputBox: true as const }
  if (screenShowsBusy(rows) && !asksUnderSpinner(rows)) return { busy: true, question: null, ...box }
  const region = questionRegion(underBox)
  return { busy: false, question: showsQuestion(region) ? questionIn(underBox) : null, ...box }
}

/** A dialog takes the place of both the spinner and the box, so what turned above it was left there. */
function asksUnderSpinner(rows: readonly string[]): boolean {
  const spinner = rows.findLastIndex(isBusyRow)
  const below = rows.slice(spinner + 1)
  return spinner >= 0 && linesUnderInputBox(below) === below && showsQuestion(questionRegion(below))
}

import { isBusyRow, screenShowsBusy } from './busy'
import { linesUnderInputBox } from './input-box'
import { questionIn, questionRegion, showsQuestion } from './question'

/** What an agent is doing, as strictly as its screen tells. */
export interface ScreenStatus {
  busy: boolean
  /** The line that states the question which waits for a person. Never while busy. */
  question: string | null
  /** Neither: an input box waits for a prompt. */
  isAtRest?: true
}

/**
 * Busy comes first, since an agent that asks stops showing its spinner. Dialog words above a waiting input box
 * are part of the conversation, so they don't count.
 */
export function readScreenStatus(rows: readonly string[]): ScreenStatus {
  if (screenShowsBusy(rows) && !asksUnderSpinner(rows)) return { busy: true, question: null }
  const underBox = linesUnderInputBox(rows)
  const region = questionRegion(underBox)
  if (showsQuestion(region)) return { busy: false, question: questionIn(underBox) }
  return { busy: false, question: null, ...(underBox !== rows && { isAtRest: true }) }
}

/** A dialog takes the place of both the spinner and the box, so what turned above it was left there. */
function asksUnderSpinner(rows: readonly string[]): boolean {
  const spinner = rows.findLastIndex(isBusyRow)
  const below = rows.slice(spinner + 1)
  return spinner >= 0 && linesUnderInputBox(below) === below && showsQuestion(questionRegion(below))
}

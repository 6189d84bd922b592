/*
 * Turns an answer to a card into the keys and text that a terminal program must receive, or throws
 * a PromptAnswerError when the two don't fit. The shape of the answer picks the path: ticked
 * boxes, typed words or a single option. Each path asks one Highlight for its moves, which
 * remembers the row reached so far, so moves must be requested in the order they will be typed.
 * Nothing is sent from here; the caller types the steps and uses confirmTarget to check the
 * highlight first.
 */
import type { AgentPrompt, PromptAnswer } from '../../../shared/conversation/agent-prompt'
import { cleanTerminalText } from '../../../shared/text/terminal-input'

export const KEYS = { up: '\x1b[A', down: '\x1b[B', enter: '\r', esc: '\x1b', tab: '\t' } as const

export type AnswerStep = { key: keyof typeof KEYS } | { text: string }

/** The answer doesn't fit the card; the message says why. */
export class PromptAnswerError extends Error {}

/**
 * No option has this index, and findIndex also yields -1 when no option is selected, so a
 * highlight on the submit row compares equal to it.
 */
const SUBMIT_ROW = -1

/** What to type so that the card gets this answer. */
export function answerSteps(prompt: AgentPrompt, answer: PromptAnswer): AnswerStep[] {
  if (!prompt.answerable) throw new PromptAnswerError('Answer this question in the terminal.')
  if (typeof answer !== 'object' || answer === null) throw noAnswer()
  const highlight = new Highlight(prompt)
  // Must come before the customText check, because an answer with ticks may carry words as well.
  if ('optionIndices' in answer) return severalOptions(prompt, answer, highlight)
  if ('customText' in answer) return typedAnswer(prompt, answer.customText, highlight)

  const { optionIndex } = answer
  if (!Number.isInteger(optionIndex)) throw noAnswer()
  const option = prompt.options[optionIndex]
  if (!option) throw notOnScreen()
  if (option.custom) throw new PromptAnswerError('Type the answer for this option.')
  // An unticked box has `checked: false`, so the comparison with undefined catches it too.
  if (option.checked !== undefined) throw new PromptAnswerError('Tick the options, then go on.')
  // Esc works from wherever the highlight is, so no moves are planned for it.
  return option.escape ? [{ key: 'esc' }] : [...highlight.moveTo(option.index), { key: 'enter' }]
}

/** The option that must be highlighted before anything is chosen; -1 is the row that sends the answers off. */
export function confirmTarget(prompt: AgentPrompt, answer: PromptAnswer): number {
  const custom = () => prompt.options.find(option => option.custom)?.index ?? SUBMIT_ROW
  if ('optionIndices' in answer) {
    // Expects an answer that answerSteps has accepted. The first box to change is where the first
    // Enter falls; without one, it is the text field or the submit row.
    const [first] = changedTicks(prompt, answer.optionIndices)
    return first?.index ?? (typedWords(answer.customText) === '' ? SUBMIT_ROW : custom())
  }
  if ('customText' in answer) return custom()
  if (!prompt.options[answer.optionIndex]?.escape) return answer.optionIndex
  // Esc involves no move, so the highlight should still be where the card showed it.
  return prompt.options.findIndex(({ selected }) => selected)
}

/** Moves the highlight to the next option, and back to where it stands. */
export function awayAndBack(prompt: AgentPrompt): [away: Moves, back: Moves] {
  const highlight = new Highlight(prompt)
  const here = prompt.options.findIndex(({ selected }) => selected)
  // Needs two or more options: on the last one it steps up instead of down, and with a single
  // option it would get -1, which is no option.
  const next = here + 1 < prompt.options.length ? here + 1 : here - 1
  return [
    { to: next, steps: highlight.moveTo(next) },
    { to: here, steps: highlight.moveTo(here) },
  ]
}

interface Moves {
  to: number
  steps: AnswerStep[]
}

function severalOptions(
  prompt: AgentPrompt,
  { optionIndices, customText }: Extract<PromptAnswer, { optionIndices: number[] }>,
  highlight: Highlight,
): AnswerStep[] {
  if (!prompt.multi || !prompt.submitRow) throw new PromptAnswerError('This question takes one answer.')
  const canBeTicked = (index: number) => {
    const option = Number.isInteger(index) ? prompt.options[index] : undefined
    return option?.checked !== undefined && !option.custom
  }
  if (!Array.isArray(optionIndices) || !optionIndices.every(canBeTicked)) throw notOnScreen()
  if (customText !== undefined && typeof customText !== 'string') {
    throw new PromptAnswerError('Type the answer as text.')
  }
  const words = typedWords(customText)
  if (optionIndices.length === 0 && words === '') throw new PromptAnswerError('Pick one or more options.')

  const steps: AnswerStep[] = []
  // Follows the order of the card, not of the answer, so the highlight passes down the boxes once
  // and duplicates in the answer change nothing.
  for (const { index } of changedTicks(prompt, optionIndices)) {
    steps.push(...highlight.moveTo(index), { key: 'enter' })
  }
  // No Enter follows the words here; the one on the submit row sends everything.
  if (words !== '') steps.push(...highlight.moveTo(customOption(prompt).index), { text: words })
  return [...steps, ...highlight.moveTo(SUBMIT_ROW), { key: 'enter' }]
}

function typedAnswer(prompt: AgentPrompt, text: unknown, highlight: Highlight): AnswerStep[] {
  if (prompt.multi) throw new PromptAnswerError('Tick the options, then go on.')
  const { index } = customOption(prompt)
  const words = typedWords(text)
  if (words === '') throw new PromptAnswerError('Type an answer first.')
  const isNote = prompt.agent === 'codex' && prompt.kind === 'question'
  // For a Codex question, Tab has to come between reaching the option and typing the words.
  const intoNotes: AnswerStep[] = isNote ? [{ key: 'tab' }] : []
  return [...highlight.moveTo(index), ...intoNotes, { text: words }, { key: 'enter' }]
}

function changedTicks({ options }: AgentPrompt, wanted: readonly number[]) {
  // Enter flips a box, so only boxes whose state differs from the wanted one are kept. A ticked
  // box missing from the answer is among them and gets unticked.
  return options.filter(
    ({ checked, custom, index }) => checked !== undefined && !custom && checked !== wanted.includes(index),
  )
}

function customOption({ options }: AgentPrompt) {
  const custom = options.find(option => option.custom)
  if (!custom) throw new PromptAnswerError('This question takes no typed answer.')
  return custom
}

/** One line, so that nothing in it is a key. */
function typedWords(text: unknown): string {
  // Line breaks become single spaces, since a break could act as Enter halfway through; anything
  // but a string counts as empty.
  return typeof text === 'string' ? cleanTerminalText(text).replace(/\s+/g, ' ').trim() : ''
}

const noAnswer = () => new PromptAnswerError('Pick an option or type an answer.')
const notOnScreen = () => new PromptAnswerError('That option is not on screen.')

/** Where the terminal's highlight stands while the keys are planned. */
class Highlight {
  /**
   * A row on screen, counting the submit row, so it can differ from an option's index. Null means
   * no highlight was found, which only matters once a move is requested.
   */
  private row: number | null

  constructor(private readonly prompt: AgentPrompt) {
    const selected = prompt.options.find(option => option.selected)
    const isOnSubmit = !selected && prompt.submitRow?.selected
    this.row = selected ? this.rowOf(selected.index) : isOnSubmit ? this.rowOf(SUBMIT_ROW) : null
  }

  moveTo(index: number): AnswerStep[] {
    if (this.row === null) throw new PromptAnswerError('No option is highlighted on screen.')
    const distance = this.rowOf(index) - this.row
    // The next call starts from here; a move to the current row gives no steps.
    this.row += distance
    const key = distance > 0 ? 'down' : 'up'
    return Array.from({ length: Math.abs(distance) }, () => ({ key }))
  }

  /** The row that sends the answers off may stand between the options. */
  private rowOf(index: number): number {
    // Without a submit row, Infinity keeps each option's row equal to its index. With `after` 3,
    // the submit row is 4 and option 4 moves to row 5.
    const after = this.prompt.submitRow?.after ?? Number.POSITIVE_INFINITY
    if (index === SUBMIT_ROW) return after + 1
    return index > after ? index + 1 : index
  }
}

import type { AgentKind } from '../agents'

/** A question that an agent shows on its screen, read so that the chat can draw it as a card. */
export interface AgentPrompt {
  /** By whose rules the screen was read. */
  agent: AgentKind
  kind: 'trust' | 'question' | 'permission' | 'menu' | 'review' | 'plan'
  /** Possibly empty. */
  question: string
  /** Lines that explain the question. */
  context: string[]
  /** From top to bottom. */
  options: PromptOption[]
  /** Several options can be ticked. */
  multi: boolean
  /** The row that sends the ticked options off. */
  submitRow?: {
    label: string
    selected: boolean
    /** The index of the option above it. */
    after: number
  }
  /** The tabs of a question that is asked in several steps. */
  steps?: PromptStep[]
  /** The lines of a preview drawn beside the options. */
  preview?: string[]
  /** The chat can answer it by keys. */
  answerable: boolean
  /** Equal for two readings of the same card. */
  signature: string
}

export interface PromptOption {
  /** Its position among the options, from 0. */
  index: number
  /** The number drawn in front of it; null in menus without numbers. */
  number: number | null
  label: string
  /** The terminal's highlight stands on it. */
  selected: boolean
  /** Takes an answer that the person types. */
  custom?: true
  /** Only on a row with a box to tick. */
  checked?: boolean
  description?: string
  /** Chosen by Esc instead of the highlight. */
  escape?: true
}

export interface PromptStep {
  label: string
  answered: boolean
  /** The last tab, which sends all answers off. */
  submit?: true
}

/** An answer to the card with this signature. */
export type PromptAnswer = { signature: string } & AnswerWords

/** One option, those to tick, or words of the person's own. */
export type AnswerWords =
  { optionIndex: number } | { optionIndices: number[]; customText?: string } | { customText: string }

/** What the person answers, as it can be quoted in a sentence. */
export function answerWords(answer: AnswerWords, { options }: Pick<AgentPrompt, 'options'>): string {
  if ('optionIndices' in answer) return 'your answers'
  const words =
    'customText' in answer
      ? answer.customText
      : options.find(({ index }) => index === answer.optionIndex)?.label
  return words ? `“${words}”` : 'your answer'
}

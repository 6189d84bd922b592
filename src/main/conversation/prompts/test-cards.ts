import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'

/** For tests: what matters of a card, as short as it can be said: "*" is the highlight, "+" takes words, "!" is Esc. */
export function cardSummary(prompt: AgentPrompt | null) {
  if (!prompt) return null
  const options = prompt.options.map(
    ({ label, selected, checked, custom, escape: isEscape, description }) =>
      `${selected ? '*' : ''}${checked === undefined ? '' : checked ? '[x]' : '[ ]'}${label}${custom ? '+' : ''}${
        isEscape ? '!' : ''
      }${description ? ` (${description})` : ''}`,
  )
  const { kind, question, context, answerable } = prompt
  return { kind, question, context, options, answerable }
}

import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import { CUT_OFF } from './option-scan'

/** While the highlight moves, a list may scroll and show other options. */
export function isSameQuestion(now: AgentPrompt, prompt: AgentPrompt): boolean {
  if (now.question !== prompt.question || now.options.length !== prompt.options.length) return false
  return now.options.every(({ label }, index) => {
    const before = prompt.options[index]!.label
    return label === before || label === CUT_OFF || before === CUT_OFF
  })
}

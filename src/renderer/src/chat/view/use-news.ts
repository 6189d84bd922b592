import { useEffect, useRef } from 'react'
import type { AgentPrompt } from '../../../../shared/conversation/agent-prompt'
import { endedOnAnswer } from '../../../../shared/conversation/work'
import { announce } from '../../ui/notices/announcer'
import type { Chat } from './use-chat'

/** Tells people who hear the chat that the agent has answered, or asks something. */
export function useNews({ agentName, working, snapshot }: Chat): void {
  const last = snapshot?.turns.at(-1)
  const hasAnswered = !working && last?.role === 'assistant' && endedOnAnswer(last)
  // What was said before the chat came is no news.
  const answer = snapshot && (hasAnswered ? last.ts : 'none')
  const known = useRef(answer)
  useEffect(() => {
    if (known.current && answer && answer !== 'none' && answer !== known.current) {
      announce(`${agentName} has answered`)
    }
    known.current = answer
  }, [answer, agentName])

  const prompt = snapshot?.prompt
  const signature = prompt?.signature
  const words = prompt && wordsOf(prompt)
  useEffect(() => {
    if (signature !== undefined) announce(`${agentName} asks: ${words}`)
  }, [signature, words, agentName])
}

/** Nobody listens to a whole file before they answer. */
const LINES_SAID = 6

/** Many a question reads the same whatever it is about. */
function wordsOf({ question, context }: AgentPrompt): string {
  const lines = context.filter(line => line.trim() !== '')
  const more = lines.length - LINES_SAID
  const rest = more > 0 && `and ${more} more ${more === 1 ? 'line' : 'lines'}`
  return [question, ...lines.slice(0, LINES_SAID), rest].filter(Boolean).join('\n') || 'see the question'
}

import { useEffect, useRef } from 'react'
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

  const { signature, question } = snapshot?.prompt ?? {}
  useEffect(() => {
    if (signature !== undefined) announce(`${agentName} asks: ${question || 'see the question'}`)
  }, [signature, question, agentName])
}

import { useState } from 'react'
import type { AgentPrompt, PromptAnswer } from '../../../../shared/conversation/agent-prompt'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { errorWords } from '../../../../shared/text/error-words'

/** A question that is still there so long after its answer takes another one. */
const LEAVES_MS = 5000

export type AnswerWords =
  { optionIndex: number } | { optionIndices: number[]; customText?: string } | { customText: string }

interface Answer {
  signature: string
  words: AnswerWords
}

interface AnsweringOptions {
  sessionId: string
  prompt: AgentPrompt | null
  transport: Pick<ChatTransport, 'answerPrompt'>
  /** Also after an answer that was refused. */
  onAnswered(): void
}

export type Answering = ReturnType<typeof useAnswering>

/** Answers the agent's question. On a slow line, the question stays in sight for a while after it was answered. */
export function useAnswering({ sessionId, prompt, transport, onAnswered }: AnsweringOptions) {
  const [sent, setSent] = useState<Answer | null>(null)
  const [problem, setProblem] = useState<{ signature: string; message: string } | null>(null)
  const signature = prompt?.signature

  /** Answers whether it was taken. */
  const answer = async (words: AnswerWords): Promise<boolean> => {
    if (signature === undefined) return false
    const own = { signature, words }
    const forget = () => setSent(sent => (sent === own ? null : sent))
    const fail = (message: string) => {
      setProblem({ signature, message })
      forget()
    }
    setSent(own)
    setProblem(null)
    let isTaken = false
    try {
      const result = await transport.answerPrompt(sessionId, { signature, ...words } as PromptAnswer)
      isTaken = result.status !== 'rejected'
      if (result.status === 'rejected') fail(result.message)
      else setTimeout(forget, LEAVES_MS)
    } catch (failure) {
      fail(errorWords(failure))
    }
    onAnswered()
    return isTaken
  }
  return {
    answer,
    /** What is on its way, as long as the question is the same. */
    sending: sent?.signature === signature ? (sent?.words ?? null) : null,
    error: problem?.signature === signature ? (problem?.message ?? null) : null,
  }
}

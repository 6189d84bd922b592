import { useEffect, useRef, useState } from 'react'
import type { PromptAnswer } from '../../../../shared/conversation/agent-prompt'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { errorWords } from '../../../../shared/text/error-words'

/** A question that is read again after its answer, and still there so long afterwards, takes another one. */
const LEAVES_MS = 5000

export type AnswerWords =
  { optionIndex: number } | { optionIndices: number[]; customText?: string } | { customText: string }

interface Answer {
  signature: string
  words: AnswerWords
  /** What was known of the conversation when the answer was taken. */
  seen?: ConversationSnapshot | null
}

interface AnsweringOptions {
  sessionId: string
  snapshot: ConversationSnapshot | null
  transport: Pick<ChatTransport, 'answerPrompt'>
  /** Also after an answer that was refused. */
  onAnswered(): void
}

export type Answering = ReturnType<typeof useAnswering>

/** Answers the agent's question. On a bad line, the question stays in sight for a while after it was answered. */
export function useAnswering({ sessionId, snapshot, transport, onAnswered }: AnsweringOptions) {
  const [sent, setSent] = useState<Answer | null>(null)
  const [problem, setProblem] = useState<{ signature: string; message: string } | null>(null)
  const signature = snapshot?.prompt?.signature
  const latest = useRef(snapshot)
  latest.current = snapshot
  const isReadSince = sent?.seen !== undefined && sent.seen !== snapshot
  useEffect(() => {
    if (!isReadSince) return
    const timer = setTimeout(setSent, LEAVES_MS, null)
    return () => clearTimeout(timer)
  }, [isReadSince])

  /** Answers whether it was taken. */
  const answer = async (words: AnswerWords): Promise<boolean> => {
    if (signature === undefined) return false
    const own: Answer = { signature, words }
    // The next question may have been answered meanwhile.
    const becomes = (next: Answer | null) => setSent(sent => (sent === own ? next : sent))
    const fail = (message: string) => {
      setProblem({ signature, message })
      becomes(null)
    }
    setSent(own)
    setProblem(null)
    let isTaken = false
    try {
      const result = await transport.answerPrompt(sessionId, { signature, ...words } as PromptAnswer)
      isTaken = result.status !== 'rejected'
      if (result.status === 'rejected') fail(result.message)
      else becomes({ ...own, seen: latest.current })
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

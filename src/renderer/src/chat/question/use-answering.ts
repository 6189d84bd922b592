import { useEffect, useLayoutEffect, useRef } from 'react'
import { create } from 'zustand'
import type { AgentPrompt, AnswerWords, PromptAnswer } from '../../../../shared/conversation/agent-prompt'
import type { AnswerResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { errorWords } from '../../../../shared/text/error-words'

/** A question that is read again after its answer, and still there so long afterwards, takes another one. */
const LEAVES_MS = 5000

interface Answer {
  signature: string
  words: AnswerWords
  /** What was known of the conversation when the answer was taken, or came too late for the question. */
  seen?: ConversationSnapshot | null
  /** Why it was not taken. */
  problem?: string
}

/** The last answer in each session, also for whoever leaves its chat while that is on its way. */
const useAnswers = create<Record<string, Answer | null>>(() => ({}))

const setLast = (sessionId: string, answer: Answer | null) => useAnswers.setState({ [sessionId]: answer })

/** An answer is on its way to the session's question, which waits for it. */
export const useIsAnswering = (sessionId: string): boolean =>
  useAnswers(({ [sessionId]: last }) => last != null && last.problem === undefined && last.seen === undefined)

/** Shows an answer at its question until it was taken, and why it wasn't. Answers whether it was. */
export async function showWhileAnswered(
  sessionId: string,
  { signature, ...words }: PromptAnswer,
  result: Promise<AnswerResult>,
  latest: () => ConversationSnapshot | null,
): Promise<boolean> {
  const own: Answer = { signature, words }
  const becomes = (more: Partial<Answer>) => {
    // The next question may have been answered meanwhile.
    if (useAnswers.getState()[sessionId] === own) setLast(sessionId, { ...own, ...more })
  }
  setLast(sessionId, own)
  try {
    const answer = await result
    if (answer.status !== 'rejected') becomes({ seen: latest() })
    else if (answer.reason !== 'prompt_changed') becomes({ problem: answer.message })
    else becomes({ problem: answer.message, seen: latest() })
    return answer.status !== 'rejected'
  } catch (failure) {
    becomes({ problem: errorWords(failure) })
    return false
  }
}

/** What the person answered in their own words to questions that are sent off together. */
const ownWords = new Map<string, string[]>()

/** Notes an answer that was taken. Answers the own words that the agent gives back, if they were cancelled by it. */
export function ownWordsBack(sessionId: string, prompt: AgentPrompt, answer: AnswerWords): string {
  const isFirst = prompt.kind !== 'review' && !prompt.steps?.some(({ answered }) => answered)
  const words = isFirst ? [] : (ownWords.get(sessionId) ?? [])
  const own = 'customText' in answer ? answer.customText?.trim() : ''
  ownWords.set(sessionId, own ? [...words, own] : words)
  if (prompt.kind !== 'review') return ''
  ownWords.delete(sessionId)
  const isSentOff = 'optionIndex' in answer && answer.optionIndex === 0
  return isSentOff ? '' : words.join('\n')
}

interface AnsweringOptions {
  sessionId: string
  snapshot: ConversationSnapshot | null
  transport: Pick<ChatTransport, 'answerPrompt'>
  /** Also after an answer that was refused. */
  onAnswered(): void
  /** The agent puts these words of the person into its input box. */
  onWordsBack(words: string): void
}

export type Answering = ReturnType<typeof useAnswering>

/** Answers the agent's question. On a bad line, the question stays in sight for a while after it was answered. */
export function useAnswering(options: AnsweringOptions) {
  const { sessionId, snapshot, transport, onAnswered, onWordsBack } = options
  const last = useAnswers(answers => answers[sessionId] ?? null)
  const prompt = snapshot?.prompt
  const signature = prompt?.signature
  const latest = useRef(snapshot)
  latest.current = snapshot
  useEffect(() => {
    // By now, the same question would be a new one.
    if (useAnswers.getState()[sessionId]?.seen !== undefined) setLast(sessionId, null)
  }, [sessionId])
  const isReadSince = last?.seen !== undefined && last.seen !== snapshot
  const isOtherQuestion = last?.problem !== undefined && snapshot !== null && last.signature !== signature
  const isOver = isReadSince || isOtherQuestion
  useLayoutEffect(() => {
    if (!isReadSince || last.problem === undefined) return
    const { words, problem } = last
    // It is about what is there now, which may have been answered elsewhere: then there is nothing to say.
    setLast(sessionId, signature === undefined ? null : { signature, words, problem })
  })
  useEffect(() => {
    if (!isOver) return
    const timer = setTimeout(setLast, LEAVES_MS, sessionId, null)
    return () => clearTimeout(timer)
  }, [isOver, sessionId])

  /** Answers whether it was taken. */
  const answer = async (words: AnswerWords): Promise<boolean> => {
    if (!prompt) return false
    const own = { signature: prompt.signature, ...words } as PromptAnswer
    const result = transport.answerPrompt(sessionId, own)
    const isTaken = await showWhileAnswered(sessionId, own, result, () => latest.current)
    const back = isTaken && ownWordsBack(sessionId, prompt, words)
    if (back) onWordsBack(back)
    onAnswered()
    return isTaken
  }
  const own = last?.signature === signature ? last : null
  const isRefused = own?.problem !== undefined && own.seen === undefined
  return {
    answer,
    /** What is on its way, as long as the question is the same. */
    sending: own && !isRefused ? own.words : null,
    error: isRefused ? own.problem! : null,
  }
}

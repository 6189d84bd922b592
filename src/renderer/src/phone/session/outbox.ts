import type { PromptAnswer } from '../../../../shared/conversation/agent-prompt'
import type {
  AnswerResult,
  ChatRejection,
  SendResult,
  TakeDraftResult,
} from '../../../../shared/conversation/chat-result'
import type { SendOptions } from '../../../../shared/conversation/chat-transport'
import { errorWords } from '../../../../shared/text/error-words'
import {
  appendDraft,
  placeInDraft,
  readChatDraft,
  saveDraft,
  withMessage,
  withReturned,
} from '../../chat/composer/drafts'
import { showWhileAnswered } from '../../chat/question/use-answering'
import { showWhileSent } from '../../chat/view/sent-store'
import { readStorage, writeStorage } from '../../ui/local-storage'
import { computerWord } from '../../ui/mac'
import { showHandoffNotice } from '../../ui/notices/handoff-notice'
import { askFor, chatPath, NoAnswer } from '../requests/client'
import { AT_ONCE_MS, actingPost, newRequestId, REMEMBERED_MS, repeatSoon } from '../requests/repeating'
import { forgetQuestion } from './last-shown'

/**
 * Words on their way between the phone and the Mac. A phone may end the page at any moment, so what was asked for stays in
 * its storage until the Mac has answered, and the next page asks again.
 */
interface KeptRequest {
  requestId: string
  sessionId: string
  action: 'send' | 'answer' | 'draft-from-terminal' | 'discard-queued'
  body: Pick<SendOptions, 'clearDraft' | 'conversation' | 'waitsForAnswer'> & {
    text?: string
    answer?: PromptAnswer
    returned?: string
    id?: string
  }
  /** The words of a message that is taken back to go on with: the Mac has them no more then. */
  taken?: string
  /** In milliseconds since the epoch. */
  at: number
}

const KEY_START = 'phone-outbox:'
const MAY_HAVE_ARRIVED = `The ${computerWord} did not answer. Look whether your message arrived before you send it again.`

/** What is sent to one session arrives in its order. */
const lanes = new Map<string, Promise<unknown>>()

function deliver<Result extends { status: string }>(kept: KeptRequest): Promise<Result> {
  const { requestId, sessionId, action, body, at } = kept
  const key = KEY_START + requestId
  // At once: the message box forgets the words right after this.
  writeStorage(key, JSON.stringify(kept))
  const until = at + REMEMBERED_MS
  // Later, the words in the terminal would be others. But what was taken from there is asked for until it is here. An answer names
  // its question, and whoever takes a message back names that: it is good for as long as they wait.
  const actsUntil = action === 'draft-from-terminal' ? at + AT_ONCE_MS : until
  const request = actingPost(body, actsUntil, requestId)
  const path = chatPath(sessionId, action)
  const ask = () => repeatSoon(signal => askFor<Result>(path, { ...request, signal }), until)
  // Nothing that was sent has to arrive before a message is taken back, or a question answered.
  const lane = action === 'discard-queued' || action === 'answer' ? requestId : sessionId
  const answer = (lanes.get(lane) ?? Promise.resolve()).then(ask, ask)
  lanes.set(lane, answer)
  return answer.finally(() => {
    writeStorage(key, null)
    if (lanes.get(lane) === answer) lanes.delete(lane)
  })
}

const begin = (sessionId: string, action: KeptRequest['action'], body: KeptRequest['body']): KeptRequest => ({
  requestId: newRequestId(),
  sessionId,
  action,
  body,
  at: Date.now(),
})

const notDone = (message: string): ChatRejection => ({ status: 'rejected', reason: 'not_running', message })

const sendKept = (kept: KeptRequest): Promise<SendResult> =>
  deliver<SendResult>(kept).catch(error =>
    notDone(error instanceof NoAnswer ? MAY_HAVE_ARRIVED : errorWords(error)),
  )

async function answerKept(kept: KeptRequest): Promise<AnswerResult> {
  const result = await deliver<AnswerResult>(kept).catch(error => notDone(errorWords(error)))
  if (result.status !== 'rejected') forgetQuestion(kept.sessionId, kept.body.answer?.signature)
  return result
}

export const answerPrompt = (sessionId: string, answer: PromptAnswer) =>
  answerKept(begin(sessionId, 'answer', { answer }))

export const sendMessage = (sessionId: string, text: string, { clearDraft, conversation }: SendOptions) =>
  sendKept(
    begin(sessionId, 'send', {
      text,
      // With a question in sight, nobody can send.
      waitsForAnswer: true,
      ...(clearDraft !== undefined && { clearDraft }),
      ...(conversation !== undefined && { conversation }),
    }),
  )

export const takeDraft = (sessionId: string, returned?: string) =>
  deliver<TakeDraftResult>(begin(sessionId, 'draft-from-terminal', returned ? { returned } : {}))

/** Without an outcome when it was refused. */
export interface Discarding {
  status: string
  discarded?: boolean
  message?: string
}

/** Whether a waiting message was still there. */
export function wasWaiting({ discarded, message }: Discarding): boolean {
  if (discarded === undefined) throw new Error(message)
  return discarded
}

const deliverTaken = async (kept: KeptRequest) => wasWaiting(await deliver<Discarding>(kept))

/** Takes a waiting message back for the person to go on with. Answers whether it was still there. */
export const takeBackQueued = (sessionId: string, id: string, taken: string) =>
  deliverTaken({ ...begin(sessionId, 'discard-queued', { id }), taken })

/** Goes on with what an earlier page had begun. Nothing is typed twice, and what can't go is written in its chat again. */
export async function resumeOutbox(): Promise<void> {
  const kept = Object.keys(localStorage)
    .filter(key => key.startsWith(KEY_START))
    .map((key): KeptRequest => JSON.parse(readStorage(key)!))
    .sort((one, other) => one.at - other.at)
  await Promise.all(kept.map(resume))
}

async function resume(kept: KeptRequest): Promise<void> {
  const { sessionId, action, body } = kept
  if (action === 'send') {
    const result = await showWhileSent(sessionId, body.text!, sendKept(kept), { at: kept.at })
    if (result.status !== 'rejected') return
    const join = (now: string, text: string) => withReturned(sessionId, now, text)
    saveDraft(sessionId, withMessage(readChatDraft(sessionId), body.text!, join))
    showHandoffNotice(sessionId, result.message)
    return
  }
  if (action === 'answer') {
    await showWhileAnswered(sessionId, body.answer!, answerKept(kept), () => null)
    return
  }
  if (action === 'discard-queued') {
    const place = placeInDraft(sessionId)
    if (await deliverTaken(kept).catch(() => false)) appendDraft(sessionId, kept.taken!, place)
    return
  }
  const result = await deliver<TakeDraftResult>(kept).catch(() => null)
  if (result?.status === 'moved') appendDraft(sessionId, result.text)
}

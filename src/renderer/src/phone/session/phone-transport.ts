/*
 * Connects the chat view to the Mac through requests and, while a chat is subscribed, a live
 * socket. Reads go through ConversationReads; those of the open session are also kept in
 * last-shown and reported to the listener. From the socket it takes only the news that something
 * changed. Sent words, answers and messages taken back go through the outbox, which outlives the
 * page, while other actions repeat only as long as this page lives. subscribe sets openId, and
 * getConversation looks at it, so reads made before subscribing are returned but not reported.
 */
import type { ConversationChanges } from '../../../../shared/conversation/changes'
import type { AttachResult } from '../../../../shared/conversation/chat-result'
import type { BackgroundTasks, ChatFile, ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import type { ChatThread } from '../../../../shared/conversation/threads'
import { hasEndedTurn, lastWordsAt } from '../../../../shared/conversation/work'
import type { Attaching, PhoneChatEvent } from '../../../../shared/phone/api'
import { errorWords } from '../../../../shared/text/error-words'
import { ConversationReads } from '../../chat/reading/conversation-reads'
import type { ChatReading } from '../app/known-sessions'
import type { Mac } from '../app/mac'
import { openWebAddress } from '../open-web-address'
import { askFor, chatPath, jsonPost, read } from '../requests/client'
import { LiveSocket } from '../requests/live-socket'
import {
  AT_ONCE_MS,
  actingPost,
  newRequestId,
  REMEMBERED_MS,
  repeatSoon,
  repeatUntilAnswered,
} from '../requests/repeating'
import { keepShown, shownBefore } from './last-shown'
import { answerPrompt, type Discarding, sendMessage, takeBackQueued, takeDraft, wasWaiting } from './outbox'

const MAX_ATTACH_BYTES = 32 * 1024 * 1024
/** What may be large takes its time on a slow line. */
const LARGE_MS = 120_000
/** What a line that breaks may cost. Slow lines take some seconds for it. */
const PIECE_BYTES = 256 * 1024

/** Does something in a chat once, and asks again until the Mac answers. */
function act<Result extends { status: string }>(
  sessionId: string,
  action: string,
  body: object = {},
  forMs = REMEMBERED_MS,
): Promise<Result> {
  // One moment serves twice: it goes into the request and it ends the asking, so both run out
  // together.
  const until = Date.now() + forMs
  return repeatUntilAnswered(asking<Result>(sessionId, action, body, until), until)
}

/**
 * Builds the request once and returns a function that sends it with a new signal for each try.
 * Built inside that function, each repetition would be a request of its own.
 */
function asking<Result extends { status: string }>(
  sessionId: string,
  action: string,
  body: object,
  until: number,
) {
  const request = actingPost(body, until)
  const path = chatPath(sessionId, action)
  return (signal: AbortSignal) => askFor<Result>(path, { ...request, signal })
}

/** Does something at once or not at all, and asks for as long as the Mac remembers it what became of it. */
function actAtOnce<Result extends { status: string }>(sessionId: string, action: string): Promise<Result> {
  // Read once, so both deadlines count from the same moment. The one from AT_ONCE_MS travels with
  // the request, the one from REMEMBERED_MS ends the asking.
  const now = Date.now()
  return repeatSoon(asking<Result>(sessionId, action, {}, now + AT_ONCE_MS), now + REMEMBERED_MS)
}

const failed =
  <Reason extends string>(reason: Reason) =>
  (error: unknown) =>
    ({ status: 'rejected', reason, message: errorWords(error) }) as const

/** One field of what the Mac knows of a session's chat. */
async function readField<Value>(
  sessionId: string,
  action: string,
  field: string,
  query: Record<string, string> = {},
  init?: RequestInit,
): Promise<Value> {
  // URLSearchParams escapes the values, so search words can be passed as they were typed.
  const path = `${chatPath(sessionId, action)}?${new URLSearchParams(query)}`
  // The exclamation mark is for the type checker alone: a null passes through, as readLarge
  // expects.
  return (await read<Record<string, Value>>(path, [field], init))[field]!
}

const or =
  <Value>(value: Value) =>
  () =>
    value

/** One that the line loses on its way is asked for again. */
const readLarge = (sessionId: string, action: string, field: string, ref: string) =>
  repeatUntilAnswered(
    signal => readField<string | null>(sessionId, action, field, { ref }, { signal }),
    Date.now() + REMEMBERED_MS,
    LARGE_MS,
  ).catch(or(null))

/**
 * Outside the transport, so that a new transport still finds the threads an earlier one read.
 */
const lastThreads = new Map<string, ChatThread[]>()

type FileOpener = (sessionId: string, path: string, line?: number) => void

/**
 * The order of the checks decides. A question wins over everything, then an ended last turn means
 * idle even while working is still set. With working false and a last turn that has not ended, the
 * answer is null, not idle.
 */
function stateIn({ working, prompt, turns }: ConversationSnapshot): ChatReading['state'] {
  if (prompt) return 'waiting'
  const last = turns.at(-1)
  // Its screen may show work for a moment longer.
  if (last && hasEndedTurn(last)) return 'idle'
  return working ? 'working' : null
}

/** Hears of the chat that is shown. */
export type ChatListener = Pick<Mac, 'chatAsked' | 'chatRead' | 'chatClosed' | 'answering' | 'stateOf'>

/** How the phone's chats reach their conversations. */
export function createPhoneChatTransport(onOpenFile: FileOpener, listener: ChatListener): ChatTransport {
  // Carries answeredAt past ConversationReads, which gets the changes without it, to the report in
  // getConversation.
  let readAt = 0
  const reads = new ConversationReads(async (sessionId, limit, known) => {
    const { answeredAt, ...changes } = await read<ConversationChanges>(
      chatPath(sessionId, 'conversation'),
      ['turnIds', 'changed'],
      jsonPost({ limit, known }),
    )
    readAt = answeredAt
    return changes
  })
  /** The conversations that the page shows. */
  const shown = new Map<string, string | undefined>()
  // The session whose chat is subscribed. Unsubscribing clears it whichever session it names, so
  // one chat has to unsubscribe before the next subscribes.
  let openId: string | null = null
  const threadListeners = new Map<string, Set<() => void>>()
  const tellThreads = (sessionId: string) => {
    // Goes over a copy, because a listener may subscribe or unsubscribe while it is told.
    for (const listener of [...(threadListeners.get(sessionId) ?? [])]) listener()
  }
  return {
    getConversation: async (sessionId, limit) => {
      const reading = reads.read(sessionId, limit)
      // Told before the answer is here and given the promise itself, so the listener can also
      // learn of a read that fails.
      if (sessionId === openId) listener.chatAsked(reading)
      const snapshot = (await reading)!
      shown.set(sessionId, snapshot.conversation)
      // Looked at again after the wait: the chat may have been left meanwhile, and then it must
      // not be reported as shown.
      if (sessionId !== openId) return snapshot
      keepShown(sessionId, snapshot)
      const { prompt, turns } = snapshot
      listener.chatRead(sessionId, {
        state: stateIn(snapshot),
        ...(prompt && { question: prompt.question }),
        saidAt: lastWordsAt(turns),
        readAt,
      })
      return snapshot
    },
    lastConversation: (sessionId, limit) => {
      // With a limit, this shortens the kept snapshot for good, not just for this call. Noting its
      // conversation lets a message name it before the first read is back.
      const snapshot = shownBefore(sessionId, limit)
      if (snapshot) shown.set(sessionId, snapshot.conversation)
      return snapshot
    },
    subscribe(sessionId, onChange) {
      openId = sessionId
      const unwatch = reads.watch(sessionId)
      const socket = new LiveSocket(chatPath(sessionId, 'events'), {
        stableMs: 0,
        onOpening(isFirst) {
          if (isFirst) return
          // Nobody has told what happened meanwhile.
          onChange(-1)
          tellThreads(sessionId)
        },
        onOpen: () => socket.noteGood(),
        onMessage(message) {
          // The cast checks nothing at run time, hence the test for a number below. A changed
          // event without one is ignored.
          const event = message as PhoneChatEvent
          if (event.type === 'changed' && typeof event.revision === 'number') onChange(event.revision)
          else if (event.type === 'threads') tellThreads(sessionId)
        },
      })
      socket.renew()
      return () => {
        // Cleared before chatClosed, so that a read still on its way reports nothing afterwards.
        openId = null
        listener.chatClosed()
        socket.end()
        unwatch()
      }
    },
    send: (sessionId, text, options) => {
      const conversation = shown.get(sessionId)
      // The conversation comes last and wins over one in the options. If none was shown, the key
      // is left out and the options stand.
      return sendMessage(sessionId, text, { ...options, ...(conversation !== undefined && { conversation }) })
    },
    cancelQueued: async sessionId => {
      // The action names no message, so a try that took effect late could hit messages queued
      // since. A failure is only logged, and the caller's promise resolves either way.
      await act(sessionId, 'cancel-queued', {}, AT_ONCE_MS).catch(error =>
        console.error('[chat] Waiting messages were not withdrawn:', error),
      )
    },
    // With the words given, the outbox keeps them in storage until the Mac has answered. Both ways
    // end in wasWaiting: true or false for whether the message was there, an error when it was
    // refused.
    discardQueued: async (sessionId, id, taken) =>
      taken !== undefined
        ? takeBackQueued(sessionId, id, taken)
        : wasWaiting(await act<Discarding>(sessionId, 'discard-queued', { id })),
    sendQueuedNow: (sessionId, id) =>
      act<Awaited<ReturnType<ChatTransport['sendQueuedNow']>>>(
        sessionId,
        'send-queued-now',
        { id },
        AT_ONCE_MS,
      ).catch(failed('not_running')),
    placeDraftInTerminal: (sessionId, text) =>
      act<Awaited<ReturnType<NonNullable<ChatTransport['placeDraftInTerminal']>>>>(
        sessionId,
        'draft-to-terminal',
        { text },
        AT_ONCE_MS,
      ).catch(or({ status: 'refused', reason: 'not_running' } as const)),
    takeTerminalDraft: (sessionId, returned) =>
      takeDraft(sessionId, returned).catch(or({ status: 'empty' } as const)),
    // Later it would stop another turn.
    interrupt: sessionId =>
      actAtOnce<Awaited<ReturnType<ChatTransport['interrupt']>>>(sessionId, 'interrupt').catch(
        failed('not_running'),
      ),
    answerPrompt: (sessionId, answer) => {
      const result = answerPrompt(sessionId, answer)
      listener.answering(sessionId, result)
      return result
    },
    fork: (sessionId, request) =>
      act<Awaited<ReturnType<NonNullable<ChatTransport['fork']>>>>(sessionId, 'fork', { request }).catch(
        failed('failed'),
      ),
    attachFile,
    getThreads: async sessionId => {
      const threads = await readField<ChatThread[]>(sessionId, 'threads', 'threads')
      // Reached only after a good read; when one fails, the earlier list stays and the error goes
      // to the caller.
      lastThreads.set(sessionId, threads)
      return threads
    },
    // The list may be old, so each status is taken from the listener instead. Anything but waiting
    // or working, even an unknown state, becomes idle.
    lastThreads: sessionId =>
      lastThreads.get(sessionId)?.map(thread => {
        const state = listener.stateOf(thread.childId)
        return { ...thread, status: state === 'waiting' || state === 'working' ? state : 'idle' }
      }),
    subscribeThreads(sessionId, onChange) {
      const listeners = threadListeners.get(sessionId) ?? new Set()
      // A function of its own for each subscription. A Set holds the same function once, so with a
      // shared onChange the first to leave would silence the other.
      const listener = () => onChange()
      threadListeners.set(sessionId, listeners.add(listener))
      return () => {
        listeners.delete(listener)
        if (listeners.size === 0) threadListeners.delete(sessionId)
      }
    },
    getImage: (sessionId, ref) => readLarge(sessionId, 'image', 'image', ref),
    getToolOutput: (sessionId, ref) => readLarge(sessionId, 'tool-output', 'output', ref),
    listCommands: sessionId => readField<[]>(sessionId, 'commands', 'commands'),
    listBackgroundTasks: sessionId =>
      read<BackgroundTasks>(chatPath(sessionId, 'background'), ['tasks', 'serverTime']),
    searchFiles: (sessionId, q) => readField<[]>(sessionId, 'files', 'files', { q }).catch(or([])),
    listSessionMentions: (sessionId, q) =>
      readField<[]>(sessionId, 'mentions', 'sessions', { q }).catch(or([])),
    openFile: async (sessionId, path, line) => onOpenFile(sessionId, path, line),
    openLink: openWebAddress,
  }
}

/**
 * Sends the file in pieces of at most PIECE_BYTES until the Mac answers with something other than
 * attaching. If each piece arrives whole, 614,400 bytes go out as 262,144, another 262,144 and the
 * last 90,112.
 */
async function attachFile(sessionId: string, file: ChatFile): Promise<AttachResult> {
  // Checked before the file is read into memory. A file of exactly the limit is still taken.
  if (file.size > MAX_ATTACH_BYTES) {
    const message = `Files are limited to ${MAX_ATTACH_BYTES / 1024 / 1024} MB.`
    return { status: 'rejected', reason: 'too_large', message }
  }
  // One requestId for all pieces and their repetitions, so they can be told to belong together.
  const query = new URLSearchParams({ name: file.name || 'phone-photo', requestId: newRequestId() })
  try {
    const bytes = await file.arrayBuffer()
    query.set('size', `${bytes.byteLength}`)
    // Without a condition, because the answer ends it. An empty file takes a turn too, with an
    // empty piece.
    for (let from = 0; ; ) {
      query.set('from', `${from}`)
      const path = `${chatPath(sessionId, 'attach')}?${query}`
      const request = {
        method: 'POST',
        headers: { 'Content-Type': 'application/octet-stream' },
        body: bytes.slice(from, from + PIECE_BYTES),
      }
      // The time starts anew for each piece, so a large file may take longer than REMEMBERED_MS in
      // all.
      const answer = await repeatUntilAnswered(
        signal => askFor<AttachResult | Attaching>(path, { ...request, signal }),
        Date.now() + REMEMBERED_MS,
        LARGE_MS,
      )
      if (answer.status !== 'attaching') return answer
      // Taken from the answer and not counted up here, so the next piece begins where the Mac's
      // bytes end.
      from = answer.arrived
    }
  } catch (error) {
    // Errors from sending end here too, not just those from reading the file; the message tells
    // them apart.
    return { status: 'rejected', reason: 'unreadable', message: errorWords(error) }
  }
}

export const PHONE_CHAT_TURN_PAGE = 20

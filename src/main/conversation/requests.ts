/*
 * Connects what the windows ask about chats to the conversation service, with a check of each
 * argument's kind in between; a wrong kind gets an empty answer or a refusal instead of an
 * exception. Sending also watches whether the asking page goes meanwhile, because a refusal would
 * then reach nobody. registerChatWatches keeps its own list of subscriptions per page, so that
 * forgetPage can return them for a page that no longer does so itself.
 */
import type { EventEmitter } from 'node:events'
import { isAbsolute } from 'node:path'
import type { WindowRequests } from '../../bridge/types'
import type { Openers } from '../../platform/openers'
import type { PromptAnswer } from '../../shared/conversation/agent-prompt'
import type { PlaceDraftResult, TakeDraftResult } from '../../shared/conversation/chat-result'
import type { Outcome } from '../../shared/records/results'
import { BROWSER_PAGE_EXTENSIONS, fileExtension } from '../../shared/text/file-paths'
import { asRecord, isRecord } from '../disk/json-record'
import { exists } from '../disk/paths'
import type { Drafts } from '../drafts/drafts'
import type { ConversationService } from './conversation-service'
import { saveChatAttachment } from './files/attachments'
import { noLongerWaiting, reject } from './rejections'
import { noBackgroundTasks } from './sessions/background'

interface ChatRequestDependencies {
  chats: ConversationService
  openers: Pick<Openers, 'openDocument'>
  attachmentRoot(): string
  aliasesLoaded(): Promise<void>
  drafts: Pick<Drafts, 'remove'>
  pages: EventEmitter<{ gone: [pageId: number] }>
  /** Offers a page to the dock for documents, which may not be there. */
  openInDock(path: string, sessionId?: string): Promise<'opened' | 'unavailable'>
}

const isText = (value: unknown): value is string => typeof value === 'string'
const NO_DRAFT: PlaceDraftResult = { status: 'refused', reason: 'empty' }
const NOTHING_TYPED: TakeDraftResult = { status: 'empty' }
const noSuchSession = () => reject('not_running', 'No such session.')

/** What the windows' chats ask. Whatever a page sends, only arguments of the right kind get through. */
export function registerChatRequests(requests: WindowRequests, deps: ChatRequestDependencies): void {
  const { chats } = deps
  requests.handle('getConversation', (_, id, limit) =>
    isText(id) ? chats.getConversation(id, numberOrNone(limit)) : null,
  )
  requests.handle('getConversationChanges', (_, id, limit, known: unknown) =>
    isText(id)
      ? chats.getConversationChanges(id, numberOrNone(limit), Array.isArray(known) ? known : [])
      : null,
  )
  // The draft goes first, then the page is watched, then the message is sent. Watching has to
  // begin before the wait, since a page that goes during it is announced once and would be missed.
  requests.handle('sendChatMessage', async ({ pageId }, id, text, options: unknown) => {
    if (!isText(id) || !isText(text)) return reject('empty', 'Nothing to send.')
    const { clearDraft, draft } = asRecord(options)
    if (isText(draft)) deps.drafts.remove(draft, pageId)
    const page = watchPage(deps.pages, pageId)
    const result = await chats.send(id, text, undefined, isText(clearDraft) ? { clearDraft } : {})
    // isGone comes first in the condition because asking it also takes the listener away, which
    // must happen for a sent message too. The refused text is kept only if nobody is left to show
    // it.
    if (page.isGone() && result.status === 'rejected') chats.keepUnsent(id, text, result)
    return result
  })
  requests.handle('cancelQueuedChat', (_, id) => {
    if (isText(id)) chats.cancelQueued(id)
  })
  // Wrong arguments answer false, the same as a message that is no longer there.
  requests.handle(
    'discardQueuedChat',
    (_, id, messageId) => isText(id) && isText(messageId) && chats.discardQueued(id, messageId),
  )
  requests.handle('sendQueuedChatNow', (_, id, messageId) =>
    isText(id) && isText(messageId) ? chats.sendQueuedNow(id, messageId) : noLongerWaiting(),
  )
  requests.handle('interruptChat', (_, id) => (isText(id) ? chats.interrupt(id) : noSuchSession()))
  requests.handle('answerPrompt', (_, id, answer: unknown) =>
    isText(id) && isAnswer(answer)
      ? chats.answerPrompt(id, answer)
      : reject('bad_answer', 'Pick an option or type an answer.'),
  )
  requests.handle('placeChatDraftInTerminal', (_, id, text) =>
    isText(id) && isText(text) ? chats.placeDraftInTerminal(id, text) : NO_DRAFT,
  )
  requests.handle('takeTerminalDraft', (_, id, returned) =>
    isText(id)
      ? chats.takeTerminalDraft(id, undefined, isText(returned) ? returned : undefined)
      : NOTHING_TYPED,
  )
  requests.handle('forkChat', async (_, id, request: unknown) => {
    if (!isText(id) || !isRecord(request)) return reject('unknown_session', 'No such session.')
    // The fork waits until the aliases are loaded, so it never begins without them.
    await deps.aliasesLoaded()
    return chats.fork(id, request as unknown as Parameters<typeof chats.fork>[1])
  })

  requests.handle('getChatImage', (_, id, ref) =>
    isText(id) && isText(ref) ? chats.getImage(id, ref) : null,
  )
  requests.handle('getChatToolOutput', (_, id, ref) =>
    isText(id) && isText(ref) ? chats.getToolOutput(id, ref) : null,
  )
  requests.handle('listChatCommands', (_, id) => (isText(id) ? chats.commandsFor(id) : []))
  requests.handle('listChatBackgroundTasks', (_, id) =>
    isText(id) ? chats.listBackgroundTasks(id) : noBackgroundTasks(),
  )
  requests.handle('saveChatAttachment', (_, name, bytes) =>
    saveChatAttachment(deps.attachmentRoot(), isText(name) ? name : 'pasted', bytes),
  )
  requests.handle('openChatPath', (_, path, sessionId) =>
    openPath(deps, path, isText(sessionId) ? sessionId : undefined),
  )
}

/** What is refused goes back to the page that sent it. That may have ended meanwhile. */
function watchPage(pages: ChatRequestDependencies['pages'], pageId: number): { isGone(): boolean } {
  let isGone = false
  const hear = (id: number) => {
    // Other pages' ids arrive here too. Once true it stays true, whichever page goes next.
    isGone ||= id === pageId
  }
  pages.on('gone', hear)
  return {
    // Meant to be asked once, at the end: it stops listening, so later departures no longer change
    // the answer.
    isGone: () => {
      pages.off('gone', hear)
      return isGone
    },
  }
}

const numberOrNone = (value: unknown) => (typeof value === 'number' ? value : undefined)

/**
 * An answer needs its signature and at least one way of answering: a whole number as the option, a
 * list of options, or typed words. A signature alone is refused.
 */
function isAnswer(value: unknown): value is PromptAnswer {
  if (!isRecord(value) || !isText(value['signature'])) return false
  const { optionIndex, optionIndices, customText } = value
  return Number.isInteger(optionIndex) || Array.isArray(optionIndices) || isText(customText)
}

/** Opens a file that a chat names with the system's own program for it. */
async function openPath(
  { openers, openInDock }: ChatRequestDependencies,
  path: unknown,
  sessionId: string | undefined,
): Promise<Outcome> {
  // The order matters: isAbsolute and exists get a text only, and a relative path is refused
  // before the disk is asked.
  if (!isText(path) || !isAbsolute(path) || !(await exists(path)))
    return { success: false, error: 'File not found' }
  const isPage = BROWSER_PAGE_EXTENSIONS.has(fileExtension(path))
  // Only a page for browsers is offered to the dock. If the dock is unavailable, the page goes on
  // to the system's program like any other file.
  if (isPage && (await openInDock(path, sessionId)) === 'opened') return { success: true }
  const error = await openers.openDocument(path)
  return error ? { success: false, error } : { success: true }
}

/** Counts how often each page watches a conversation: a page that is gone gives nothing back itself. */
export function registerChatWatches(
  requests: WindowRequests,
  chats: Pick<ConversationService, 'subscribe' | 'unsubscribe'>,
): { forgetPage(pageId: number): void } {
  // A page's list holds an id once per subscription, so duplicates are meant: a page that shows
  // "a" twice has ['a', 'a'] and owes two unsubscribes.
  const watches = new Map<number, string[]>()
  requests.handle('subscribeConversation', ({ pageId }, id) => {
    if (!isText(id)) return
    watches.set(pageId, [...(watches.get(pageId) ?? []), id])
    chats.subscribe(id)
  })
  requests.handle('unsubscribeConversation', ({ pageId }, id) => {
    const own = watches.get(pageId) ?? []
    const index = own.indexOf(id)
    // A page can't give back what it never took, which would end another page's subscription.
    if (index < 0) return
    // Takes out one entry only: ['a', 'a', 'b'] without one "a" leaves ['a', 'b'].
    watches.set(pageId, own.toSpliced(index, 1))
    chats.unsubscribe(id)
  })
  return {
    forgetPage(pageId) {
      for (const id of watches.get(pageId) ?? []) chats.unsubscribe(id)
      // Without this, a second call for the same page would give everything back again.
      watches.delete(pageId)
    },
  }
}

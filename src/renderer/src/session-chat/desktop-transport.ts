/*
 * Connects the chat views of this window to the main process: most methods pass straight on to
 * window.api, the others add what the window itself knows. Reading a conversation goes through one
 * shared ConversationReads and also notes the session's working folder. File search, revealing and
 * opening in the editor later use that folder, so they depend on an earlier read. Who opens files
 * inside the window is registered from outside through setChatFileOpener.
 */
import type { ChatTransport, OpenMode } from '../../../shared/conversation/chat-transport'
import { canBeMentioned } from '../../../shared/conversation/file-mentions'
import type { ConversationSnapshot } from '../../../shared/conversation/snapshot'
import { getSessionCatalog } from '../../../shared/organisation/session-catalog'
import { sessionMentionsFor } from '../../../shared/organisation/session-mentions'
import { ConversationReads } from '../chat/reading/conversation-reads'
import { showToast } from '../ui/notices/toast'

/**
 * 33,554,432 bytes. It bounds files whose content is read here and handed over, not those attached
 * by their path. The message of the rejection names the same limit and has to change with it.
 */
const MAX_ATTACH_BYTES = 32 * 1024 * 1024
const SEARCH_RESULTS = 30

/** The last working folder that each session's conversation named. */
const cwdBySession = new Map<string, string>()

/** Where a chat's agent works, once its conversation was read. */
export const chatFolder = (sessionId: string) => cwdBySession.get(sessionId)

type ChatFileOpener = (path: string, line: number | undefined, sessionId: string, mode?: OpenMode) => void

/**
 * One opener for the whole window: setting another replaces the one before, and null gives files
 * back to the system.
 */
let openFile: ChatFileOpener | null = null

/** Who shows files that are named in chats; without anybody, the system does. */
export function setChatFileOpener(opener: ChatFileOpener | null): void {
  openFile = opener
}

/** Opens a file in the program that the system has for it. */
export async function openChatFileOutside(path: string, sessionId?: string): Promise<void> {
  // Gives a rejected call the shape of a failed outcome, so that both end in the same toast.
  const failed = ({ message }: Error) => ({ success: false as const, error: message })
  const outcome = await window.api.openChatPath(path, sessionId).catch(failed)
  if (outcome.success) return
  // Without a slash lastIndexOf gives -1, so the cut starts at 0 and the whole path is the name.
  const name = path.slice(path.lastIndexOf('/') + 1)
  showToast({ tone: 'failed', text: `“${name}” could not be opened: ${outcome.error}` })
}

/**
 * Shared by all chats that use this transport, so getConversation and subscribe work on the same
 * reads.
 */
const reads = new ConversationReads((sessionId, limit, known) =>
  window.api.getConversationChanges(sessionId, limit, known),
)

/**
 * Stands in when a read yields no snapshot, so that callers of getConversation needn't handle
 * null.
 */
const emptySnapshot = (sessionId: string): ConversationSnapshot => ({
  sessionId,
  agent: null,
  unavailable: 'no-conversation',
  turns: [],
  totalTurns: 0,
  truncated: false,
  working: false,
  prompt: null,
  suggestion: null,
  queued: [],
  unsent: [],
  meta: null,
  terminalOpened: null,
  revision: 0,
})

/**
 * Returns a handler for catch: these calls have nobody waiting for their outcome, so a failure is
 * written to the console instead of becoming an unhandled rejection.
 */
const logged = (what: string) => (error: unknown) => console.error(`[chat] ${what}:`, error)

/** A path with the line and the column that may follow it. */
const PLACE = /^([^\r\n]+?)(?::(\d+)(?::(\d+))?)?$/

/** How the chats of this window reach their conversations. */
export const desktopTransport: ChatTransport = {
  async getConversation(sessionId, limit) {
    const snapshot = await reads.read(sessionId, limit)
    // A snapshot without a folder leaves the last known one in place.
    if (snapshot?.cwd) cwdBySession.set(sessionId, snapshot.cwd)
    return snapshot ?? emptySnapshot(sessionId)
  },
  subscribe(sessionId, onChange) {
    const unwatch = reads.watch(sessionId)
    window.api.subscribeConversation(sessionId).catch(logged('A conversation could not be watched'))
    // The event tells of changes in any conversation, hence the comparison of ids.
    const stop = window.api.onConversationChanged(change => {
      if (change.sessionId === sessionId) onChange(change.revision)
    })
    // Undoes the three steps above. The listener goes first, so onChange isn't called any more
    // while the main process is still being told.
    return () => {
      stop()
      unwatch()
      window.api.unsubscribeConversation(sessionId).catch(logged('A conversation is still watched'))
    }
  },
  send: (sessionId, text, options) => window.api.sendChatMessage(sessionId, text, options),
  cancelQueued: sessionId => window.api.cancelQueuedChat(sessionId),
  discardQueued: (sessionId, id) => window.api.discardQueuedChat(sessionId, id),
  sendQueuedNow: (sessionId, id) => window.api.sendQueuedChatNow(sessionId, id),
  placeDraftInTerminal: (sessionId, text) => window.api.placeChatDraftInTerminal(sessionId, text),
  takeTerminalDraft: (sessionId, returned) => window.api.takeTerminalDraft(sessionId, returned),
  interrupt: sessionId => window.api.interruptChat(sessionId),
  fork: (sessionId, request) => window.api.forkChat(sessionId, request),
  getThreads: sessionId => window.api.getChatThreads(sessionId),
  subscribeThreads(sessionId, onChange) {
    const stop = window.api.onChatThreadsChanged(change => change.sessionId === sessionId && onChange())
    window.api.subscribeChatThreads(sessionId).catch(logged('Threads could not be watched'))
    return () => {
      stop()
      window.api.unsubscribeChatThreads(sessionId).catch(logged('Threads are still watched'))
    }
  },
  answerPrompt: (sessionId, answer) => window.api.answerPrompt(sessionId, answer),
  async attachFile(_, file) {
    // Not every File has a path on disk, pasted content for one. A failed lookup counts as no path
    // and leads on to copying the bytes.
    const path = await window.api.getFilePath(file).catch(() => '')
    // A file that can be mentioned is attached by its path, whatever its size, and its content
    // isn't read here.
    if (path && canBeMentioned(path)) return { status: 'attached', path }
    // Must come before arrayBuffer, which would load the whole file into memory.
    if (file.size > MAX_ATTACH_BYTES) {
      return { status: 'rejected', reason: 'too_large', message: 'Files are limited to 32 MB.' }
    }
    try {
      const bytes = new Uint8Array(await file.arrayBuffer())
      return await window.api.saveChatAttachment(file.name || 'pasted', bytes)
    } catch (error) {
      // Catches a failed read as well as a failed save; both are reported as unreadable, with the
      // error's own message.
      return { status: 'rejected', reason: 'unreadable', message: (error as Error).message }
    }
  },
  getImage: (sessionId, ref) => window.api.getChatImage(sessionId, ref),
  getToolOutput: (sessionId, ref) => window.api.getChatToolOutput(sessionId, ref),
  listCommands: sessionId => window.api.listChatCommands(sessionId),
  listBackgroundTasks: sessionId => window.api.listChatBackgroundTasks(sessionId),
  async searchFiles(sessionId, query) {
    const cwd = cwdBySession.get(sessionId)
    // Before the first read that named a folder there is nowhere to search, so the result is empty
    // rather than an error.
    if (cwd === undefined) return []
    const found = await window.api.searchFiles(cwd, query)
    return found.files.slice(0, SEARCH_RESULTS).map(({ relativePath }) => relativePath)
  },
  async listSessionMentions(sessionId, query) {
    // The recent sessions are an extra: if they can't be had, the mentions are still made from the
    // catalogue.
    const viewedIds = await window.api.getRecentSessions().catch(() => [])
    return sessionMentionsFor({ ...getSessionCatalog(), sessionId, viewedIds, query })
  },
  listPluginMentions: (sessionId, query) => window.api.pluginMentions(query, sessionId),
  async openFile(sessionId, path, line, mode) {
    if (openFile) openFile(path, line, sessionId, mode)
    else await openChatFileOutside(path, sessionId)
  },
  openLink(url) {
    // Web and mail addresses go to the system, whatever the case of their scheme; any other link
    // does nothing.
    if (/^(?:https?|mailto):/i.test(url)) {
      window.api.openExternal(url).catch(logged('A link could not be opened'))
    }
  },
  async revealPath(sessionId, path) {
    // Drops a trailing line and column: src/a.ts:12:5 gives src/a.ts. A text that doesn't fit the
    // pattern, such as one with a line break, is passed on whole.
    const [, file = path] = PLACE.exec(path) ?? []
    return window.api.revealInFinder(file, cwdBySession.get(sessionId))
  },
  async openPathInEditor(sessionId, path) {
    const [, file, line, column] = PLACE.exec(path) ?? []
    // Here a text that doesn't fit the pattern ends the attempt, unlike in revealPath.
    if (!file) return false
    // For src/a.ts:12 this gives 12 and undefined. The check keeps a missing part undefined, where
    // Number would make NaN of it.
    const place = [line, column].map(text => (text === undefined ? undefined : Number(text)))
    const outcome = await window.api.openFileInEditor(file, cwdBySession.get(sessionId) ?? '', ...place)
    return outcome.success
  },
  dictation: {
    status: () => window.api.dictationStatus(),
    start: context => window.api.startDictation(context),
    stop: id => void window.api.stopDictation(id).catch(logged('Dictation did not stop')),
    cancel: (id, reason) =>
      void window.api.cancelDictation(id, reason).catch(logged('Dictation did not end')),
    report: (id, outcome) =>
      void window.api.reportDictation(id, outcome).catch(logged('Dictation was not reported')),
    onEvent: listener => window.api.onDictationEvent(listener),
  },
}

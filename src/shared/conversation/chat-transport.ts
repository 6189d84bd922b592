import type { DictationControls } from '../dictation'
import type { SessionMention } from '../organisation/session-mentions'
import type { PluginMentionGroup } from '../plugins/mentions'
import type { PromptAnswer } from './agent-prompt'
import type { BackgroundTask } from './background-task'
import type { ChatCommand } from './chat-command'
import type {
  AnswerResult,
  AttachResult,
  ForkResult,
  PlaceDraftResult,
  SendResult,
  StopResult,
  TakeDraftResult,
} from './chat-result'
import type { ConversationSnapshot } from './snapshot'
import type { ChatThread, ForkRequest } from './threads'

/**
 * The one way from a chat to the conversation behind it; a window and the phone page each bring their own.
 * Whoever needs an optional member asks first whether it is there. Any call may fail.
 */
export interface ChatTransport {
  /** The last turns, as many as the limit says. */
  getConversation(sessionId: string, limit: number): Promise<ConversationSnapshot>
  /** As this page showed it last, where reading it again may take long. A limit is for a chat that shows it again. */
  lastConversation?(sessionId: string, limit?: number): ConversationSnapshot | undefined
  /** Tells each new revision; -1 when it isn't known. */
  subscribe(sessionId: string, onChange: (revision: number) => void): () => void
  send(sessionId: string, text: string, options?: SendOptions): Promise<SendResult>
  cancelQueued(sessionId: string): Promise<void>
  /** False when the message was no longer waiting. `taken` are its words, if the person wants to go on with them. */
  discardQueued(sessionId: string, messageId: string, taken?: string): Promise<boolean>
  sendQueuedNow(sessionId: string, messageId: string): Promise<SendResult>
  placeDraftInTerminal?(sessionId: string, text: string): Promise<PlaceDraftResult>
  /** `returned` is a message that a stop may have put back into the agent's input box. */
  takeTerminalDraft?(sessionId: string, returned?: string): Promise<TakeDraftResult>
  interrupt(sessionId: string): Promise<StopResult>
  fork?(sessionId: string, request: ForkRequest): Promise<ForkResult>
  getThreads?(sessionId: string): Promise<ChatThread[]>
  /** As this page read them last, where reading them again may take long. */
  lastThreads?(sessionId: string): readonly ChatThread[] | undefined
  subscribeThreads?(sessionId: string, onChange: () => void): () => void
  answerPrompt(sessionId: string, answer: PromptAnswer): Promise<AnswerResult>
  attachFile(sessionId: string, file: ChatFile): Promise<AttachResult>
  /** A data URL. */
  getImage(sessionId: string, ref: string): Promise<string | null>
  getToolOutput(sessionId: string, ref: string): Promise<string | null>
  listCommands(sessionId: string): Promise<readonly ChatCommand[]>
  listBackgroundTasks(sessionId: string): Promise<BackgroundTasks>
  /** Paths relative to the session's working folder. */
  searchFiles(sessionId: string, query: string): Promise<string[]>
  listSessionMentions?(sessionId: string, query: string): Promise<SessionMention[]>
  listPluginMentions?(sessionId: string, query: string): Promise<PluginMentionGroup[]>
  openFile(sessionId: string, path: string, line?: number, mode?: OpenMode): Promise<void>
  openLink(url: string): void
  /** The path may end in a line and a column; so may that of the next one. */
  revealPath?(sessionId: string, path: string): Promise<boolean>
  openPathInEditor?(sessionId: string, path: string): Promise<boolean>
  dictation?: DictationControls
}

export interface SendOptions {
  /** What the agent's input box should hold; it is cleared before the message is typed. */
  clearDraft?: string
  /** The one that the chat shows, as snapshots name it: no other one gets the message. */
  conversation?: string
  /** The place of the draft that is sent: it goes from there in the same step. */
  draft?: string
  /** Whoever sent it saw no question. If the agent asks something by now, the message waits behind the answer. */
  waitsForAnswer?: boolean
}

export type OpenMode = 'preview' | 'beside' | 'outside'

/** What a browser's `File` offers of a picked, pasted or dropped file. */
export interface ChatFile {
  name: string
  size: number
  type: string
  arrayBuffer(): Promise<ArrayBuffer>
}

export interface BackgroundTasks {
  /** Those that run first, then those that ended lately. */
  tasks: BackgroundTask[]
  /** How many more the agent's screen counts than its transcript lists yet. */
  moreRunning: number
  /** ISO 8601. */
  serverTime: string
}

import type { AgentKind } from '../../shared/agents'
import type { ConversationTurn } from '../../shared/conversation/turns'
import type { OwnState } from '../agent-programs/agent-program'
import type { Drafts } from '../drafts/drafts'
import type { OpenedFork, OpenForkInput } from '../new-sessions/fork-session'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import type { ChatCommandLister } from '../transcript/commands/command-lister'
import type { TranscriptReader } from '../transcript/transcript-reader'
import type { InFront } from '../typing/in-front'
import type { Typing } from '../typing/typing'

/** A stored session as its chat needs it. */
export interface ChatSession {
  name: string
  /** Where the agent runs; missing for a session on another machine. */
  cwd?: string | undefined
  /** The same, only when it is not the session's own folder, in which a new session would start. */
  otherFolder?: string | undefined
  cliToolName?: AgentKind | undefined
  cliSessionId?: string | undefined
  cliCommand?: string | undefined
  /** The folder that lacks the conversation which the session had when Orvane was started. */
  lostFrom?: string | undefined
  /** The machine that it runs on, when that is another one. */
  remoteHost?: string | undefined
}

/** The commands of the machines that remote sessions run on. */
export interface RemoteCommands {
  read(sessionId: string): Promise<{ commands: ChatCommands; unavailable?: string }>
  /** What was read last; possibly nothing. */
  cached(sessionId: string): ChatCommands
  waitMs?: number
}

type ChatCommands = Awaited<ReturnType<ChatCommandLister>>

export interface ConversationDependencies {
  session(id: string): ChatSession | null
  reader: Pick<TranscriptReader, 'read' | 'prepare' | 'forget' | 'image' | 'toolOutput' | 'locate'>
  listCommands: ChatCommandLister
  remoteCommands?: RemoteCommands
  home: string
  mirror: TerminalMirror
  terminals: Pick<
    TerminalManager,
    'events' | 'hasTerminal' | 'writeInput' | 'escapedAt' | 'endEscape' | 'typedAt'
  >
  typing: Pick<Typing, 'typeForChat' | 'leaveDraft' | 'inTypingLane' | 'isTyping'>
  /** Who reads what is typed there now. */
  inFront(id: string): Promise<InFront>
  /** The same, once an agent has come that is only starting. `forAgent`: it is meant for nobody else. */
  readerOnceStarted(id: string, forAgent: boolean): Promise<InFront>
  /** What the agent says of itself; null while it says nothing. */
  ownState(id: string): OwnState['state'] | null
  /** Since when nothing goes on there, in milliseconds since the epoch. */
  restsSince(id: string): number
  /** The agent has ended, whatever its screen still shows. */
  isShellInFront(id: string): boolean
  /** Why nothing may be typed into the session now, as a sentence. */
  inputRefusal?: (id: string) => string | null
  /** Whether what was just typed reaches the session's machine. */
  reachesHost?: (id: string) => Promise<boolean>
  /** The session's agent is gone from another machine, though its screen may still stand here. */
  hasAgentEnded?: (id: string) => boolean
  /** The session's agent shows another conversation by now, and nobody knows which. */
  isConversationLeft?: (id: string) => boolean
  resolveAlias(name: string): string | undefined
  openFork(input: OpenForkInput): Promise<OpenedFork>
  /** Marks the turns that were typed through the control API. */
  markApiTurns(id: string, turns: readonly ConversationTurn[]): readonly ConversationTurn[]
  /** When a reply thread was forked; null for any other session. */
  threadForkedAt(id: string): number | null
  onChange(id: string, revision: number): void
  /** The agent's question was answered from a chat. */
  onAnswered?(id: string): void
  /** The folder for files that come with messages. */
  attachmentRoot(): string
  /** Keeps what waits over the end of Orvane. */
  keeper: Pick<Drafts, 'all' | 'read' | 'write' | 'remove' | 'saved'>
  idleKeepMs?: number
  /** What part of the usual waits is taken: agents' stand-ins are quicker than the agents. */
  pace?: number
}

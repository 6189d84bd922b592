import type { AgentKind } from '../../shared/agents'
import type { PromptAnswer } from '../../shared/conversation/agent-prompt'
import type { ChatRejection, ChatSender } from '../../shared/conversation/chat-result'
import type { SendOptions } from '../../shared/conversation/chat-transport'
import type { ChatThread, ForkRequest } from '../../shared/conversation/threads'
import type { ConversationDependencies } from './dependencies'
import { DraftMoves } from './drafts/draft-moves'
import { Stops } from './drafts/stop'
import { SessionFiles } from './files/session-files'
import { PromptAnswers } from './prompts/answers'
import { Cards } from './prompts/cards'
import { KeptMessages } from './sending/kept-messages'
import { Messages } from './sending/messages'
import { UnsentMessages } from './sending/unsent-messages'
import { AgentTerminals } from './sessions/agent-terminals'
import { Background } from './sessions/background'
import { Commands } from './sessions/commands'
import { Rounds } from './sessions/rounds'
import { Snapshots } from './sessions/snapshots'
import { Transcripts } from './sessions/transcripts'
import { Watches } from './sessions/watches'
import { Forks } from './threads/forks'
import { ThreadBriefs } from './threads/thread-briefs'
import { ThreadReading } from './threads/thread-reading'

/**
 * The conversations of all sessions as chats show them and act on them. Windows, phones and the control API share it,
 * so what one of them queued waits behind what another did.
 */
export class ConversationService {
  private readonly watches: Watches
  private readonly unsent: UnsentMessages
  private readonly kept: KeptMessages
  private readonly agents: AgentTerminals
  private readonly transcripts: Transcripts
  private readonly snapshots: Snapshots
  private readonly commands: Commands
  private readonly drafts: DraftMoves
  private readonly stops: Stops
  private readonly answers: PromptAnswers
  private readonly files: SessionFiles
  private readonly background: Background
  private readonly briefs: ThreadBriefs
  private readonly forks: Forks
  private readonly threads: ThreadReading
  private readonly messages: Messages
  private readonly rounds: Rounds

  constructor(private readonly deps: ConversationDependencies) {
    const { mirror } = deps
    this.unsent = new UnsentMessages({
      agent: id => this.agents.agentOf(id) ?? 'claude',
      readBox: id => this.agents.readBox(id),
      onChanged: id => {
        this.kept.note(id)
        this.watches.noteState(id)
      },
    })
    this.kept = new KeptMessages(deps.keeper, id => [
      ...this.unsent.of(id),
      ...(this.watches.find(id)?.queue ?? []),
    ])
    this.unsent.takeBack(this.kept.ofLastRun())
    this.watches = new Watches({
      conversationId: id => deps.session(id)?.cliSessionId,
      hasAgentEnded: deps.hasAgentEnded,
      isAway: id => this.agents.isAway(id),
      unsent: id => this.unsent.of(id),
      onChange: deps.onChange,
      onDropped: id => deps.reader.forget(id),
      idleKeepMs: deps.idleKeepMs,
    })
    const cards = new Cards(deps)
    this.agents = new AgentTerminals(deps, this.watches, this.unsent, cards)
    this.transcripts = new Transcripts(deps, this.watches)
    this.snapshots = new Snapshots(deps, this.agents, this.watches, this.unsent, this.transcripts)
    this.commands = new Commands(deps)
    this.drafts = new DraftMoves(mirror, this.agents, this.watches, deps.typing, deps.keeper)
    this.stops = new Stops(deps, this.agents, this.watches, this.transcripts)
    this.answers = new PromptAnswers(deps, this.agents, this.watches, cards)
    this.files = new SessionFiles(deps, this.transcripts)
    this.background = new Background(deps.reader, this.agents, this.watches, this.transcripts)
    this.briefs = new ThreadBriefs(deps, this.transcripts)
    this.forks = new Forks(deps, this.agents, this.watches, this.transcripts, this.briefs, this.kept)
    this.threads = new ThreadReading(deps, this.transcripts)
    const { agents, watches, unsent, kept, drafts, briefs, commands, transcripts } = this
    this.messages = new Messages({
      ...deps,
      agents,
      watches,
      unsent,
      kept,
      drafts,
      briefs,
      commands,
      onQueued: () => this.rounds.start(),
    })
    this.rounds = new Rounds({
      ...deps,
      watches,
      agents,
      transcripts,
      drain: id => this.messages.drain(id),
      forget: id => this.forget(id),
    })
  }

  /** Somebody shows the session's chat, and is told of changes until `unsubscribe`. */
  subscribe(sessionId: string): void {
    this.watches.subscribe(sessionId)
    this.rounds.start()
  }

  unsubscribe(sessionId: string): void {
    this.watches.unsubscribe(sessionId)
  }

  isShown(sessionId: string): boolean {
    return (this.watches.find(sessionId)?.subscribers ?? 0) > 0
  }

  /** What turns are marked with changed outside the conversation. */
  marksChanged(sessionId: string): void {
    this.watches.bump(sessionId)
  }

  /** The session is gone, and with it whatever waited there. */
  forget(sessionId: string): void {
    this.watches.forget(sessionId)
    this.unsent.forget(sessionId)
    this.drafts.forget(sessionId)
    this.answers.forget(sessionId)
    this.briefs.forget(sessionId)
    this.files.forget(sessionId)
    this.deps.reader.forget(sessionId)
  }

  stop(): void {
    this.rounds.stop()
    this.messages.stop()
  }

  /** The agent whose chat the session has. */
  agentOf(sessionId: string): AgentKind | null {
    return this.agents.agentOf(sessionId)
  }

  getConversation(sessionId: string, limit?: number) {
    return this.snapshots.read(sessionId, limit)
  }

  getConversationChanges(sessionId: string, limit: number | undefined, known: readonly number[]) {
    return this.snapshots.readChanges(sessionId, limit, known)
  }

  send(sessionId: string, text: string, sender?: ChatSender, options?: SendOptions) {
    return this.messages.send(sessionId, text, sender, options)
  }

  keepUnsent(sessionId: string, text: string, refusal: ChatRejection): void {
    this.messages.keepUnsent(sessionId, text, refusal)
  }

  waitingCount(): number {
    return this.messages.waitingCount()
  }

  cancelQueued(sessionId: string): void {
    this.messages.cancelQueued(sessionId)
  }

  discardQueued(sessionId: string, messageId: string): boolean {
    return this.messages.discardQueued(sessionId, messageId)
  }

  sendQueuedNow(sessionId: string, messageId: string, sender?: ChatSender) {
    return this.messages.sendQueuedNow(sessionId, messageId, sender)
  }

  dropQueuedFrom(origin: string | ((origin: string | undefined) => boolean)): number {
    return this.messages.dropQueuedFrom(origin)
  }

  interrupt(sessionId: string, sender?: ChatSender) {
    return this.stops.stop(sessionId, sender)
  }

  async answerPrompt(sessionId: string, answer: PromptAnswer, sender?: ChatSender) {
    const result = await this.answers.answer(sessionId, answer, sender)
    if (result.status === 'answered') this.deps.onAnswered?.(sessionId)
    return result
  }

  placeDraftInTerminal(sessionId: string, text: string, sender?: ChatSender) {
    return this.drafts.place(sessionId, text, sender)
  }

  /** `returned` is a message that a stop may have put back into the agent's input box. */
  takeTerminalDraft(sessionId: string, sender?: ChatSender, returned?: string) {
    return this.drafts.take(sessionId, sender, returned)
  }

  /** To be called before the terminals end with Orvane. On other machines they go on. */
  keepTypedDrafts(): void {
    const { mirror, session } = this.deps
    this.drafts.keepTyped(mirror.ids().filter(id => !session(id)?.remoteHost))
  }

  /** They go on after all. */
  dropTypedDrafts(): void {
    this.drafts.dropTyped()
  }

  commandsFor(sessionId: string) {
    return this.commands.list(sessionId)
  }

  listBackgroundTasks(sessionId: string) {
    return this.background.list(sessionId)
  }

  fork(parentId: string, request: ForkRequest, sender?: ChatSender, options?: { aiClient?: string }) {
    return this.forks.fork(parentId, request, sender, options)
  }

  /** The answer that a reply thread was forked from, in short. */
  replyQuote(parentId: string, anchor: Pick<ChatThread, 'turnTs' | 'turnIndex'>) {
    return this.threads.quote(parentId, anchor)
  }

  threadReplies(childId: string, forkedAt: number) {
    return this.threads.replies(childId, forkedAt)
  }

  getImage(sessionId: string, ref: string) {
    return this.files.image(sessionId, ref)
  }

  /** The whole output of a tool call that the conversation holds cut. */
  getToolOutput(sessionId: string, ref: string) {
    return this.files.toolOutput(sessionId, ref)
  }

  mentionedPaths(sessionId: string) {
    return this.files.mentionedPaths(sessionId)
  }

  recentMentionedPaths(sessionId: string) {
    return this.files.recentMentionedPaths(sessionId)
  }

  /** Whether the person has written in the session's conversation; null when that can't be told. */
  async hasConversation(sessionId: string): Promise<boolean | null> {
    try {
      const read = await this.transcripts.read(sessionId)
      return read ? read.turns.some(({ role }) => role === 'user') : null
    } catch (error) {
      console.error('[conversation] getting-started read failed', sessionId, error)
      return null
    }
  }
}

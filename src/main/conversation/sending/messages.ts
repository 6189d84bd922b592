/*
 * Brings a chat's message to the agent's input line, or into a queue or the list of unsent
 * messages. send checks the text and the terminal, then decides in a lane per session whether to
 * type or to enqueue. drain types the head of the queue once the agent rests, and sendQueuedNow
 * takes one out of turn. Typing runs in the agents' sending lane with watch.sending set, so two
 * texts don't mix. A queued message leaves the queue before it is typed; a failure puts it back,
 * moves it to the unsent ones, or drops it if its sender lost access.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { can } from '../../../shared/agents'
import { terminalCommand } from '../../../shared/conversation/chat-command'
import {
  type ChatRejection,
  type ChatSender,
  MAX_CHAT_TEXT_LENGTH,
  type SendResult,
  type UnsentReason,
} from '../../../shared/conversation/chat-result'
import type { SendOptions } from '../../../shared/conversation/chat-transport'
import { isCommandText } from '../../../shared/conversation/own-words'
import { cleanTerminalText } from '../../../shared/text/terminal-input'
import { Refusal } from '../../refusal'
import type { InFront } from '../../typing/in-front'
import { UNSEEN } from '../../typing/typed-text'
import { TypingLanes } from '../../typing/typing-lanes'
import type { ConversationDependencies } from '../dependencies'
import type { DraftMoves } from '../drafts/draft-moves'
import {
  exited,
  noAgent,
  noLongerWaiting,
  notRunning,
  notSubmitted,
  otherConversation,
  reject,
  revoked,
  tooLarge,
  typingFailure,
  typingRejection,
} from '../rejections'
import type { AgentTerminals } from '../sessions/agent-terminals'
import type { Commands } from '../sessions/commands'
import type { Watch, Watches } from '../sessions/watches'
import type { ThreadBriefs } from '../threads/thread-briefs'
import type { KeptMessages } from './kept-messages'
import { mayType, type QueuedMessage } from './queued-message'
import type { UnsentMessages, UnsentRow } from './unsent-messages'

/** The agent may only pause between two steps of its turn. */
const QUEUE_QUIET_MS = 1500
/**
 * The time between two looks at the input line before a message counts as gone from it.
 */
const RETRY_RECHECK_MS = 250

interface MessagesDependencies
  extends Pick<
    ConversationDependencies,
    'session' | 'mirror' | 'terminals' | 'readerOnceStarted' | 'restsSince' | 'inputRefusal' | 'pace'
  > {
  agents: AgentTerminals
  watches: Watches
  unsent: UnsentMessages
  kept: KeptMessages
  drafts: DraftMoves
  briefs: ThreadBriefs
  commands: Commands
  /** The queues are looked after from now on. */
  onQueued(): void
}

/** Sends a chat's messages: at once to an agent at rest, one after the other to one that works. */
export class Messages {
  /** Later than any of the last run, whose messages may still be there. */
  private lastNumber = Date.now()

  /**
   * Orders the decisions about new messages, not the typing, which has its own lane with the
   * agents.
   */
  private readonly arrivals = new TypingLanes()
  private hasStopped = false

  constructor(private readonly deps: MessagesDependencies) {}

  /**
   * Cheap checks come first and leave no trace. Only a message that passes them gets an id and is
   * kept on disk while its fate is open.
   */
  async send(
    sessionId: string,
    message: string,
    sender?: ChatSender,
    options: SendOptions = {},
  ): Promise<SendResult> {
    const text = message.trimEnd()
    // The cleaned text serves this check only, so a message of nothing but control characters is
    // refused. What goes on is the text with just its end trimmed.
    if (cleanTerminalText(text).trim() === '') return reject('empty', 'Nothing to send.')
    if (text.length > MAX_CHAT_TEXT_LENGTH) return tooLarge()
    if (!this.deps.session(sessionId)) return reject('unknown_session', 'This session is gone.')
    const gone = this.whyGone(sessionId)
    if (gone) return gone
    const own = { id: this.newId(), text, sender }
    return this.deps.kept.during(sessionId, own, async () => {
      // Of two that come at the same moment, the first one goes or waits before the other is looked at.
      const { result } = await this.arrivals.run(sessionId, () => this.sendOrEnqueue(sessionId, own, options))
      // This may still be a promise. It comes wrapped in an object because an async function would
      // otherwise wait for it, and the arrivals lane would stay closed until the typing is over.
      return result
    })
  }

  /** Answers once it is decided whether the message goes now. */
  private async sendOrEnqueue(
    sessionId: string,
    message: Pick<QueuedMessage, 'id' | 'text' | 'sender'>,
    { clearDraft, conversation, waitsForAnswer }: SendOptions,
  ): Promise<{ result: SendResult | Promise<SendResult> }> {
    const { text, sender } = message
    try {
      // Whoever opens a session and writes at once need not wait until its agent is there.
      const front = await this.deps.readerOnceStarted(sessionId, true)
      const away = this.whyAway(sessionId)
      if (away) return { result: away }
      // An agent that is there but not ready yet passes here; prepare then decides.
      if (!front.agent && !front.isAgentUnready) return { result: noAgent() }
      const refusal = await this.prepare(sessionId, sender, clearDraft, front)
      // A refusal for an open question turns into waiting only if the question is known as a
      // prompt and the caller asked for that. drain holds the queue back as long as the prompt
      // stands.
      const isAsked = refusal?.reason === 'awaiting_input' && this.deps.watches.of(sessionId).prompt !== null
      const waits = isAsked && waitsForAnswer === true
      if (refusal && !waits) return { result: refusal }
      // Access and conversation are looked at after the waits above, as both may have changed
      // during them.
      if (!mayType(sender)) return { result: revoked() }
      if (!this.isInConversation(sessionId, conversation)) return { result: otherConversation() }
      const watch = this.deps.watches.of(sessionId)
      // Any message already waiting or being typed sends this one to the queue, even if the agent
      // rests, or it would overtake them.
      if (!waits && !watch.working && watch.queue.length === 0 && !this.isTyping(sessionId, watch)) {
        // sendNow sets watch.sending before its first wait, so the next arrival in the lane
        // already finds this one being typed.
        return { result: this.sendNow(sessionId, watch, text, sender, conversation) }
      }
      // The program in front is noted so that the message isn't typed later into another one.
      this.enqueue(sessionId, watch, { ...message, program: front.program })
      return { result: { status: 'queued' } }
    } finally {
      this.deps.watches.release(sessionId)
    }
  }

  /**
   * Orvane ends, and what waits is kept for its next start. No phone counts as allowed from now on, but none was disconnected by
   * the person.
   */
  stop(): void {
    this.hasStopped = true
  }

  /** Types the next waiting message if the agent's turn is over. */
  async drain(sessionId: string): Promise<void> {
    if (this.hasStopped) return
    const { agents, watches, restsSince, pace = 1 } = this.deps
    const watch = watches.find(sessionId)
    // These checks need no lane and spare a refresh. They are made again inside the lane, where
    // time has passed.
    if (!watch || watch.queue.length === 0 || watch.sending) return
    // A terminal that has ended gives its messages back, while a machine out of reach keeps them
    // waiting.
    if (this.whyGone(sessionId)) return this.giveBack(sessionId, watch)
    if (this.whyAway(sessionId)) return
    // The quiet time scales with pace: with 0.1 the agent must have rested for 150 ms instead of
    // 1500.
    if (watch.working || watch.prompt || Date.now() - restsSince(sessionId) < QUEUE_QUIET_MS * pace) return
    // Returns instead of lining up, or repeated calls would pile up behind a long typing.
    if (agents.isLaneBusy(sessionId)) return
    await agents.inSendingLane(sessionId, () => this.sendNextInLane(sessionId))
  }

  /** Types a waiting message at once, also while the agent works, or one that did not go before. */
  async sendQueuedNow(sessionId: string, id: string, sender?: ChatSender): Promise<SendResult> {
    const { agents, watches, unsent } = this.deps
    // An id can stand in either list. The unsent ones are searched first, and those go the longer
    // way through retry.
    const row = unsent.of(sessionId).find(row => row.id === id)
    if (row) return this.retry(sessionId, row, sender)
    if (!watches.find(sessionId)?.queue.some(message => message.id === id)) return noLongerWaiting()
    try {
      return await agents.inSendingLane(sessionId, () => this.sendQueuedInLane(sessionId, id, sender))
    } finally {
      watches.release(sessionId)
    }
  }

  cancelQueued(sessionId: string): void {
    const watch = this.deps.watches.find(sessionId)
    // Reaches only what still waits: a message being typed has left the queue already, and unsent
    // ones stay listed.
    if (watch && watch.queue.length > 0) this.setQueue(sessionId, watch, [])
  }

  /** Answers whether the message was still there. */
  discardQueued(sessionId: string, id: string): boolean {
    const { watches, unsent } = this.deps
    if (unsent.remove(sessionId, id)) return true
    const watch = watches.find(sessionId)
    if (!watch?.queue.some(message => message.id === id)) return false
    this.setQueue(
      sessionId,
      watch,
      watch.queue.filter(message => message.id !== id),
    )
    return true
  }

  /** How many messages wait for their agents. */
  waitingCount(): number {
    const { watches } = this.deps
    return watches.ids().reduce((sum, id) => sum + watches.find(id)!.queue.length, 0)
  }

  /** It was refused, and whoever sent it has gone meanwhile. */
  keepUnsent(sessionId: string, text: string, refusal: ChatRejection): void {
    this.deps.unsent.add(sessionId, { id: this.newId(), text }, 'failed', refusal.message)
  }

  /** Drops what one sender, or several, had waiting. Answers how many messages that were. */
  dropQueuedFrom(origin: string | ((origin: string | undefined) => boolean)): number {
    const { watches, unsent } = this.deps
    // A function is also asked about messages without an origin and gets undefined for them; a
    // text matches that one origin only.
    const matches = ({ sender }: Pick<QueuedMessage, 'sender'>) =>
      typeof origin === 'string' ? sender?.origin === origin : origin(sender?.origin)
    let dropped = unsent.removeWhere(matches)
    for (const sessionId of watches.ids()) {
      const watch = watches.find(sessionId)!
      const left = watch.queue.filter(message => !matches(message))
      // Untouched queues are skipped, so their sessions aren't noted as changed.
      if (left.length === watch.queue.length) continue
      dropped += watch.queue.length - left.length
      this.setQueue(sessionId, watch, left)
    }
    return dropped
  }

  /** Why a message can neither be typed nor queued now. */
  private async prepare(
    sessionId: string,
    sender: ChatSender | undefined,
    clearDraft: string | undefined,
    front: InFront,
  ): Promise<ChatRejection | null> {
    const { agents, drafts } = this.deps
    const watch = await agents.refresh(sessionId, { force: true, front })
    const refusal = agents.refusalToType(sessionId, watch, front)
    // Text in the input line is the one obstacle that may be cleared away here; other refusals go
    // back as they are.
    if (refusal?.reason !== 'input_busy') return refusal
    // The text there is one that is being typed for somebody.
    if (this.isTyping(sessionId, watch)) return null
    // The input line is cleared only for a caller that says which draft it means. Without
    // clearDraft the text stays and the message is refused.
    if (clearDraft === undefined) return refusal
    return mayType(sender) ? drafts.clearForMessage(sessionId, clearDraft, sender) : revoked()
  }

  private newId(): string {
    // Counts up from the time of the start, so ids differ within a run: after 1000 come q1001 and
    // q1002.
    return `q${++this.lastNumber}`
  }

  private isTyping(sessionId: string, watch: Watch): boolean {
    return watch.sending || this.deps.agents.isLaneBusy(sessionId)
  }

  private async sendNow(
    sessionId: string,
    watch: Watch,
    text: string,
    sender: ChatSender | undefined,
    conversation: string | undefined,
  ): Promise<SendResult> {
    // Set before the lane is entered, because the wait for the lane already counts as typing for
    // messages that arrive meanwhile.
    watch.sending = true
    try {
      return await this.deps.agents.inSendingLane(sessionId, async () => {
        // Losing access answers false, but another conversation throws, so that the refusal names
        // the right reason. The check is repeated during the typing, since /clear in the terminal
        // can come in between.
        const isSent = await this.type(sessionId, text, () => {
          if (this.isInConversation(sessionId, conversation)) return mayType(sender)
          throw new Refusal('conversation_changed', otherConversation().message)
        })
        if (!isSent) return notSubmitted()
        const terminalOpened = this.openedFor(sessionId, text)
        return { status: 'sent', ...(terminalOpened && { terminalOpened }) }
      })
    } catch (error) {
      return typingRejection(error)
    } finally {
      // The mark is taken back before the watch is bumped and released, so whoever looks then
      // finds the session free again.
      watch.sending = false
      this.deps.watches.bump(sessionId)
      this.deps.watches.release(sessionId)
    }
  }

  private async type(
    sessionId: string,
    text: string,
    /** Asked before each key. */
    allowed: () => boolean,
  ): Promise<boolean> {
    // Read before typing, since the text itself may be what ends this conversation.
    const conversation = this.conversationOf(sessionId)
    const isSent = await this.deps.briefs.type(sessionId, text, allowed)
    // Remembers which conversation was left. Until the session reports a new one, enqueue can tell
    // that its id is outdated.
    if (isSent && opensConversation(text)) this.deps.watches.of(sessionId).left = conversation
    return isSent
  }

  private conversationOf(sessionId: string): string | null {
    return this.deps.session(sessionId)?.cliSessionId ?? null
  }

  private enqueue(sessionId: string, watch: Watch, message: Omit<QueuedMessage, 'conversation'>): void {
    const now = this.conversationOf(sessionId)
    // After a /clear typed in c1, or with one still waiting, the id at hand is c1 although the
    // message is meant for what follows. It gets null, which fits any conversation; tagged c1 it
    // would be sorted out later as outdated.
    const isForNewOne = now === watch.left || watch.queue.some(({ text }) => opensConversation(text))
    this.setQueue(sessionId, watch, [...watch.queue, { ...message, conversation: isForNewOne ? null : now }])
    this.deps.onQueued()
  }

  /**
   * Every regular change of a queue passes here, so that the copy on disk and the state shown
   * follow it. The new list is put in before anything is noted.
   */
  private setQueue(sessionId: string, watch: Watch, queue: QueuedMessage[]): void {
    watch.queue = queue
    this.deps.kept.note(sessionId)
    this.deps.watches.noteState(sessionId)
    this.deps.watches.release(sessionId)
  }

  private whyGone(sessionId: string): ChatRejection | null {
    if (!this.deps.terminals.hasTerminal(sessionId)) return notRunning()
    return this.deps.mirror.hasExited(sessionId) ? exited() : null
  }

  /** The session's machine can't be reached. Its agent goes on there, and what waits goes on waiting. */
  private whyAway(sessionId: string): ChatRejection | null {
    const refusal = this.deps.inputRefusal?.(sessionId)
    return refusal ? reject('not_running', refusal) : null
  }

  /** The terminal has ended, and nobody will read what waits. */
  private giveBack(sessionId: string, watch: Watch): void {
    for (const message of watch.queue) {
      // A sender without access gets no unsent row; that message disappears with the queue.
      if (mayType(message.sender)) this.deps.unsent.add(sessionId, message, 'exited')
    }
    this.setQueue(sessionId, watch, [])
  }

  private async sendNextInLane(sessionId: string): Promise<void> {
    const { agents, watches } = this.deps
    // The wait for the lane and this refresh take time, so stop, the terminal, the queue and the
    // agent's work are all looked at again.
    const watch = await agents.refresh(sessionId, { force: true })
    if (this.hasStopped) return
    if (this.whyGone(sessionId)) return this.giveBack(sessionId, watch)
    if (watch.queue.length === 0 || watch.working) return
    const front = await this.sortOut(sessionId, watch)
    if (this.hasStopped) return
    // Read only now, because sortOut may have replaced the queue.
    const [next, ...rest] = watch.queue
    if (!next) return watches.release(sessionId)
    if (this.whyAway(sessionId) || agents.refusalToType(sessionId, watch, front)) return
    // Off the queue before the first key, so that neither a second drain nor sendQueuedNow can
    // type it again.
    this.setQueue(sessionId, watch, rest)
    const isUntyped = this.untypedSince(sessionId)
    // Decides by the failure's code. An open question, a busy input line, or access that ended
    // only because of stop puts the message back in front. So does a lost connection if nothing
    // was typed since. Access that was really lost drops it, and false leaves it to typeKept as
    // unsent.
    await this.typeQueued(sessionId, watch, next, [next.sender], code => {
      const isInterrupted = code === 'revoked' && this.hasStopped
      const waits = code === 'awaiting_input' || code === 'input_busy' || isInterrupted
      if (code === 'revoked' && !isInterrupted) logDropped(sessionId)
      else if (waits || (code === 'remote_disconnected' && isUntyped())) watch.queue = [next, ...watch.queue]
      else return false
      return true
    })
  }

  /** Takes out what was written for another program or another conversation, or by somebody who may no longer type. */
  private async sortOut(sessionId: string, watch: Watch): Promise<InFront> {
    const front = await this.deps.agents.inFront(sessionId)
    // Then the screen tells nothing of the agent.
    if (this.whyAway(sessionId) || this.hasStopped) return front
    const left: QueuedMessage[] = []
    for (const message of watch.queue) {
      const reason = this.whyOutdated(sessionId, message, front)
      // Access comes before the other reasons, so that such a message doesn't turn up among the
      // unsent ones.
      if (!mayType(message.sender)) logDropped(sessionId)
      else if (reason) this.deps.unsent.add(sessionId, message, reason)
      else left.push(message)
    }
    if (left.length < watch.queue.length) this.setQueue(sessionId, watch, left)
    return front
  }

  private whyOutdated(
    sessionId: string,
    message: QueuedMessage,
    { agent, program }: InFront,
  ): Extract<UnsentReason, 'no_agent' | 'conversation_changed'> | null {
    // An unknown program on either side counts as a match; only two known, different ones part.
    const isForProgram = program === null || message.program === null || message.program === program
    if (!agent || !isForProgram) return 'no_agent'
    return this.isInConversation(sessionId, message.conversation) ? null : 'conversation_changed'
  }

  private isInConversation(sessionId: string, conversation: string | null | undefined): boolean {
    const now = this.conversationOf(sessionId)
    // Without an id on either side nothing speaks against it: c1 and null fit, c1 and c2 don't.
    return !conversation || !now || conversation === now
  }

  private async sendQueuedInLane(
    sessionId: string,
    id: string,
    sender: ChatSender | undefined,
  ): Promise<SendResult> {
    const { agents, unsent } = this.deps
    const watch = await agents.refreshAtRest(sessionId)
    const message = watch.queue.find(message => message.id === id)
    if (!message) return noLongerWaiting()
    const gone = this.whyGone(sessionId)
    if (gone) return gone

    const front = await agents.inFront(sessionId)
    // The queue may have been replaced during the wait, so the place is looked up anew. From here
    // to the removal nothing waits, which keeps the index valid.
    const index = watch.queue.indexOf(message)
    if (index < 0) return noLongerWaiting()
    const away = this.whyAway(sessionId)
    if (away) return away
    // The conversation goes first here, so a message that fails on both counts is reported as left
    // behind, not as lacking an agent.
    const isElsewhere = !this.isInConversation(sessionId, message.conversation)
    const reason = isElsewhere ? 'conversation_changed' : this.whyOutdated(sessionId, message, front)
    if (!reason) {
      // Whoever presses and whoever wrote it both need access. A refusal up to here leaves the
      // message in the queue.
      if (!(mayType(sender) && mayType(message.sender))) return revoked()
      const refusal = agents.refusalToType(sessionId, watch, front)
      if (refusal) return refusal
    }
    this.setQueue(sessionId, watch, watch.queue.toSpliced(index, 1))
    if (reason) {
      unsent.add(sessionId, message, reason)
      return reason === 'no_agent'
        ? noAgent()
        : reject(
            'conversation_changed',
            'The agent moved to another conversation (/resume or /clear), so the waiting message was dropped.',
          )
    }
    const isUntyped = this.untypedSince(sessionId)
    return this.typeQueued(sessionId, watch, message, [sender, message.sender], code => {
      const mayHaveArrived = code === UNSEEN || code === 'agent_ended'
      if (mayHaveArrived || (code === 'remote_disconnected' && !isUntyped())) return false
      // Goes back to its old place: with b taken from [a, b, c], index 1 restores that order.
      // Codes after which the text may have arrived never get here, or it could be sent twice.
      watch.queue = watch.queue.toSpliced(index, 0, message)
      return true
    })
  }

  /** Answers a function that says whether nobody has typed there meanwhile. */
  private untypedSince(sessionId: string): () => boolean {
    // Compared later with the time of the last typing: if it is unchanged, no key can have reached
    // the terminal since.
    const typedAt = this.deps.terminals.typedAt(sessionId)
    return () => this.deps.terminals.typedAt(sessionId) === typedAt
  }

  /** Types a message that was taken off the queue. `settle` says whether it dealt with a failure. */
  private typeQueued(
    sessionId: string,
    watch: Watch,
    message: QueuedMessage,
    senders: (ChatSender | undefined)[],
    settle: (failure: string) => boolean,
  ): Promise<SendResult> {
    // The message is on no queue while it is typed, so kept holds it on disk until its fate is
    // known.
    const type = () => this.typeKept(sessionId, watch, message, senders, settle)
    return this.deps.kept.during(sessionId, message, type)
  }

  private async typeKept(
    sessionId: string,
    watch: Watch,
    message: QueuedMessage,
    senders: (ChatSender | undefined)[],
    settle: (failure: string) => boolean,
  ): Promise<SendResult> {
    const { unsent, watches } = this.deps
    const typedAt = Date.now()
    watch.sending = true
    try {
      // Every sender is asked, so losing access halfway ends the typing. A false answer means the
      // text stands in the input line without having been submitted, and the row lets it be tried
      // again.
      if (!(await this.type(sessionId, message.text, () => senders.every(mayType)))) {
        unsent.add(sessionId, message, 'not_submitted')
        return notSubmitted()
      }
      const command =
        this.openedFor(sessionId, message.text) ??
        terminalCommand(message.text, await this.deps.commands.known(sessionId))
      if (command) watch.terminalOpened = { id: message.id, command }
      return { status: 'sent' }
    } catch (error) {
      const { code, message: sentence } = typingFailure(error)
      if (!settle(code)) {
        console.error('[conversation] queued send failed', sessionId, error)
        // The time goes along only for a text that wasn't seen to arrive: the conversation may
        // still show that it did.
        unsent.add(sessionId, message, 'failed', sentence, code === UNSEEN ? typedAt : undefined)
      }
      // The caller hears of the failure even if settle put the message back to wait.
      return typingRejection(error)
    } finally {
      watch.sending = false
      watches.noteState(sessionId, { isChanged: true })
      watches.release(sessionId)
    }
  }

  /** Where an agent's commands aren't known, its screen tells whether one has opened something. */
  private openedFor(sessionId: string, text: string): string | null {
    const { agents, mirror } = this.deps
    const agent = agents.agentOf(sessionId)
    if (!agent || can(agent, 'listCommands') || !isCommandText(text)) return null
    // Answers the command, not the title found on the screen: "/config " gives "/config".
    return mirror.openedTitle(sessionId, agent) === null ? null : text.trim()
  }

  private async retry(
    sessionId: string,
    row: UnsentRow,
    sender: ChatSender | undefined,
  ): Promise<SendResult> {
    const { agents, unsent, mirror, session } = this.deps
    if (row.reason === 'left_input') return reject('empty', row.message)
    if (row.reason === 'not_submitted' && agents.isRunning(sessionId)) {
      await mirror.flush(sessionId)
      // Text gone from the input line was perhaps submitted by hand, and sending it again would
      // double it. One look may catch a screen half drawn, so a second one must agree before the
      // row is marked.
      if (unsent.hasLeftBox(sessionId, row)) {
        await sleep(RETRY_RECHECK_MS)
        await mirror.flush(sessionId)
        if (unsent.hasLeftBox(sessionId, row)) {
          unsent.noteLeftInput(sessionId, row.id)
          const left = unsent.of(sessionId).find(({ id }) => id === row.id)
          return left ? reject('empty', left.message) : noLongerWaiting()
        }
      }
    }
    // Whoever takes the row off the list sends it, so a second press sends nothing.
    if (!unsent.remove(sessionId, row.id)) return noLongerWaiting()
    // The row is off the list by now and isn't put back: its writer has lost access.
    if (!mayType(row.sender)) return revoked()
    // Runs through all checks again, under a new id and for the one who pressed, not the writer.
    const result = await this.send(sessionId, row.text, sender)
    // A refused retry brings the row back with the new reason, unless its writer lost access or
    // the session is gone.
    if (result.status === 'rejected' && mayType(row.sender) && session(sessionId)) {
      unsent.restore(sessionId, row, result.reason, result.message)
    }
    return result
  }
}

/** The agents' commands that leave a conversation for a new one. */
const opensConversation = (text: string) => /^\/(?:clear|new|reset)\s*$/.test(text)

/**
 * Logs the session only, not what the message said.
 */
function logDropped(sessionId: string): void {
  console.log('[conversation] dropped a queued message: its sender lost access', sessionId)
}

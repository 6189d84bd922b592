/*
 * Opens a new session that goes on from a reply in an existing one. `fork` first checks the
 * session, the reply and the sender, then builds a start command and a first message and hands
 * both to `openFork`. From the moment the child exists its first message is kept under the child's
 * id, until it was typed or moved to the draft of the child's chat. Refusals and failures come
 * back as results with a reason and a text for the person.
 */
import { AGENTS, can } from '../../../shared/agents'
import { commandIn } from '../../../shared/commands/agent-folder'
import {
  type ChatSender,
  type ForkResult,
  MAX_CHAT_TEXT_LENGTH,
} from '../../../shared/conversation/chat-result'
import { withThreadBrief } from '../../../shared/conversation/thread-brief'
import type { ForkRequest } from '../../../shared/conversation/threads'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { chatPlace, joinTexts, writtenMessage } from '../../../shared/drafts'
import { cutText } from '../../../shared/text/clean-line'
import { COMPUTER_WORD } from '../../computer-word'
import { isFolderInTime } from '../../disk/paths'
import type { TranscriptReadResult } from '../../transcript/transcript-reading'
import type { ConversationDependencies } from '../dependencies'
import { reject, revoked, typingFailure } from '../rejections'
import type { KeptMessages } from '../sending/kept-messages'
import { mayType } from '../sending/queued-message'
import type { AgentTerminals } from '../sessions/agent-terminals'
import type { Transcripts } from '../sessions/transcripts'
import type { Watches } from '../sessions/watches'
import { forkFirstMessage } from './first-message'
import { claudePermissionMode, forkBaseCommand, forkCommand, withPermissionMode } from './fork-command'
import { type ThreadBriefs, takesBrief } from './thread-briefs'

const NAME_SUFFIX = ' · thread'
const MAX_NAME_LENGTH = 80

type Needs = Pick<ConversationDependencies, 'session' | 'openFork' | 'resolveAlias' | 'keeper'>

/** Lets another session go on from an answer. Nothing is typed into the one that the answer stands in. */
export class Forks {
  constructor(
    private readonly deps: Needs,
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly transcripts: Transcripts,
    private readonly briefs: ThreadBriefs,
    private readonly kept: KeptMessages,
  ) {}

  /** `aiClient`: the client when it was no person who asked. */
  async fork(
    parentId: string,
    request: ForkRequest,
    sender?: ChatSender,
    { aiClient }: { aiClient?: string } = {},
  ): Promise<ForkResult> {
    const parent = this.deps.session(parentId)
    if (!parent) return gone()
    const agent = parent.cliToolName
    if (parent.remoteHost !== undefined) {
      return nothingToFork(
        `Reply in thread is not available for a session on ${parent.remoteHost} yet: the thread would start on this ${COMPUTER_WORD}.`,
      )
    }
    if (agent && !can(agent, 'fork')) {
      return nothingToFork(`${AGENTS[agent].name} conversations cannot be forked from the chat yet.`)
    }
    if (!agent || !parent.cliSessionId) {
      return nothingToFork('This session has no agent conversation to fork yet.')
    }
    // Checked before the transcript is read, since a message that is too long by itself needs no
    // further work.
    const message = typeof request.message === 'string' ? request.message : ''
    if (message.length > MAX_CHAT_TEXT_LENGTH) return tooLong()

    const read = await this.read(parentId)
    if (!read || read.turns.length === 0) {
      return nothingToFork('The conversation file could not be read, so there is nothing to fork from.')
    }
    // Without an index the agent's last reply is meant. An index that is given but out of range
    // finds no turn and ends below as a changed conversation.
    const turnIndex = request.turnIndex ?? read.turns.findLastIndex(({ role }) => role === 'assistant')
    if (request.turnIndex === undefined && turnIndex < 0) {
      return nothingToFork(
        'The agent has not answered in this conversation yet, so there is nothing to fork from.',
      )
    }
    const reply = read.turns[turnIndex]
    if (reply && reply.role !== 'assistant') {
      return reject('turn_changed', `Turn ${turnIndex} is no reply of the agent. Fork from one that is.`)
    }
    // A request without a time is matched by its index alone. With one, another reply that has
    // moved to the same index is noticed.
    const isSame = (request.turnTs ?? null) === null || request.turnTs === reply?.ts
    if (!reply || !isSame) {
      return reject(
        'turn_changed',
        'The conversation changed since this reply was shown. Look again and fork from it.',
      )
    }

    const { resolveAlias } = this.deps
    const mode = agent === 'claude' ? await this.claudeMode(parentId, read) : null
    const { input, stored } = forkBaseCommand(agent, parent.cliCommand, resolveAlias)
    // Any scope but an excerpt forks the whole conversation.
    const isWhole = request.scope !== 'excerpt'
    // The id goes into a shell command without quotes, so it must have the plain form. An excerpt
    // doesn't use it and needs no check.
    if (isWhole && !CONVERSATION_ID.test(parent.cliSessionId)) {
      return nothingToFork('The linked conversation id cannot be forked.')
    }
    const start = isWhole
      ? forkCommand(agent, input, parent.cliSessionId, mode, resolveAlias)
      : withPermissionMode(input, mode, resolveAlias)
    const { otherFolder } = parent
    // Agents find their conversations by the folder that they run in.
    const command = otherFolder && (await isFolderInTime(otherFolder)) ? commandIn(otherFolder, start) : start
    const sourceName = parent.name.trim() || 'Session'
    // Ends with the chosen reply: for turn 1 the slice holds turns 0 and 1, and the last of them
    // is the one to quote.
    const words = forkFirstMessage(
      { ...request, message },
      agent,
      sourceName,
      read.turns.slice(0, turnIndex + 1),
    )
    const isBriefed = words !== '' && takesBrief(words)
    const prompt = isBriefed ? withThreadBrief(words) : words
    // Checked again, because quote, copied context and brief can push a short message over the
    // limit.
    if (prompt.length > MAX_CHAT_TEXT_LENGTH) return tooLong()
    // The reads above take time, in which the sender may have lost the right to type. `allowed`
    // lets the same question be asked again later on.
    if (!mayType(sender)) return revoked()

    let childId: string | undefined
    // Does nothing until a message is kept, so that the end can call it in any case.
    let stopKeeping = () => {}
    try {
      const opened = await this.deps.openFork({
        parentId,
        anchor: { turnTs: reply.ts, turnIndex },
        agent,
        name: threadName(sourceName),
        command,
        cliCommand: withPermissionMode(stored, mode, resolveAlias),
        prompt,
        watchCodex: isWhole && agent === 'codex',
        // Runs as soon as the child has an id, before its message is typed. The words are kept
        // first and the draft they came from is removed after, so they are in one of the two
        // places throughout.
        onOpened: id => {
          childId = id
          // From now on it waits there, until it was typed.
          if (words !== '') stopKeeping = this.kept.keep(id, { id: `q${Date.now()}`, text: words, sender })
          if (typeof request.draft === 'string') this.deps.keeper.remove(request.draft)
          // What the person writes there meanwhile needs no second brief.
          if (isBriefed) this.briefs.note(id)
        },
        allowed: () => mayType(sender),
        ...(aiClient !== undefined && { aiClient }),
      })
      if (!opened.messageSent) {
        // The brief didn't go out with the message, so the note is taken back and a later message
        // can carry it.
        this.briefs.forget(opened.sessionId)
        // Only a person has a use for a draft in the chat; an AI client learns from the result
        // that nothing was sent.
        if (aiClient === undefined) this.keepFirstMessage(opened.sessionId, words)
      }
      return { status: 'forked', ...opened }
    } catch (error) {
      // The id is known only if the session was opened before the failure.
      if (childId !== undefined) this.briefs.forget(childId)
      const { code, message } = typingFailure(error)
      if (code === 'revoked') return revoked()
      if (code === 'not_found') return gone()
      console.error('[conversation] fork failed', parentId, error)
      return reject('failed', message)
    } finally {
      // Comes after the words were put into the draft. The other way round they would for a moment
      // be in neither place.
      stopKeeping()
    }
  }

  /** What the new agent couldn't take yet waits in its chat. */
  private keepFirstMessage(sessionId: string, words: string): void {
    // With something in the agent's input box the words may stand there already, and a draft would
    // offer them a second time.
    const isInTerminal = (this.agents.readBox(sessionId)?.typed ?? '') !== ''
    if (words === '' || isInTerminal) return
    const place = chatPlace(sessionId)
    // Whatever the person wrote meanwhile follows the first message, and its files stay: "Test it"
    // and "Yes, trust it" become two paragraphs.
    const { text, ...files } = writtenMessage(this.deps.keeper.read(place))
    this.deps.keeper.write(place, { text: joinTexts(words, text), ...files })
  }

  private async read(sessionId: string): Promise<TranscriptReadResult | null> {
    try {
      return await this.transcripts.read(sessionId)
    } catch (error) {
      console.error('[conversation] fork read failed', sessionId, error)
      // An unreadable transcript is handled like an empty one, so `fork` answers with a reason and
      // doesn't throw.
      return null
    }
  }

  /** The screen knows of a new mode before the transcript does. */
  private async claudeMode(sessionId: string, { meta }: TranscriptReadResult): Promise<string | null> {
    let shown: string | null = null
    if (this.agents.isRunning(sessionId)) {
      try {
        shown = (await this.agents.refresh(sessionId, { force: true })).screenMode
      } catch (error) {
        // A screen that can't be read doesn't stop the fork; the transcript's mode is used then.
        console.error('[conversation] fork mode read failed', sessionId, error)
      }
      // Looking at the screen can leave a watch that nobody shows. This lets it go after a while,
      // and does nothing if it is still in use.
      this.watches.release(sessionId)
    }
    // Words that name no known mode give null, so the transcript gets its turn. If that has none
    // either, the start command keeps the mode it carries.
    return claudePermissionMode(shown) ?? claudePermissionMode(meta?.mode)
  }
}

function threadName(name: string): string {
  // The suffix takes 9 of the 80 characters, so a long name is cut to 71 and the ending stays
  // readable.
  return cutText(name, MAX_NAME_LENGTH - NAME_SUFFIX.length).trimEnd() + NAME_SUFFIX
}

const gone = () => reject('unknown_session', 'This session no longer exists.')
const nothingToFork = (message: string) => reject('no_conversation', message)
const tooLong = () => reject('too_large', `The message is limited to ${MAX_CHAT_TEXT_LENGTH} characters.`)

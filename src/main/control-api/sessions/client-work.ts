/*
 * Carries out what outside callers ask of sessions: typing into one, opening one and forking one.
 * Each method asks another part to do the work, waits for it, and only then reads the description
 * that it answers with, so the caller sees the session as the work left it. Typing and forking
 * mark the session for the client before they start; opening records which session asked for it
 * instead. The only state held here is the lanes, which keep messages to one session in order
 * while an answer is being written.
 */
import type { ForkRequest } from '../../../shared/conversation/threads'
import type { ForkAnswer } from '../../new-sessions/fork-session'
import type { OpenedSession, OpenSessionInput, SessionOpener } from '../../new-sessions/open-session'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'
import { CLIENT_START_MS } from '../../typing/terminal-starts'
import { isMessage, MAX_TEXT_LENGTH, type Typing, type TypingInput, tooLarge } from '../../typing/typing'
import { TypingLanes } from '../../typing/typing-lanes'
import { Conflict } from '../conflict'
import { type AiMarks, disconnected } from './ai-marks'
import type { Descriptions, SessionDescription, WorkspaceDescription } from './descriptions'
import type { Orchestrators } from './orchestrators'

/**
 * The two ids give way to full descriptions; whatever else the opener answers passes through
 * unchanged.
 */
interface ApiOpenedSession extends Omit<OpenedSession, 'sessionId' | 'workspaceId'> {
  session: SessionDescription
  workspace: WorkspaceDescription
}

const FORK_SCOPES = ['whole', 'excerpt'] as const

/**
 * Everything may be left out, and `scope` may be of any type, because `forkSession` fills in the
 * defaults and checks the values itself.
 */
interface ApiForkInput extends Omit<Partial<ForkRequest>, 'scope'> {
  /** As it was sent. */
  scope?: unknown
  client?: string
}

interface ClientWorkDependencies {
  records: SessionRecords
  aiControl: AiMarks
  descriptions: Descriptions
  orchestrators: Orchestrators
  typing: Pick<Typing, 'typeForClient' | 'seemsToWriteAnswer' | 'answerWritten'>
  opener: Pick<SessionOpener, 'openSession'>
  /** Missing as long as nobody can fork. */
  forkConversation?:
    | ((sessionId: string, request: ForkRequest, aiClient: string) => Promise<ForkAnswer>)
    | undefined
}

/** What agents and scripts do in sessions: marked for the person to see, and answered with the sessions as they are then. */
export class ClientWork {
  /** Messages that wait for an answer to be written are heard in the order in which they came. */
  private readonly waiting = new TypingLanes()

  constructor(private readonly deps: ClientWorkDependencies) {}

  /** `submitted` is there only when the text surely was not sent. */
  readonly sendInput = async (
    sessionId: string,
    input: TypingInput & { client?: string; caller?: string; signal?: AbortSignal },
  ): Promise<SessionDescription & { submitted?: false; note?: string }> => {
    const { records, aiControl, descriptions, typing } = this.deps
    // The mark comes before any waiting, because `typeLater` takes its absence afterwards as a
    // sign that the client was disconnected meanwhile.
    aiControl.connect(sessionId, input.client)
    let note: string | undefined
    // Called, if at all, while the text is being typed; the note is read only after that has been
    // awaited.
    const onLoss = (loss: string) => {
      note = loss
    }
    // Runs when the message's turn in the lane comes, so everything that it checks is as of then,
    // not as of the request.
    const typeLater = async () => {
      const isWritten = await typing.answerWritten(sessionId, input.signal)
      // The wait may be long, and the mark may be gone by its end. Then nothing is typed.
      if (!records.requireSession(sessionId).session.aiControl) throw disconnected()
      // If the wait ended without the answer being written, `queues` tells the typing so.
      return typing.typeForClient(sessionId, { ...input, onLoss, queues: !isWritten })
    }
    // A busy lane counts even when no answer seems to be under way. If message A is still being
    // typed from the lane when B arrives, B has to line up behind it, or it could overtake A.
    const waits = this.waiting.isBusy(sessionId) || typing.seemsToWriteAnswer(sessionId)
    // Input that is no message goes straight to the terminal, even while messages wait.
    const isSubmitted = await (waits && isMessage(input)
      ? this.waiting.run(sessionId, typeLater)
      : typing.typeForClient(sessionId, { ...input, onLoss }))
    return {
      ...descriptions.getSession(sessionId),
      ...(isSubmitted ? {} : { submitted: false }),
      ...(note && { note }),
    }
  }

  readonly openSession = async (
    input: Omit<OpenSessionInput, 'onOpened' | 'startWithinMs'>,
  ): Promise<ApiOpenedSession> => {
    const { records, descriptions, orchestrators, opener } = this.deps
    const { caller, client } = input
    const { sessionId, workspaceId, ...opened } = await opener.openSession({
      ...input,
      startWithinMs: CLIENT_START_MS,
      onOpened: id => {
        // A caller that is no known session, such as a script run elsewhere, gets its session all
        // the same, but no opener is recorded for it.
        if (caller && records.hasSession(caller)) orchestrators.recordOpened(caller, id, client)
      },
    })
    return {
      session: descriptions.getSession(sessionId),
      workspace: descriptions.getWorkspace(workspaceId),
      ...opened,
    }
  }

  readonly forkSession = async (
    sessionId: string,
    { scope = 'whole', message = '', quote = false, turnIndex, client }: ApiForkInput,
  ): Promise<{ session: SessionDescription; scope: string; messageSent: boolean; note?: string }> => {
    const { aiControl, descriptions, forkConversation } = this.deps
    // Finding the word in the list also gives it its narrow type. The match is exact: "Whole" is
    // refused.
    const known = FORK_SCOPES.find(word => word === scope)
    if (!known) throw new Refusal('bad_request', 'scope must be "whole" or "excerpt".')
    // 0 and 3 pass, as does leaving it out; -1, 1.5 and "2" are refused.
    if (turnIndex !== undefined && !(Number.isInteger(turnIndex) && turnIndex >= 0)) {
      throw new Refusal('bad_request', 'turnIndex must be a whole number (0 = the first turn).')
    }
    if (message.length > MAX_TEXT_LENGTH) throw tooLarge('message')
    // Marked only after the input has passed the checks above, so a malformed request leaves no
    // mark.
    aiControl.connect(sessionId, client)
    if (!forkConversation) throw new Refusal('unavailable', 'Forking is unavailable.')
    // Compared with undefined and not tested for truth, because turn 0 is a valid choice and has
    // to stay in the request.
    const request = { scope: known, message, quote, ...(turnIndex !== undefined && { turnIndex }) }
    const answer = await forkConversation(sessionId, request, client || 'api')
    // A rejection is an ordinary answer and becomes an error only here. A session without a
    // conversation is a conflict; the other reasons are refusals.
    if (answer.status === 'rejected') {
      const { reason, message } = answer
      throw reason === 'no_conversation' ? new Conflict(reason, message) : new Refusal(reason, message)
    }
    const { messageSent, note } = answer
    // Describes the session named in the answer, not the one that was to be forked.
    return {
      session: descriptions.getSession(answer.sessionId),
      scope: known,
      messageSent,
      ...(note && { note }),
    }
  }
}

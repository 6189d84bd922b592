/*
 * Opens a forked conversation as a new session next to its parent and tries to send its first
 * message. The session is stored, announced and related to its parent before anything is awaited;
 * after that come the terminal, the agent's start and the typing, in this order. A step that fails
 * later does not remove the session. Such a failure mostly comes back as a note for the person,
 * while a withdrawn permission is thrown.
 */
import { randomUUID } from 'node:crypto'
import type { SessionRelation } from '../../shared/organisation/relations'
import { sessionFolder } from '../../shared/records/lists'
import type { TerminalSession } from '../../shared/records/workspaces'
import type { SessionRelations } from '../organisation/session-relations'
import type { SessionRecords } from '../records/session-records'
import type { RecordStore } from '../records/store'
import type { Refusal } from '../refusal'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { NoteApiInput } from '../typing/input-log/api-input-log'
import { CLIENT_START_MS, PTY_START_TIMEOUT_MS, type TerminalStarts } from '../typing/terminal-starts'
import type { Typing } from '../typing/typing'
import { cutName } from './names'

/** A conversation, or a part of it, that goes on in a session of its own. */
export interface OpenForkInput {
  /**
   * The parent must still be stored: its workspace, its folder and its place in the sidebar decide
   * where the fork goes.
   */
  parentId: string
  /** The answer that it was forked from. */
  anchor: NonNullable<SessionRelation['anchor']>
  agent: 'claude' | 'codex'
  name: string
  /**
   * Becomes the session's `initialCommand`, and is also what `waitForStartup` is told to expect.
   */
  command: string
  /** Starts the agent again when the session is resumed. */
  cliCommand: string
  /** The first message; it may be empty. */
  prompt: string
  /** Codex begins a conversation with an id that is yet to be found. */
  watchCodex: boolean
  /** Told as soon as the session is there. */
  onOpened?: (sessionId: string) => void
  /** Whether the person who asked may still type. */
  allowed?: () => boolean
  /** The client, when it was no person who asked. */
  aiClient?: string
}

/**
 * `messageSent` is false without a `note` when there was no message to send.
 */
export interface OpenedFork {
  sessionId: string
  name: string
  messageSent: boolean
  /** Why the first message was not sent. */
  note?: string
}

export type ForkAnswer =
  ({ status: 'forked' } & OpenedFork) | { status: 'rejected'; reason: string; message: string }

interface SessionForksDependencies {
  store: RecordStore
  records: SessionRecords
  starts: TerminalStarts
  typing: Pick<Typing, 'type'>
  mirror: Pick<TerminalMirror, 'attach' | 'asksQuestion'>
  relations: Pick<SessionRelations, 'recordOpened'>
  /**
   * Called without its object, as `noteApiInput` is, so an implementation must not rely on `this`.
   */
  watchCodexStart(sessionId: string, baseCommand: string): void
  noteApiInput: NoteApiInput
}

/**
 * One text for each outcome of `waitForStartup` other than `ready`; `start` looks them up by that
 * outcome.
 */
const NOT_STARTED = {
  taken:
    'The agent of another session is in front in the new terminal, as in a tmux that terminals share, so nothing was typed there.',
  slow: 'The agent did not finish starting, so the first message was not sent. Send it in the new session.',
  ended: 'The agent did not start, or has ended already, so the first message was not sent.',
}

/**
 * Keyed by the code of the error that typing throws. Codes that are not listed get a general
 * sentence with the error's own message.
 */
const UNSENT: Readonly<Record<string, string>> = {
  awaiting_input:
    'The new session is asking a question, so the first message was not sent. Answer it there, then send the message.',
  input_busy:
    'Something was typed in the new session already, so the first message was not sent. Send it once that is gone.',
}

export class SessionForks {
  constructor(private readonly deps: SessionForksDependencies) {}

  /** Opens the session of a fork beside its parent, in the background, and types the first message there. */
  readonly openFork = async (input: OpenForkInput): Promise<OpenedFork> => {
    // Everything up to `onOpened` runs without a pause, so the caller has the session's id even if
    // the start is refused later.
    const session = this.add(input)
    this.deps.relations.recordOpened(input.parentId, session.id, Date.now(), input.anchor)
    input.onOpened?.(session.id)
    const outcome = await this.start(session.id, input)
    return { sessionId: session.id, name: session.name, ...outcome }
  }

  private add({ parentId, name, command, agent, cliCommand, aiClient }: OpenForkInput): TerminalSession {
    const { store, records, mirror } = this.deps
    const workspaces = records.workspaces()
    // The parent is looked up in the same array that is stored again below, so the session pushed
    // into its workspace is part of what is saved.
    const parent = records.requireSession(parentId, workspaces)
    const { sessionFolderId, templateId } = parent.session
    const session: TerminalSession = {
      id: randomUUID(),
      name: cutName(name),
      cwd: sessionFolder(parent),
      type: 'regular',
      initialCommand: command,
      role: 'work',
      ...(aiClient && { aiControl: { client: aiClient, since: Date.now() } }),
      cliToolName: agent,
      cliCommand,
      ...(sessionFolderId && { sessionFolderId }),
      ...(templateId && { templateId }),
    }
    parent.workspace.sessions.push(session)
    store.set('workspaces', workspaces)
    // The mirror is attached before the event goes out, so it is there for whoever acts on the
    // news.
    mirror.attach(session.id)
    const place = { workspaceId: parent.workspace.id, sessionId: session.id }
    records.tell({ type: 'opened', ...place, session, focus: false })
    return session
  }

  private async start(
    sessionId: string,
    input: OpenForkInput,
  ): Promise<Pick<OpenedFork, 'messageSent' | 'note'>> {
    const { starts, watchCodexStart } = this.deps
    // Taken before the wait for the terminal, so that this wait counts towards a client's limit.
    // If the terminal takes 2,000 ms, `waitForStartup` gets CLIENT_START_MS less 2,000. For a
    // person no limit is passed.
    const openedAt = Date.now()
    const unsent = (note: string) => ({ messageSent: false, note })
    if (!(await starts.waitForPty(sessionId, PTY_START_TIMEOUT_MS))) {
      return unsent('The session was added, but its terminal did not start.')
    }
    // Comes before the check for an empty message, because the conversation's id has to be found
    // even when nothing is sent.
    if (input.watchCodex) watchCodexStart(sessionId, input.cliCommand)
    // Spaces and line breaks alone count as empty. Nothing went wrong then, so there is no note.
    if (input.prompt.trim() === '') return { messageSent: false }
    const start = await starts.waitForStartup(sessionId, {
      command: input.command,
      startsAgent: true,
      ...(input.aiClient && { timeoutMs: CLIENT_START_MS - (Date.now() - openedAt) }),
    })
    if (start !== 'ready') return unsent(NOT_STARTED[start])
    try {
      if (await this.sendFirstMessage(sessionId, input)) return { messageSent: true }
    } catch (error) {
      const { code, message } = error as Partial<Refusal>
      // This has to come before the notes: whoever asked may no longer type there and gets the
      // refusal itself.
      if (code === 'revoked') throw error
      return unsent(UNSENT[code ?? ''] ?? `The first message was not sent: ${message}`)
    }
    // Reached when typing returned false without an error, which means that the text was entered
    // but its Enter did not take.
    return unsent(
      "The first message is in the new session's input box but was not submitted. Press Enter there.",
    )
  }

  private async sendFirstMessage(
    sessionId: string,
    { prompt, allowed, aiClient }: OpenForkInput,
  ): Promise<boolean> {
    const { typing, mirror, noteApiInput } = this.deps
    // Read before typing, which can take a while, so the log carries the time at which the message
    // was begun.
    const at = Date.now()
    const asksQuestion = (id: string) => mirror.asksQuestion(id)
    const isSent = await typing.type(
      sessionId,
      { text: prompt },
      { forAgent: true, allowed, asks: asksQuestion },
    )
    // Only a message that was really submitted is logged, and only when a client asked for it.
    if (isSent && aiClient) noteApiInput(sessionId, prompt, { client: aiClient }, at)
    return isSent
  }
}

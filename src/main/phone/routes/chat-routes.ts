import type { AgentPrompt, PromptAnswer } from '../../../shared/conversation/agent-prompt'
import { type ChatSender, MAX_CHAT_TEXT_LENGTH } from '../../../shared/conversation/chat-result'
import { ATTACHMENT_IMAGE_REF } from '../../../shared/conversation/file-mentions'
import type { ChatThread, ForkRequest } from '../../../shared/conversation/threads'
import { lastWordsAt } from '../../../shared/conversation/work'
import { type Attaching, PHONE_API } from '../../../shared/phone/api'
import type { ConversationService } from '../../conversation/conversation-service'
import { MAX_ATTACH_BYTES, saveChatAttachment } from '../../conversation/files/attachments'
import { asRecord, isRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { sameOrigin } from '../access/addresses'
import { isFromPage, type PhoneFiles } from '../files/phone-files'
import { Uploads } from '../files/uploads'
import {
  failure,
  MAY_HAVE_ARRIVED,
  NOT_FOUND,
  REVOKED,
  type Reply,
  readBody,
  readJson,
  UNKNOWN_SESSION,
} from '../server/exchange'
import type { PhoneRequest } from '../server/phone-request'
import type { PhoneSessions } from '../sessions/phone-sessions'
import { decodedSegment, ok, viewOnly } from './route'

const CHAT_PATH = new RegExp(`^${PHONE_API.chat}/([^/]+)/([a-z-]+)$`)
const MAX_MENTION_QUERY = 200
/** What brings a new message to an agent. */
const SENDING = new Set(['send', 'fork'])

export interface ChatRouteDependencies {
  sessions: PhoneSessions
  chats: ConversationService
  threads(sessionId: string): Promise<ChatThread[]>
  /** The names of files in the folder that a session works in. */
  fileNames(sessionId: string, query: string): Promise<string[]>
  files: Pick<PhoneFiles, 'attachmentImage'>
  attachmentRoot(): string
  aliasesLoaded(): Promise<void>
  maskLine(text: string): string
  /** Notes in a session's log what a phone did. */
  record(sessionId: string, detail: string): void
}

/** One action in a chat. */
interface Asked extends PhoneRequest {
  sessionId: string
}

/** Does something in a chat. `done` is what to note of it; nothing when it didn't happen. */
type Act = (
  asked: Asked,
  body: JsonRecord,
  sender: ChatSender,
) => Promise<{ reply: Reply; done?: string | undefined }>

/** What a phone's chat reads and does. */
export class ChatRoutes {
  private readonly readings: Readonly<Record<string, (asked: Asked) => Promise<Reply>>>
  private readonly actions: Readonly<Record<string, Act>>
  private readonly uploads = new Uploads<Promise<Reply>>()

  constructor(private readonly deps: ChatRouteDependencies) {
    this.readings = readings(deps)
    this.actions = actions(deps)
  }

  /** Null for any other path. */
  async answer(asked: PhoneRequest): Promise<Reply | null> {
    const [, segment, action] = CHAT_PATH.exec(asked.path) ?? []
    if (!segment || !action) return null
    const sessionId = decodedSegment(segment)
    const { request, access } = asked
    if (!this.deps.sessions.find(sessionId)) return UNKNOWN_SESSION
    const isActing = action === 'attach' || Object.hasOwn(this.actions, action)
    if (isActing && access.role === 'watch') return viewOnly('send')
    if (request.method === 'GET') {
      return Object.hasOwn(this.readings, action)
        ? this.readings[action]!({ ...asked, sessionId })
        : NOT_FOUND
    }
    if (request.method !== 'POST') return failure(405, 'method')
    return this.post(action, { ...asked, sessionId })
  }

  private async post(action: string, asked: Asked): Promise<Reply> {
    const { request, owner, stillAllowed, once, sessionId } = asked
    if (action === 'attach') {
      const bytes = await readBody(request, MAX_ATTACH_BYTES)
      return stillAllowed() ? this.attach(asked, bytes) : REVOKED
    }
    const body = (await readJson(request)) ?? {}
    if (!stillAllowed()) return REVOKED
    if (action === 'conversation') return this.changes(asked, body)
    const act = Object.hasOwn(this.actions, action) && this.actions[action]
    if (!act) return NOT_FOUND
    const answer = async () => {
      const { reply, done } = await act(asked, body, { origin: owner, allowed: stillAllowed })
      if (done) this.deps.record(sessionId, done)
      return reply
    }
    return once(body, answer, SENDING.has(action) ? MAY_HAVE_ARRIVED : undefined)
  }

  /** A page that names the turns it has gets only what is new. */
  private async changes({ sessionId }: Asked, { limit, known }: JsonRecord): Promise<Reply> {
    const numbers = Array.isArray(known) ? known.filter(id => typeof id === 'number') : []
    const { chats, maskLine } = this.deps
    return ok(maskSnapshot(await chats.getConversationChanges(sessionId, limitOf(limit), numbers), maskLine))
  }

  /** The body is a whole file, or a piece that says where in the file it begins. */
  private async attach(asked: Asked, bytes: Buffer | null): Promise<Reply> {
    const { query, owner, sessionId } = asked
    const size = Number(query.get('size') ?? bytes?.length)
    if (!bytes || !(size <= MAX_ATTACH_BYTES))
      return rejected(413, 'too_large', 'Files are limited to 32 MB.')
    const requestId = query.get('requestId')
    const store = (file: Buffer) => this.store(asked, file)
    if (!requestId) return store(bytes)
    const key = JSON.stringify([owner, sessionId, requestId])
    const answer = this.uploads.take(key, { bytes, from: Number(query.get('from')), size }, store)
    return typeof answer === 'number'
      ? ok({ status: 'attaching', arrived: answer } satisfies Attaching)
      : answer
  }

  private async store({ query, sessionId }: Asked, file: Buffer): Promise<Reply> {
    const result = await saveChatAttachment(
      this.deps.attachmentRoot(),
      query.get('name') || 'phone-photo',
      file,
    )
    if (result.status === 'attached') this.deps.record(sessionId, 'attached a file')
    return ok(result)
  }
}

function readings(deps: ChatRouteDependencies): Record<string, (asked: Asked) => Promise<Reply>> {
  const { sessions, chats, threads, fileNames, files, maskLine } = deps
  const queryOf = ({ query }: Asked) => (query.get('q') ?? '').slice(0, MAX_MENTION_QUERY)
  /** Names are for who writes messages, and for our own page. */
  const listFor = async (asked: Asked, name: string, list: () => Promise<unknown[]> | unknown[]) => {
    if (!askedByThePage(asked)) return failure(403, 'cross_site')
    return ok({ [name]: asked.access.role === 'drive' ? await list() : [] })
  }
  return {
    conversation: async ({ sessionId, query }) =>
      ok(maskSnapshot(await chats.getConversation(sessionId, limitOf(Number(query.get('limit')))), maskLine)),
    'last-words': async ({ sessionId }) =>
      ok({ at: lastWordsAt((await chats.getConversation(sessionId, 1)).turns) }),
    image: async asked => {
      const ref = asked.query.get('ref') ?? ''
      if (!ref.startsWith(ATTACHMENT_IMAGE_REF))
        return ok({ image: await chats.getImage(asked.sessionId, ref) })
      const path = ref.slice(ATTACHMENT_IMAGE_REF.length)
      return ok({
        image: askedByThePage(asked) ? await files.attachmentImage(asked.sessionId, path, asked) : null,
      })
    },
    'tool-output': async ({ sessionId, query }) =>
      ok({ output: await chats.getToolOutput(sessionId, query.get('ref') ?? '') }),
    commands: async ({ sessionId }) => ok({ commands: await chats.commandsFor(sessionId) }),
    threads: async ({ sessionId }) => ok({ threads: await threads(sessionId) }),
    mentions: asked => listFor(asked, 'sessions', () => sessions.mentions(asked.sessionId, queryOf(asked))),
    files: asked => listFor(asked, 'files', () => fileNames(asked.sessionId, queryOf(asked))),
    background: async ({ sessionId }) => {
      const { tasks, ...rest } = await chats.listBackgroundTasks(sessionId)
      return ok({ tasks: tasks.map(task => ({ ...task, title: maskLine(task.title) })), ...rest })
    },
  }
}

/** All of them type, queue or store something. */
function actions({ chats, aliasesLoaded }: ChatRouteDependencies): Record<string, Act> {
  const done = (isDone: boolean, what: string) => (isDone ? what : undefined)
  return {
    send: async ({ sessionId }, { text, clearDraft, conversation, waitsForAnswer }, sender) => {
      const message = textOf(text)
      const options = {
        ...(typeof clearDraft === 'string' && { clearDraft }),
        ...(typeof conversation === 'string' && { conversation }),
        waitsForAnswer: waitsForAnswer === true,
      }
      const result = await chats.send(sessionId, message, sender, options)
      const note = `chat message ${result.status} (${message.length} chars)`
      return { reply: ok(result), done: done(result.status !== 'rejected', note) }
    },
    'draft-to-terminal': async ({ sessionId }, { text }, sender) => {
      const draft = textOf(text)
      const result = await chats.placeDraftInTerminal(sessionId, draft, sender)
      const note = `chat draft put in the terminal input (${draft.length} chars, no Enter)`
      return { reply: ok(result), done: done(result.status === 'placed', note) }
    },
    'draft-from-terminal': async ({ sessionId }, { returned }, sender) => {
      const known =
        typeof returned === 'string' && returned.length <= MAX_CHAT_TEXT_LENGTH ? returned : undefined
      const result = await chats.takeTerminalDraft(sessionId, sender, known)
      return { reply: ok(result), done: done(result.status === 'moved', 'terminal draft moved to the chat') }
    },
    'cancel-queued': async ({ sessionId }) => {
      chats.cancelQueued(sessionId)
      return { reply: ok({ status: 'ok' }) }
    },
    'discard-queued': async ({ sessionId }, { id }) => {
      const discarded = typeof id === 'string' && chats.discardQueued(sessionId, id)
      return { reply: ok({ status: 'ok', discarded }) }
    },
    'send-queued-now': async ({ sessionId }, { id }, sender) => {
      if (typeof id !== 'string') return { reply: rejected(200, 'empty', 'No message.') }
      const result = await chats.sendQueuedNow(sessionId, id, sender)
      return { reply: ok(result), done: done(result.status === 'sent', 'queued chat message sent now') }
    },
    interrupt: async ({ sessionId }, _, sender) => {
      const result = await chats.interrupt(sessionId, sender)
      return { reply: ok(result), done: done(result.status === 'stopped', 'stopped the turn (Esc)') }
    },
    fork: async ({ sessionId }, { request }, sender) => {
      if (!isRecord(request)) return { reply: rejected(400, 'failed', 'No fork request.') }
      await aliasesLoaded()
      const result = await chats.fork(sessionId, request as unknown as ForkRequest, sender)
      const what = request['scope'] === 'excerpt' ? 'excerpt' : 'whole conversation'
      return {
        reply: ok(result),
        done: done(result.status === 'forked', `forked into a new session (${what})`),
      }
    },
    answer: async ({ sessionId }, { answer }, sender) => {
      if (typeof asRecord(answer)['signature'] !== 'string') {
        return { reply: rejected(400, 'bad_answer', 'No answer.') }
      }
      const result = await chats.answerPrompt(sessionId, answer as PromptAnswer, sender)
      return { reply: ok(result), done: done(result.status === 'answered', 'answered a question card') }
    },
  }
}

const rejected = (status: number, reason: string, message: string): Reply => ({
  status,
  body: { status: 'rejected', reason, message },
})

const limitOf = (limit: unknown) =>
  typeof limit === 'number' && Number.isFinite(limit) && limit > 0 ? limit : undefined

/** Other sites could have a browser ask, too. */
const askedByThePage = ({ request }: PhoneRequest) => isFromPage(request) && sameOrigin(request.headers)

/** What an agent asks is read from the screen, so it may hold secrets. */
function maskSnapshot<Snapshot extends { prompt: AgentPrompt | null }>(
  snapshot: Snapshot,
  maskLine: (text: string) => string,
): Snapshot {
  const { prompt } = snapshot
  if (!prompt) return snapshot
  return {
    ...snapshot,
    prompt: {
      ...prompt,
      question: maskLine(prompt.question),
      context: prompt.context.map(maskLine),
      options: prompt.options.map(option => ({
        ...option,
        label: maskLine(option.label),
        ...(option.description !== undefined && { description: maskLine(option.description) }),
      })),
      ...(prompt.preview && { preview: prompt.preview.map(maskLine) }),
    },
  }
}

import { splitLeadingAttachments } from '../../../../shared/conversation/file-mentions'
import { chatPlace, joinTexts, ownerOf, writtenMessage } from '../../../../shared/drafts'
import { draftAt, onDraftHeard, writeDraft } from '../../ui/drafts'
import { type Attachment, attachmentOf, lostAttachment, writtenFiles } from './attachments'

/** What was written to each session and not sent. All boxes of one session show the same draft. */
export interface ChatDraft {
  text: string
  attachments: readonly Attachment[]
}

type Listener = (draft: ChatDraft) => void

const drafts = new Map<string, ChatDraft>()
const listeners = new Map<string, Set<Listener>>()
/** By path. A message that comes back from the agent has its files' names and pictures again. */
const knownFiles = new Map<string, Attachment>()

onDraftHeard(place => {
  const { kind, id } = ownerOf(place)
  const known = drafts.get(id)
  if (kind === 'chat' && known) show(id, keptDraft(id, known.attachments))
})

export function readChatDraft(sessionId: string): ChatDraft {
  const known = drafts.get(sessionId)
  if (known) return known
  const { text, attachments } = keptDraft(sessionId)
  const { attaching = [] } = writtenMessage(draftAt(chatPlace(sessionId)))
  const draft = { text, attachments: [...attachments, ...attaching.map(lostAttachment)] }
  drafts.set(sessionId, draft)
  return draft
}

export const readDraft = (sessionId: string) => readChatDraft(sessionId).text

/** `origin` is the own listener of the box that saves, and hears nothing of it. */
export function saveDraft(sessionId: string, change: Partial<ChatDraft>, origin?: Listener): void {
  const draft = { ...readChatDraft(sessionId), ...change }
  const { text } = draft
  if (text === '') returned.delete(sessionId)
  const files = writtenFiles(draft.attachments)
  for (const file of draft.attachments) if (file.state === 'ready') knownFiles.set(file.path!, file)
  const attaching = draft.attachments.flatMap(({ state, name }) => (state === 'attaching' ? name : []))
  const isEmpty = text === '' && files.length === 0 && attaching.length === 0
  const written = {
    text,
    ...(files.length > 0 && { files }),
    ...(attaching.length > 0 && { attaching }),
  }
  writeDraft(chatPlace(sessionId), isEmpty ? null : written)
  show(sessionId, draft, origin)
}

export const replaceDraft = (sessionId: string, text: string) => saveDraft(sessionId, { text })

/** Puts a message that comes to what a draft holds by then. */
export type Join = (draft: string, message: string) => string

/** Adds lines to whatever is there. */
export const appendDraft = (sessionId: string, text: string, join?: Join) =>
  saveDraft(sessionId, withMessage(readChatDraft(sessionId), text, join))

const joinLines: Join = (before, text) => (before.trim() ? `${before}\n${text}` : text)

/** A draft and words that the agent may have had already: the files that these begin with are files again. */
export function withMessage(draft: ChatDraft, message: string, join: Join = joinLines): ChatDraft {
  const { text, paths } = splitLeadingAttachments(message)
  const files = paths.map(path => {
    const name = path.slice(path.lastIndexOf('/') + 1)
    return knownFiles.get(path) ?? attachmentOf({ name, size: 0, path })
  })
  return { text: text ? join(draft.text, text) : draft.text, attachments: [...draft.attachments, ...files] }
}

/** By session, the messages that came back last: the draft begins with them. */
const returned = new Map<string, string>()

/** What has come back, as it stands in the draft: the person may have gone on with the last paragraph. */
function returnedIn(sessionId: string, draft: string): string {
  const back = returned.get(sessionId)
  if (!back || !draft.startsWith(back)) return ''
  const end = draft.indexOf('\n\n', back.length)
  return end < 0 ? draft : draft.slice(0, end)
}

/** A draft with a message that the agent didn't take. What comes back after it stands behind it, as it was written. */
export function withReturned(sessionId: string, draft: string, message: string): string {
  const before = returnedIn(sessionId, draft)
  const back = joinTexts(before, message)
  returned.set(sessionId, back)
  return joinTexts(back, before ? draft.slice(before.length).trimStart() : draft)
}

/**
 * Where a message goes that is fetched from now on to be edited: behind what stands there already, but before what is written
 * while it comes, also if that was sent and comes back.
 */
export function placeInDraft(sessionId: string): Join {
  if (readDraft(sessionId).trim() !== '') return joinLines
  return (draft, message) => {
    returned.set(sessionId, joinTexts(message, returnedIn(sessionId, draft)))
    return joinTexts(message, draft)
  }
}

/** Says what became of a file. */
export function changeAttachment(sessionId: string, id: number, change: Partial<Attachment>): void {
  const { attachments } = readChatDraft(sessionId)
  if (!attachments.some(item => item.id === id)) return
  saveDraft(sessionId, {
    attachments: attachments.map(item => (item.id === id ? { ...item, ...change } : item)),
  })
}

/** Answers the function that stops it. */
export function onDraftReplaced(sessionId: string, listener: Listener): () => void {
  const own = listeners.get(sessionId) ?? new Set()
  listeners.set(sessionId, own.add(listener))
  return () => {
    own.delete(listener)
    if (own.size === 0 && listeners.get(sessionId) === own) listeners.delete(sessionId)
  }
}

function show(sessionId: string, draft: ChatDraft, origin?: Listener): void {
  drafts.set(sessionId, draft)
  for (const listener of listeners.get(sessionId) ?? []) if (listener !== origin) listener(draft)
}

function keptDraft(sessionId: string, known: readonly Attachment[] = []): ChatDraft {
  const { text, files = [] } = writtenMessage(draftAt(chatPlace(sessionId)))
  const unfinished = known.filter(({ state }) => state !== 'ready')
  const attachments = files.map(file => known.find(({ path }) => path === file.path) ?? attachmentOf(file))
  return { text, attachments: [...attachments, ...unfinished] }
}

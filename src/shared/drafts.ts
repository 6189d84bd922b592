/** Something that a person has written and neither sent, saved nor cancelled. */
export interface Draft {
  /** As the place needs it that it was written in; null when nothing is left there. */
  value: unknown
  /** When it was written, in milliseconds since the epoch. Of two, the newer one holds. */
  at: number
}

type Timed = Pick<Draft, 'at'>

/** Whether a draft may take the place of another. What comes at the same time comes later. */
export const isNewer = (draft: Timed, than: Timed | undefined) => draft.at >= (than?.at ?? 0)

/** The time of what is written now. Somebody may have put the clock back. */
export const timeAfter = (before: Timed | undefined) => Math.max(Date.now(), before?.at ?? 0)

/** The place of what is written to a session. */
export const chatPlace = (sessionId: string) => `chat:${sessionId}`

/** Stands for the id in the place of something that is yet to be made. */
export const NEW_OWNER = 'new'

/** The id of the session, job or list that a place belongs to. Those of one kind begin alike. */
export function ownerOf(place: string): { kind: string; id: string } {
  const [kind = '', id = ''] = place.split(':')
  return { kind, id }
}

/** What a message box holds. */
interface WrittenMessage {
  text: string
  files?: readonly WrittenFile[]
  /** The names of files that were on their way when it was written. */
  attaching?: readonly string[]
}

/** A file that is to go with the message. */
export interface WrittenFile {
  name: string
  size: number
  /** Where the agent reads it. */
  path: string
  /** A small picture of it, as a data URL. */
  preview?: string
}

export function writtenMessage(value: unknown): WrittenMessage {
  const { text, files, attaching } = (value ?? {}) as Partial<Record<keyof WrittenMessage, unknown>>
  return {
    text: typeof text === 'string' ? text : '',
    ...(Array.isArray(files) && { files: files.filter(isWrittenFile) }),
    ...(Array.isArray(attaching) && { attaching: attaching.filter(name => typeof name === 'string') }),
  }
}

function isWrittenFile(value: unknown): value is WrittenFile {
  const { name, size, path, preview } = (value ?? {}) as Partial<Record<keyof WrittenFile, unknown>>
  const isPreview = preview === undefined || typeof preview === 'string'
  return typeof name === 'string' && typeof path === 'string' && typeof size === 'number' && isPreview
}

/** What was refused, or comes from elsewhere, stands before what was written meanwhile. */
export const joinTexts = (...texts: string[]) => texts.filter(text => text.trim() !== '').join('\n\n')

import type { AttachResult } from '../../../../shared/conversation/chat-result'
import { fileMention } from '../../../../shared/conversation/file-mentions'
import type { WrittenFile } from '../../../../shared/drafts'

/** A file that goes with the next message. */
export interface Attachment {
  id: number
  name: string
  size: number
  /** A small picture of it, as a data URL. */
  previewUrl?: string
  state: 'attaching' | 'ready' | 'error'
  /** Once ready: where the agent reads it. */
  path?: string
  /** Why it could not be attached. */
  error?: string
}

const MAX_PREVIEW_BYTES = 8 * 1024 * 1024
/** It is drawn a third as wide, for the finest screens. */
const PREVIEW_PIXELS = 60

let attachmentCount = 0

export const newAttachment = ({ name, size }: Pick<File, 'name' | 'size'>): Attachment => ({
  id: ++attachmentCount,
  name: name || 'pasted image',
  size,
  state: 'attaching',
})

export const attachmentOutcome = (result: AttachResult): Partial<Attachment> =>
  result.status === 'attached'
    ? { state: 'ready', path: result.path }
    : { state: 'error', error: result.message }

/** A file that was attached before the page was loaded. */
export const attachmentOf = ({ name, size, path, preview }: WrittenFile): Attachment => ({
  id: ++attachmentCount,
  name,
  size,
  path,
  state: 'ready',
  ...(preview && { previewUrl: preview }),
})

/** A file that was on its way when its page ended. Nobody has it any more. */
export const lostAttachment = (name: string): Attachment => ({
  id: ++attachmentCount,
  name,
  size: 0,
  state: 'error',
  error: 'Not attached: the page was closed first. Attach it again.',
})

/** The attachments as they are kept: those that an agent can read. */
export const writtenFiles = (attachments: readonly Attachment[]): WrittenFile[] =>
  attachments.flatMap(({ name, size, state, path, previewUrl }) =>
    state === 'ready' && path ? [{ name, size, path, ...(previewUrl && { preview: previewUrl }) }] : [],
  )

const isSmallPicture = ({ type, size }: File) => type.startsWith('image/') && size <= MAX_PREVIEW_BYTES

/** A picture as a data URL; null for any other file. */
export function pictureOf(file: File): Promise<string | null> {
  if (!isSmallPicture(file)) return Promise.resolve(null)
  return new Promise(resolve => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => resolve(null)
    reader.readAsDataURL(file)
  })
}

/** The middle of a picture, small, as a data URL; null for any other file, and for what this browser can't draw. */
export async function previewOf(file: File): Promise<string | null> {
  if (!isSmallPicture(file)) return null
  const address = URL.createObjectURL(file)
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    const { naturalWidth: width, naturalHeight: height } = picture
    const side = Math.min(width, height)
    const canvas = document.createElement('canvas')
    canvas.width = PREVIEW_PIXELS
    canvas.height = PREVIEW_PIXELS
    const place = [(width - side) / 2, (height - side) / 2, side, side] as const
    canvas.getContext('2d')!.drawImage(picture, ...place, 0, 0, PREVIEW_PIXELS, PREVIEW_PIXELS)
    return canvas.toDataURL('image/webp')
  } catch {
    return null
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** The message as the agent gets it: the files by name, then the words. */
export function outgoingMessage(attachments: readonly Attachment[], text: string): string {
  const mentions = attachments.flatMap(({ state, path }) =>
    state === 'ready' && path ? [fileMention(path)] : [],
  )
  return [mentions.join(' '), text].filter(part => part.trim()).join(' ')
}

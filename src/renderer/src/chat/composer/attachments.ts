import type { AttachResult } from '../../../../shared/conversation/chat-result'
import { fileMention } from '../../../../shared/conversation/file-mentions'

/** A file that goes with the next message. */
export interface Attachment {
  id: number
  name: string
  size: number
  /** A data URL of a picture. */
  previewUrl?: string
  state: 'attaching' | 'ready' | 'error'
  /** Once ready: where the agent reads it. */
  path?: string
  /** Why it could not be attached. */
  error?: string
}

const MAX_PREVIEW_BYTES = 8 * 1024 * 1024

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

/** A data URL of a picture that is small enough; null for any other file. */
export async function previewOf(file: File): Promise<string | null> {
  if (!file.type.startsWith('image/') || file.size > MAX_PREVIEW_BYTES) return null
  return new Promise(resolve => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => resolve(null)
    reader.readAsDataURL(file)
  })
}

/** The message as the agent gets it: the files by name, then the words. */
export function outgoingMessage(attachments: readonly Attachment[], text: string): string {
  const mentions = attachments.flatMap(({ state, path }) =>
    state === 'ready' && path ? [fileMention(path)] : [],
  )
  return [mentions.join(' '), text].filter(part => part.trim()).join(' ')
}

/** How a file is named in a message, so that the agent reads it. */
export const fileMention = (path: string) => (/\s/.test(path) ? `@"${path}"` : `@${path}`)

/** No mention can name a path with a line break, or one that needs quotes and has a quote itself. */
export const canBeMentioned = (path: string) =>
  !/[\r\n]/.test(path) && !(path.includes('"') && /\s/.test(path))

/** The folder for files that were pasted or uploaded, below the system's temporary one. */
export const ATTACHMENT_FOLDER = 'orvane-chat'

/** Begins the reference of a picture that came with a message; its path follows. */
export const ATTACHMENT_IMAGE_REF = 'attachment:'

/** A file that came with a message. */
export interface AttachmentReference {
  path: string
  /** In lower case, without the dot; empty when the name has none. */
  extension: string
  /** It can be shown as a picture. */
  image: boolean
}

const MENTION = /(?<!\S)@(?:"(\/[^"\r\n]+)"|(\/\S+))/g
const STORED = new RegExp(`^/.+/${ATTACHMENT_FOLDER}/.`)
const IMAGE_EXTENSIONS = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'heic', 'heif', 'bmp', 'tif', 'tiff'])

/**
 * Takes the stored files out of a message's text, in order, and also the pictures that it begins with: those were dragged
 * here from where they lie. Other files stay text.
 */
export function splitAppAttachments(text: string): (string | AttachmentReference)[] {
  const pieces: (string | AttachmentReference)[] = []
  let end = 0
  /** Where the files end that the message begins with; null behind them. */
  let beginning: number | null = 0
  const addText = (piece: string) => {
    const own = end === 0 ? piece : piece.trimStart()
    if (own) pieces.push(own)
  }
  for (const match of text.matchAll(MENTION)) {
    const [mention, quoted, plain] = match
    const mentionEnd = match.index + mention.length
    const isAtBeginning: boolean = beginning !== null && text.slice(beginning, match.index).trim() === ''
    beginning = isAtBeginning ? mentionEnd : null
    const reference = referenceTo(quoted ?? plain!)
    const isAttached = STORED.test(reference.path) || (isAtBeginning && reference.image)
    if (!isAttached || fileMention(reference.path) !== mention) continue
    addText(text.slice(end, match.index))
    pieces.push(reference)
    end = mentionEnd
  }
  addText(text.slice(end))
  return pieces
}

/** A message without the files that came with it and that it begins with, and the paths of these. */
export function splitLeadingAttachments(message: string): { text: string; paths: string[] } {
  const pieces = splitAppAttachments(message)
  const end = pieces.findIndex(piece => typeof piece === 'string')
  const files = pieces.slice(0, end < 0 ? undefined : end) as AttachmentReference[]
  const paths = files.map(({ path }) => path)
  const text = paths.reduce((rest, path) => rest.trimStart().slice(fileMention(path).length), message)
  return { text: paths.length > 0 ? text.trimStart() : text, paths }
}

function referenceTo(path: string): AttachmentReference {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const dot = name.lastIndexOf('.')
  const extension = dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
  return { path, extension, image: IMAGE_EXTENSIONS.has(extension) }
}

import { type PictureRef, RASTER_TYPES, type RasterType } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'

/** One message of an OpenCode session, in one shape for every layout of the store. */
export interface OpencodeMessage {
  id: string
  data: JsonRecord
  parts: JsonRecord[]
}

export interface InlinePicture {
  mediaType: RasterType
  /** Base64. */
  data: string
  /** Where it was; empty when that isn't known. */
  path: string
}

/** The pictures of a prompt, or those that the tools of an answer returned. */
export function opencodeImages({ data, parts }: OpencodeMessage): InlinePicture[] {
  if (data.role === 'user') return inlinePictures(parts)
  return data.role === 'assistant' ? parts.flatMap(toolPictures) : []
}

export function toolPictures(part: JsonRecord): InlinePicture[] {
  const { attachments } = asRecord(part.state)
  return part.type === 'tool' && Array.isArray(attachments) ? inlinePictures(attachments.map(asRecord)) : []
}

function inlinePictures(files: readonly JsonRecord[]): InlinePicture[] {
  return files.flatMap(file => inlineImage(file) ?? [])
}

const BASE64 = ';base64'

function inlineImage({ type, url, mime, source }: JsonRecord): InlinePicture | null {
  if (type !== 'file' || typeof url !== 'string' || !url.startsWith('data:')) return null
  const comma = url.indexOf(',')
  const head = url.slice('data:'.length, Math.max(0, comma))
  if (!head.endsWith(BASE64)) return null
  const mediaType = typeof mime === 'string' ? mime : head.slice(0, -BASE64.length)
  const data = url.slice(comma + 1)
  return isRasterType(mediaType) && data !== ''
    ? { mediaType, data, path: textOf(asRecord(source).path) }
    : null
}

function isRasterType(type: string): type is RasterType {
  return RASTER_TYPES.includes(type as RasterType)
}

/** How a turn names a picture of a message; `opencodeImages` lists them in the same order. */
export function pictureRef(messageId: string, index: number, { mediaType }: InlinePicture): PictureRef {
  return { media_type: mediaType, ref: `opencode:${messageId}:${index}` }
}

/** What a tool answered, or why it failed. */
export function opencodeToolText(part: JsonRecord): string {
  const { status, error, output, metadata } = asRecord(part.state)
  if (status === 'error') {
    return typeof error === 'string' ? error : (wordsIn(asRecord(error).message) ?? '')
  }
  return textOf(output) || textOf(asRecord(metadata).output)
}

export function wordsIn(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined
}

/** The texts of the "text" parts among some parts. */
export function textsOf(parts: readonly JsonRecord[]): string {
  return parts
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []))
    .join('\n')
}

import { type PictureRef, RASTER_TYPES, type RasterType } from '../../../shared/conversation/turns'
import { asRecord } from '../../disk/json-record'

const MAX_IMAGE_BYTES = 8 * 1024 * 1024

/** Enough Base64 characters for every file signature below. */
const SIGNATURE_CHARS = 16

/**
 * How a turn names a picture in a transcript: the record's uuid, the block's index and, for a picture inside a
 * tool's result, its index there.
 */
export const CLAUDE_IMAGE_REF = /^[0-9a-f-]{8,64}:\d{1,3}(?::\d{1,3})?$/i

/** The pictures among some blocks; the indices lead to the list that holds them. */
export function claudeImages(
  uuid: unknown,
  blocks: readonly unknown[],
  ...indices: readonly number[]
): PictureRef[] {
  const pictures: PictureRef[] = []
  blocks.forEach((block, index) => {
    const media_type = claudeImageType(block)
    const ref = media_type && claudeImageRef(uuid, ...indices, index)
    if (ref) pictures.push({ media_type, ref })
  })
  return pictures
}

function claudeImageType(block: unknown): RasterType | null {
  const { type, source } = asRecord(block)
  if (type !== 'image') return null
  const { type: encoding, media_type, data } = asRecord(source)
  return encoding === 'base64' ? inlineImageType(media_type, data) : null
}

/** The type that a picture's first bytes tell, which may not be the declared one; null when it can't be shown. */
export function inlineImageType(declared: unknown, data: unknown): RasterType | null {
  if (typeof data !== 'string' || !RASTER_TYPES.includes(declared as RasterType)) return null
  if (decodedSize(data) > MAX_IMAGE_BYTES) return null
  const start = Buffer.from(data.slice(0, SIGNATURE_CHARS), 'base64').toString('latin1')
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (start.startsWith('GIF87a') || start.startsWith('GIF89a')) return 'image/gif'
  if (start.startsWith('RIFF') && start.startsWith('WEBP', 8)) return 'image/webp'
  return null
}

function decodedSize(base64: string): number {
  const padding = base64.endsWith('==') ? 2 : base64.endsWith('=') ? 1 : 0
  return Math.floor((base64.length * 3) / 4) - padding
}

function claudeImageRef(uuid: unknown, ...indices: readonly number[]): string | null {
  if (typeof uuid !== 'string') return null
  const ref = [uuid, ...indices].join(':')
  return CLAUDE_IMAGE_REF.test(ref) ? ref : null
}

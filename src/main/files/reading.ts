/*
 * Reads a file from disk for showing, as text or as base64 picture data, and answers failures as
 * values instead of throwing for them. Both readers hand path, limit and the wording of the size
 * error to `readWithin`, which checks before it loads a byte. What it refuses is passed on to the
 * caller unchanged.
 */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { privacyRefusal } from '../../platform/privacy-refusal'
import type { FileContent, ImageContent } from '../../shared/files'
import { exists } from '../disk/paths'
import { decodeText, isText } from '../disk/text-bytes'

const MAX_TEXT_BYTES = 500_000
/**
 * Both limits are inclusive: a file of exactly this many bytes is still read.
 */
const MAX_IMAGE_BYTES = 10_000_000

const IMAGE_TYPES: Record<string, string | undefined> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.bmp': 'image/bmp',
}

export async function readFileContent(path: string, maxSize = MAX_TEXT_BYTES): Promise<FileContent> {
  // The size in the message is rounded, so 500001 bytes are told as 488KB.
  const file = await readWithin(path, maxSize, size => `File too large (${Math.round(size / 1024)}KB)`)
  if ('error' in file) return file
  const { bytes, size } = file
  if (!isText(bytes)) {
    // `size` goes along although the read failed, as it does for a file that is too large.
    return { success: false, error: 'This is a binary file. It holds no text to show.', size }
  }
  return { success: true, content: decodeText(bytes), size }
}

export async function readImageAsBase64(path: string, maxSize = MAX_IMAGE_BYTES): Promise<ImageContent> {
  const file = await readWithin(
    path,
    maxSize,
    size => `Image too large (${Math.round(size / 1024 / 1024)}MB)`,
  )
  if ('error' in file) return file
  // The type comes from the name alone, in lower case: `photo.JPG` gives `image/jpeg`. An ending
  // missing from the table counts as PNG.
  const mimeType = IMAGE_TYPES[extname(path).toLowerCase()] ?? 'image/png'
  return { success: true, data: file.bytes.toString('base64'), mimeType, size: file.size }
}

async function readWithin(
  path: string,
  maxSize: number,
  tooLarge: (size: number) => string,
): Promise<{ bytes: Buffer; size: number } | { success: false; error: string; size?: number }> {
  try {
    if (!(await exists(path))) return { success: false, error: 'File not found' }
    // `stat` follows links, so a link is judged by what it points to.
    const status = await stat(path)
    const { size } = status
    if (status.isDirectory()) return { success: false, error: 'This is a folder' }
    // A pipe or a device may never end.
    if (!status.isFile()) return { success: false, error: 'Not a regular file' }
    // This must come before `readFile`, or a huge file would be in memory before it is refused.
    if (size > maxSize) return { success: false, error: tooLarge(size), size }
    return { bytes: await readFile(path), size }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return {
      success: false,
      error:
        code === 'EACCES' ? 'You have no permission to read this file' : (privacyRefusal(error) ?? message),
    }
  }
}

import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import type { FileContent, ImageContent } from '../../shared/files'

const MAX_TEXT_BYTES = 500_000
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
  const file = await readWithin(path, maxSize, size => `File too large (${Math.round(size / 1024)}KB)`)
  return 'error' in file ? file : { success: true, content: file.bytes.toString('utf8'), size: file.size }
}

export async function readImageAsBase64(path: string, maxSize = MAX_IMAGE_BYTES): Promise<ImageContent> {
  const file = await readWithin(
    path,
    maxSize,
    size => `Image too large (${Math.round(size / 1024 / 1024)}MB)`,
  )
  if ('error' in file) return file
  const mimeType = IMAGE_TYPES[extname(path).toLowerCase()] ?? 'image/png'
  return { success: true, data: file.bytes.toString('base64'), mimeType, size: file.size }
}

async function readWithin(
  path: string,
  maxSize: number,
  tooLarge: (size: number) => string,
): Promise<{ bytes: Buffer; size: number } | { success: false; error: string; size?: number }> {
  if (!existsSync(path)) return { success: false, error: 'File not found' }
  try {
    const status = await stat(path)
    const { size } = status
    // A pipe or a device may never end.
    if (!status.isFile() && !status.isDirectory()) return { success: false, error: 'Not a regular file' }
    if (size > maxSize) return { success: false, error: tooLarge(size), size }
    return { bytes: await readFile(path), size }
  } catch (error) {
    return { success: false, error: (error as Error).message }
  }
}

import type { Screenshot } from '../report/report'
import { encodeAsJpeg, screenshotOf } from './reencode'

const IMAGE_NAME = /\.(png|jpe?g|gif|webp|bmp|avif|heic|heif)$/i
/** What systems say of files that they don't know. */
const UNKNOWN_TYPES = ['', 'application/octet-stream']
const SENT_AS_IS = ['image/png', 'image/jpeg']
const JPEG_QUALITY = 0.9

export const isImageFile = ({ type, name }: Pick<File, 'type' | 'name'>) =>
  type.startsWith('image/') || (UNKNOWN_TYPES.includes(type) && IMAGE_NAME.test(name))

/** Where nobody has said it, the name tells. */
export function contentTypeOf({ type, name }: Pick<File, 'type' | 'name'>): string {
  if (type) return type
  if (/\.png$/i.test(name)) return 'image/png'
  return /\.jpe?g$/i.test(name) ? 'image/jpeg' : ''
}

/** The first image that is pasted or dropped. */
export function firstImageOf(transfer: DataTransfer | null): File | null {
  return [...(transfer?.files ?? [])].find(isImageFile) ?? null
}

/** Whether a drag that isn't over yet brings files; their names come with the drop. */
export const bringsFiles = (transfer: DataTransfer | null) => transfer?.types.includes('Files') === true

/** Null for what is no image, or none that the browser can read. */
export async function readImageFile(file: File): Promise<Screenshot | null> {
  if (!isImageFile(file)) return null
  try {
    const type = contentTypeOf(file)
    if (!SENT_AS_IS.includes(type)) return await encodeAsJpeg(file, JPEG_QUALITY)
    const decoded = await createImageBitmap(file)
    decoded.close()
    return await screenshotOf(file.slice(0, file.size, type))
  } catch {
    return null
  }
}

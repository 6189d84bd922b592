const TEMPLATE_LOGO_SIZE = 32
const MAX_LOGO_FILE_BYTES = 2 * 1024 * 1024
const MAX_LOGO_SOURCE_PIXELS = 4096
const DECODE_TIMEOUT_MS = 5000
const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]
/** The signature, the first chunk's length and type, the width and the height. */
const PNG_HEADER_BYTES = 24

type LogoKind = 'png' | 'svg'

/** A picture as a template keeps it, or why there is none. */
type LogoReading = { logo: string } | { problem: string }

const UNREADABLE = { problem: 'This image could not be read. Choose another PNG or SVG.' }

export async function readTemplateLogo(file: File): Promise<LogoReading> {
  const kind = logoKindOf(file)
  if (!kind) return { problem: 'Choose a PNG or SVG image.' }
  if (file.size > MAX_LOGO_FILE_BYTES) {
    const size = Math.ceil(file.size / 1024)
    const limit = MAX_LOGO_FILE_BYTES / 1024 / 1024
    return { problem: `This file is too big (${size} KB). Use one under ${limit} MB.` }
  }
  try {
    if (kind === 'png') {
      const dimensions = pngDimensions(new Uint8Array(await file.slice(0, PNG_HEADER_BYTES).arrayBuffer()))
      if (!dimensions) return UNREADABLE
      const { width, height } = dimensions
      if (Math.max(width, height) > MAX_LOGO_SOURCE_PIXELS) {
        const limit = `${MAX_LOGO_SOURCE_PIXELS}px on each side`
        return { problem: `This image is too large (${width}×${height}). Use one up to ${limit}.` }
      }
    }
    // A file that doesn't say so must be read as SVG all the same.
    const picture = kind === 'svg' ? new Blob([file], { type: 'image/svg+xml' }) : file
    const image = await loadImage(await dataUrlOf(picture))
    return { logo: shrinkToSquare(image, TEMPLATE_LOGO_SIZE, kind) }
  } catch (error) {
    console.error('[Settings] The logo could not be read:', error)
    return UNREADABLE
  }
}

export function logoKindOf({ type, name }: Pick<File, 'type' | 'name'>): LogoKind | null {
  if (type === 'image/png' || /\.png$/i.test(name)) return 'png'
  return type === 'image/svg+xml' || /\.svg$/i.test(name) ? 'svg' : null
}

/** Read before the picture is decoded, which would take room for all its pixels. */
export function pngDimensions(bytes: Uint8Array): { width: number; height: number } | null {
  if (bytes.length < PNG_HEADER_BYTES || !PNG_SIGNATURE.every((byte, index) => bytes[index] === byte))
    return null
  if (String.fromCharCode(...bytes.subarray(12, 16)) !== 'IHDR') return null
  const view = new DataView(bytes.buffer, bytes.byteOffset)
  return { width: view.getUint32(16), height: view.getUint32(20) }
}

function dataUrlOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}

function loadImage(source: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('timeout')), DECODE_TIMEOUT_MS)
    const image = new Image()
    image.onload = () => {
      clearTimeout(timer)
      resolve(image)
    }
    image.onerror = () => {
      clearTimeout(timer)
      reject(new Error('decode failed'))
    }
    image.src = source
  })
}

/** The whole picture in the middle of a square, as a PNG. */
function shrinkToSquare(image: HTMLImageElement, size: number, kind: LogoKind): string {
  let picture: HTMLImageElement | HTMLCanvasElement = image
  // Pictures without a size of their own fill the square.
  let width = image.naturalWidth || size
  let height = image.naturalHeight || size
  // Shrunk in one go, fine lines would get lost.
  while (kind === 'png' && width > 2 * size && height > 2 * size) {
    const [halfWidth, halfHeight] = [width, height].map(side => Math.max(1, Math.round(side / 2)))
    picture = draw(picture, halfWidth!, halfHeight!)
    width = halfWidth!
    height = halfHeight!
  }
  const scale = Math.min(size / width, size / height)
  return draw(picture, size, size, width * scale, height * scale).toDataURL('image/png')
}

/** Draws the picture in the middle of a new one; it fills that unless its own size is given. */
function draw(
  picture: CanvasImageSource,
  width: number,
  height: number,
  ownWidth = width,
  ownHeight = height,
): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, (width - ownWidth) / 2, (height - ownHeight) / 2, ownWidth, ownHeight)
  return canvas
}

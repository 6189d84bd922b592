import type { Screenshot } from '../report/report'

/** The same picture as a JPEG of a lower quality. Fails when it is none that the browser can read. */
export async function reencodeWebScreenshot(
  { base64, contentType }: Screenshot,
  quality: number,
): Promise<Screenshot> {
  const bytes = Uint8Array.from(atob(base64), character => character.charCodeAt(0))
  return encodeAsJpeg(new Blob([bytes], { type: contentType }), quality)
}

/** Whatever image it is. */
export async function encodeAsJpeg(image: Blob, quality: number): Promise<Screenshot> {
  const bitmap = await createImageBitmap(image)
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
  const context = canvas.getContext('2d')!
  // What was clear would be black.
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, bitmap.width, bitmap.height)
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  return screenshotOf(await canvas.convertToBlob({ type: 'image/jpeg', quality }))
}

export async function screenshotOf(image: Blob): Promise<Screenshot> {
  const address = await readDataUrl(image)
  return { base64: address.slice(address.indexOf(',') + 1), contentType: image.type }
}

const readDataUrl = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })

import type { Screenshot } from '../report/report'
import { withTimeout } from '../timeout'
import { reencodeWebScreenshot } from './reencode'

export type Capture = () => Promise<Screenshot | null>
type Reencode = (screenshot: Screenshot, quality: number) => Promise<Screenshot>

/** In characters of its text. */
export const SCREENSHOT_MAX_BASE64_BYTES = 8 * 1024 * 1024
const SCREENSHOT_QUALITY_STEPS = [0.7, 0.5, 0.3]
export const CAPTURE_TIMEOUT_MS = 5000

/** A picture that is small enough, if need be with fewer details. Null when there is none. */
export async function captureWithinLimit(
  capture: Capture,
  limit: number,
  reencode: Reencode = reencodeWebScreenshot,
): Promise<Screenshot | null> {
  try {
    const taken = await withTimeout(capture(), CAPTURE_TIMEOUT_MS)
    if (!taken?.base64 || taken.base64.length <= limit) return taken?.base64 ? taken : null
    for (const quality of SCREENSHOT_QUALITY_STEPS) {
      const smaller = await reencode(taken, quality)
      if (smaller.base64.length <= limit) return smaller
    }
  } catch {
    // The person sees that there is no picture, and can add one.
  }
  return null
}

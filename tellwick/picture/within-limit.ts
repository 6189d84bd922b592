import type { Screenshot } from '../report/report'
import { withTimeout } from '../timeout'

export type Capture = () => Promise<Screenshot | null>
export type Reencode = (screenshot: Screenshot, quality: number) => Promise<Screenshot | null>

/** How a host takes pictures. */
export interface PictureOptions {
  /** Takes one of what is shown, without the kit. Null: none is taken unasked. */
  capture?: Capture | null
  /** Makes one smaller. Null: one that is too large is left out. */
  reencode?: Reencode | null
  /** In characters of a picture's text. */
  screenshotLimitBytes?: number
}

const SCREENSHOT_MAX_BASE64_BYTES = 8 * 1024 * 1024
const SCREENSHOT_QUALITY_STEPS = [0.7, 0.5, 0.3]
export const CAPTURE_TIMEOUT_MS = 5000

/** A picture that is small enough, if need be with fewer details. Null when there is none. */
export async function captureWithinLimit(
  capture: Capture,
  { reencode, screenshotLimitBytes: limit = SCREENSHOT_MAX_BASE64_BYTES }: PictureOptions,
): Promise<Screenshot | null> {
  const taken = await orNull(() => withTimeout(capture(), CAPTURE_TIMEOUT_MS))
  if (!taken?.base64) return null
  if (taken.base64.length <= limit) return taken
  if (!reencode) return null
  for (const quality of SCREENSHOT_QUALITY_STEPS) {
    const smaller = await orNull(() => reencode(taken, quality))
    if (smaller?.base64 && smaller.base64.length <= limit) return smaller
  }
  return null
}

/** The person sees that there is no picture, and can add one. */
export async function orNull<Answer>(take: () => Promise<Answer>): Promise<Answer | null> {
  try {
    return await take()
  } catch {
    return null
  }
}

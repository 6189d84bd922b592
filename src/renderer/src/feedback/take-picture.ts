import { CAPTURE_TIMEOUT_MS } from '../../../../tellwick/picture/within-limit'
import type { Screenshot } from '../../../../tellwick/report/report'
import { withTimeout } from '../../../../tellwick/timeout'

/** How many are being taken. */
let pictures = 0

/**
 * What the window shows, terminals included, without the kit. That is clear for the moment, not hidden: whoever writes in
 * it goes on writing.
 */
export async function takePicture(): Promise<Screenshot> {
  pictures++
  showKit()
  try {
    await nextPaint()
    const base64 = await withTimeout(window.api.takeFeedbackPicture(), CAPTURE_TIMEOUT_MS)
    return { base64, contentType: 'image/jpeg' }
  } finally {
    pictures--
    showKit()
  }
}

function showKit(): void {
  const layer = document.querySelector<HTMLElement>('[data-tellwick]')
  if (layer) layer.style.opacity = pictures > 0 ? '0' : ''
}

const FRAME_MAY_TAKE_MS = 100

/** A window that nobody sees draws nothing. */
function nextPaint(): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, FRAME_MAY_TAKE_MS)
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        clearTimeout(timer)
        resolve()
      }),
    )
  })
}

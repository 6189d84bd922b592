/*
 * Draws the visible part of the page with html2canvas, adds video posters on top and encodes the
 * result as JPEG. The marks must be on the page before it is copied, and come off again whether or
 * not a picture came of it. A failure while drawing or encoding is logged and answered with null.
 */
import html2canvas from 'html2canvas-pro'
import { isOwnUi } from '../picking/describe-element'
import type { Screenshot } from '../report/report'
import { pageBackground } from './page-background'
import { markPage } from './page-copy'
import { screenshotOf } from './reencode'
import { paintPosters } from './video-posters'

const CAPTURE_QUALITY = 0.9
const MAX_SCALE = 2

/** Draws what the page shows from a copy of it, where nobody else can take a picture. */
export async function captureWebScreenshot(): Promise<Screenshot | null> {
  const marks = markPage()
  // A ratio of 3 is held to 2, and 0.8 is raised to 1.
  const scale = Math.min(MAX_SCALE, Math.max(1, devicePixelRatio || 1))
  try {
    const canvas = await html2canvas(document.documentElement, {
      x: scrollX,
      y: scrollY,
      width: innerWidth,
      height: innerHeight,
      windowWidth: innerWidth,
      windowHeight: innerHeight,
      scale,
      backgroundColor: pageBackground(),
      useCORS: true,
      logging: false,
      ignoreElements: element => isOwnUi(element) || marks.isLeftOut(element),
      onclone: marks.settle,
    })
    // Caught here, so that a failing poster doesn't cost the whole picture.
    await paintPosters(canvas.getContext('2d')!, scale).catch(error =>
      console.warn('tellwick: 동영상 포스터를 그리지 못했다', error),
    )
    const image = await new Promise<Blob | null>(resolve =>
      canvas.toBlob(resolve, 'image/jpeg', CAPTURE_QUALITY),
    )
    return image && (await screenshotOf(image))
  } catch (error) {
    console.warn('tellwick: 화면을 그리지 못했다', error)
    return null
  } finally {
    marks.remove()
  }
}

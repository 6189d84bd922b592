import html2canvas from 'html2canvas-pro'
import { isOwnUi } from '../picking/describe-element'
import type { Screenshot } from '../report/report'
import { screenshotOf } from './reencode'

const CAPTURE_QUALITY = 0.9
const MAX_SCALE = 2
/** Marks what is out of sight while the page is copied, with its size. */
const FAR_ATTR = 'data-twk-far'

/** Draws what the page shows from a copy of it, where nobody else can take a picture. */
export async function captureWebScreenshot(): Promise<Screenshot> {
  const far = markFar(document.body)
  try {
    const canvas = await html2canvas(document.documentElement, {
      x: scrollX,
      y: scrollY,
      width: innerWidth,
      height: innerHeight,
      windowWidth: innerWidth,
      windowHeight: innerHeight,
      scale: Math.min(MAX_SCALE, Math.max(1, devicePixelRatio)),
      backgroundColor: getComputedStyle(document.body).backgroundColor,
      useCORS: true,
      logging: false,
      ignoreElements: element => isOwnUi(element) || element.parentElement?.hasAttribute(FAR_ATTR) === true,
      onclone: copy => void copy.querySelectorAll<HTMLElement>(`[${FAR_ATTR}]`).forEach(keepSize),
    })
    const image = await new Promise<Blob | null>(resolve =>
      canvas.toBlob(resolve, 'image/jpeg', CAPTURE_QUALITY),
    )
    return await screenshotOf(image!)
  } finally {
    for (const element of far) element.removeAttribute(FAR_ATTR)
  }
}

/** Long chats are mostly out of sight. What is needn't be copied, but must take its room. */
function markFar(element: Element, marked: Element[] = []): Element[] {
  for (const child of element.children) {
    const { top, bottom, left, right, width, height } = child.getBoundingClientRect()
    const isFar = bottom < 0 || top > innerHeight || right < 0 || left > innerWidth
    if (!isFar || child.childElementCount === 0) markFar(child, marked)
    else if (getComputedStyle(child).display !== 'inline') {
      child.setAttribute(FAR_ATTR, `${width} ${height}`)
      marked.push(child)
    }
  }
  return marked
}

function keepSize(element: HTMLElement): void {
  const [width, height] = element.getAttribute(FAR_ATTR)!.split(' ')
  Object.assign(element.style, {
    boxSizing: 'border-box',
    width: `${width}px`,
    height: `${height}px`,
    flex: 'none',
    overflow: 'hidden',
  })
}

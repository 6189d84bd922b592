/*
 * Paints the posters of videos that have no frame yet onto a canvas that already holds the drawn
 * page. A video must be in sight and on top before its poster is loaded, clipped to its rounded
 * box and fitted into it. Rectangles come in CSS pixels of the window, and `scale` turns them into
 * canvas pixels. A poster that can't be loaded is skipped.
 */
import { isOwnUi } from '../picking/describe-element'

/** A video that has no frame yet shows its poster, which the drawing of a page leaves out. */
export async function paintPosters(context: CanvasRenderingContext2D, scale: number): Promise<void> {
  for (const video of document.querySelectorAll('video[poster]') as NodeListOf<HTMLVideoElement>) {
    if (video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA || !isInSight(video)) continue
    const poster = await loadImage(video.poster)
    if (poster) paintInto(context, scale, video, poster)
  }
}

/** Nothing of the page lies over its middle. */
function isInSight(element: Element): boolean {
  const { left, right, top, bottom, width, height } = element.getBoundingClientRect()
  if (width < 1 || height < 1 || right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) {
    return false
  }
  // A point outside the window finds no elements, so the middle is moved inside: a box from -300
  // to 100 has its middle at -100 and is probed at 1.
  const x = Math.min(Math.max((left + right) / 2, 1), innerWidth - 1)
  const y = Math.min(Math.max((top + bottom) / 2, 1), innerHeight - 1)
  const above = document.elementsFromPoint(x, y).find(other => !isOwnUi(other))
  return above === element && getComputedStyle(element).opacity !== '0'
}

async function loadImage(address: string): Promise<HTMLImageElement | null> {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = address
  try {
    await image.decode()
    return image
  } catch {
    return null
  }
}

function paintInto(
  context: CanvasRenderingContext2D,
  scale: number,
  element: Element,
  image: HTMLImageElement,
): void {
  const { left, top, width, height } = element.getBoundingClientRect()
  const style = getComputedStyle(element)
  const radii = [
    style.borderTopLeftRadius,
    style.borderTopRightRadius,
    style.borderBottomRightRadius,
    style.borderBottomLeftRadius,
  ].map(radius => Number.parseFloat(radius) || 0)
  const fitted = fitRect({ width, height }, image.naturalWidth, image.naturalHeight, style.objectFit)
  context.save()
  // Puts the origin at the box's corner, so that what follows counts in CSS pixels: at scale 2, a
  // left of 30 begins at canvas pixel 60.
  context.setTransform(scale, 0, 0, scale, left * scale, top * scale)
  context.beginPath()
  context.roundRect(0, 0, width, height, radii)
  context.clip()
  context.drawImage(image, fitted.x, fitted.y, fitted.width, fitted.height)
  context.restore()
}

/** Where an image stands in a box, by the box's `object-fit`. */
export function fitRect(
  box: { width: number; height: number },
  naturalWidth: number,
  naturalHeight: number,
  fit: string,
) {
  if (fit === 'fill' || naturalWidth < 1 || naturalHeight < 1) return { x: 0, y: 0, ...box }
  // For a 200×100 box and a 400×400 image these are 0.5 and 0.25. `cover` takes 0.5, which gives
  // 200×200 at y -50; `contain` takes 0.25, which gives 100×100 at x 50.
  const ratios = [box.width / naturalWidth, box.height / naturalHeight]
  const ratio = fit === 'cover' ? Math.max(...ratios) : Math.min(...ratios)
  const [width, height] = [naturalWidth * ratio, naturalHeight * ratio]
  return { x: (box.width - width) / 2, y: (box.height - height) / 2, width, height }
}

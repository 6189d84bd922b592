/*
 * Lets a preview be resized from its edges and corners, and keeps the chosen size in storage. The
 * hook reads the saved size when it is first used and gives back a style for the box and the two
 * actions that the handles call. Each drag is worked out from the box and the pointer as they were
 * at the press, so nothing adds up from move to move. State follows the pointer; storage is
 * written only when a drag ends or the size is reset.
 */
import { type CSSProperties, type PointerEvent, type RefObject, useState } from 'react'
import { readStorage, writeStorage } from '../../ui/local-storage'
import styles from './resizing.module.css'

const FILE_PREVIEW_SIZE_KEY = 'file-preview-size'
const FILE_PREVIEW_MIN_WIDTH = 420
const FILE_PREVIEW_MIN_HEIGHT = 240
const WINDOW_MARGIN_PX = 64

/** In pixels. */
export interface PreviewSize {
  width: number
  height: number
}

/** Which way each handle moves. */
const RESIZE_HANDLES = {
  n: [0, -1],
  s: [0, 1],
  e: [1, 0],
  w: [-1, 0],
  ne: [1, -1],
  nw: [-1, -1],
  se: [1, 1],
  sw: [-1, 1],
} as const

function savedSize(): PreviewSize | null {
  try {
    // With nothing stored, 'null' is parsed and {} takes its place, so both fields are undefined
    // and fail the check below. Text that isn't JSON ends in the catch instead.
    const { width, height } = JSON.parse(readStorage(FILE_PREVIEW_SIZE_KEY) ?? 'null') ?? {}
    if (!Number.isFinite(width) || !Number.isFinite(height)) return null
    // Only the lower bounds are applied, as the window may have shrunk since; the style's maxWidth
    // and maxHeight see to the upper ones.
    return {
      width: Math.max(width, FILE_PREVIEW_MIN_WIDTH),
      height: Math.max(height, FILE_PREVIEW_MIN_HEIGHT),
    }
  } catch {
    return null
  }
}

const saveSize = (size: PreviewSize | null) =>
  writeStorage(FILE_PREVIEW_SIZE_KEY, size && JSON.stringify(size))

/** The window stays in the middle, so its size changes at both sides of what is dragged. */
export function draggedSize(
  start: PreviewSize,
  [x, y]: readonly [x: number, y: number],
  travel: { x: number; y: number },
  viewport: PreviewSize,
): PreviewSize {
  // The least size wins over the room: a window 400 wide leaves 336, yet the width comes out as
  // 420.
  const within = (size: number, least: number, room: number) =>
    Math.round(Math.max(least, Math.min(size, room - WINDOW_MARGIN_PX)))
  return {
    width: within(start.width + 2 * x * travel.x, FILE_PREVIEW_MIN_WIDTH, viewport.width),
    height: within(start.height + 2 * y * travel.y, FILE_PREVIEW_MIN_HEIGHT, viewport.height),
  }
}

/** The size that the person gave the previews; without one, each has what its file needs. */
export function useResizablePreview(box: RefObject<HTMLElement | null>) {
  const [size, setSize] = useState(savedSize)
  const resize = (event: PointerEvent<HTMLElement>, direction: readonly [number, number]) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    const handle = event.currentTarget
    handle.setPointerCapture(event.pointerId)
    // Measured on the page, because without a chosen size the state is null and only the box knows
    // how large it is.
    const { offsetWidth: width, offsetHeight: height } = box.current!
    const sizeAt = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
      draggedSize(
        { width, height },
        direction,
        { x: clientX - event.clientX, y: clientY - event.clientY },
        { width: innerWidth, height: innerHeight },
      )
    // Without any move, this is the size that gets stored on release.
    let last = sizeAt(event)
    handle.onpointermove = moved => {
      last = sizeAt(moved)
      setSize(last)
    }
    // Capture is lost on release as well as when the system cancels the pointer, so either way the
    // drag ends here and the handlers are taken off.
    handle.onlostpointercapture = () => {
      handle.onpointermove = null
      handle.onlostpointercapture = null
      setSize(last)
      saveSize(last)
    }
  }
  const reset = () => {
    setSize(null)
    saveSize(null)
  }
  const style: CSSProperties | undefined = size
    ? {
        width: size.width,
        height: size.height,
        maxWidth: `calc(100vw - ${WINDOW_MARGIN_PX}px)`,
        maxHeight: `calc(100vh - ${WINDOW_MARGIN_PX}px)`,
      }
    : undefined
  return { style, resize, reset }
}

export const PreviewResizeHandles = ({
  resize,
  reset,
}: Omit<ReturnType<typeof useResizablePreview>, 'style'>) =>
  Object.entries(RESIZE_HANDLES).map(([edge, direction]) => (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      key={edge}
      role="separator"
      aria-label="Resize preview"
      title="Drag to resize · double-click to reset"
      className={styles.handle}
      data-edge={edge}
      onPointerDown={event => resize(event, direction)}
      onDoubleClick={reset}
    />
  ))

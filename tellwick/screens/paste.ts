import { type ClipboardEvent, type DragEvent, useEffect, useEffectEvent } from 'react'
import { bringsFiles, firstImageOf, readImageFile } from '../picture/image-files'
import type { Capture } from '../picture/within-limit'

/** Takes an image out of what is pasted or dropped. Texts go where they always go. */
function takeImage(
  event: Pick<Event, 'preventDefault'>,
  transfer: DataTransfer | null,
  attach: Attach,
): void {
  const image = firstImageOf(transfer)
  if (!image) return
  event.preventDefault()
  attach(() => readImageFile(image))
}

type Attach = (read: Capture) => void

/** For a form that takes images. */
export const takesDrops = (isLocked: boolean, attach: Attach) => ({
  onDragOver: (event: DragEvent) => {
    if (!isLocked && bringsFiles(event.dataTransfer)) event.preventDefault()
  },
  onDrop: (event: DragEvent) => {
    if (!isLocked) takeImage(event, event.dataTransfer, attach)
  },
})

export const takesPastes = (isLocked: boolean, attach: Attach) => ({
  onPaste: (event: ClipboardEvent) => {
    if (!isLocked) takeImage(event, event.clipboardData, attach)
  },
})

/** While a form covers the page, an image is meant for it, whoever has the keyboard. */
export function usePastedImages(isLocked: boolean, attach: Attach): void {
  const take = useEffectEvent((event: globalThis.ClipboardEvent) => {
    if (!isLocked) takeImage(event, event.clipboardData, attach)
  })
  useEffect(() => {
    const listen = (event: globalThis.ClipboardEvent) => take(event)
    document.addEventListener('paste', listen)
    return () => document.removeEventListener('paste', listen)
  }, [])
}

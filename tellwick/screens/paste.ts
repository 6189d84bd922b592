import type { ClipboardEvent, DragEvent } from 'react'
import { bringsFiles, firstImageOf, readImageFile } from '../picture/image-files'
import type { Draft } from '../report/draft'

/** Takes images that are pasted or dropped on an element into the draft. Texts go where they always go. */
export function takesImages(draft: Draft, isLocked: boolean) {
  const take = (event: ClipboardEvent | DragEvent, transfer: DataTransfer) => {
    const image = firstImageOf(transfer)
    if (!image || isLocked) return
    event.preventDefault()
    void draft.attach(() => readImageFile(image))
  }
  return {
    onPaste: (event: ClipboardEvent) => take(event, event.clipboardData),
    onDragOver: (event: DragEvent) => {
      if (!isLocked && bringsFiles(event.dataTransfer)) event.preventDefault()
    },
    onDrop: (event: DragEvent) => take(event, event.dataTransfer),
  }
}

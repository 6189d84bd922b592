import type { DragEvent } from 'react'
import { isMac } from './mac'

export const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

interface DropTarget {
  /** Whether it takes what is dragged; anything else passes over it. */
  accepts(event: DragEvent): boolean
  /** Said again at each step of the drag. */
  onOver?(event: DragEvent): void
  /** It has gone elsewhere, or was dropped here. */
  onLeave?(): void
  onDrop(event: DragEvent): void
  effect?: 'move' | 'copy'
}

/** What an element needs to take what is dropped on it, however quickly. */
export function dropTarget({ accepts, onOver, onLeave, onDrop, effect = 'move' }: DropTarget) {
  const accept = (event: DragEvent) => {
    if (!accepts(event)) return
    event.preventDefault()
    event.stopPropagation()
    event.dataTransfer.dropEffect = effect
    onOver?.(event)
  }
  return {
    // A quick drag may end before the browser asks a second time.
    onDragEnter: accept,
    onDragOver: accept,
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      // Between the element's own children it stays over it.
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) onLeave?.()
    },
    onDrop: (event: DragEvent) => {
      if (!accepts(event)) return
      event.preventDefault()
      event.stopPropagation()
      onLeave?.()
      onDrop(event)
    },
  }
}

/**
 * Takes what is dragged within the window wherever it is let go; beside its targets, nothing comes of it. On Linux, the
 * browser hears a moment late that the pointer has come to a target, and goes by what lay before it until then.
 */
export function takeDragsAnywhere(): void {
  if (isMac) return
  for (const type of ['dragenter', 'dragover'] as const) {
    window.addEventListener(type, event => {
      const { dataTransfer } = event
      if (!dataTransfer?.types.some(type => type.startsWith('application/x-'))) return
      event.preventDefault()
      dataTransfer.dropEffect = 'move'
    })
  }
}

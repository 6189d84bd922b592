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

/** What the window's own rows and tabs bring, as opposed to files, links and texts. */
const isOurs = ({ types }: DataTransfer) => types.some(type => type.startsWith('application/x-'))

/**
 * Takes what is dragged within the window wherever it is let go; beside its targets, nothing comes of it. On Linux, the
 * browser hears a moment late that the pointer has come to a target, and goes by what lay before it until then.
 */
export function takeDragsAnywhere(): void {
  if (isMac) return
  for (const type of ['dragenter', 'dragover'] as const) {
    window.addEventListener(type, event => {
      const { dataTransfer } = event
      if (!dataTransfer || !isOurs(dataTransfer)) return
      event.preventDefault()
      dataTransfer.dropEffect = 'move'
    })
  }
}

/** Nobody has thought better of a drag and pressed Escape so soon. */
const THROWN_WITHIN_MS = 500

/**
 * What is thrown rather than dragged is let go before the browser has learnt that something below takes it, and is then
 * dropped on nothing. The end of the drag tells where that was.
 */
export function dropWhatIsThrown(): void {
  let dragged: { began: number; brings: DataTransfer } | null = null
  window.addEventListener('dragstart', ({ dataTransfer, defaultPrevented }) => {
    const isThrowable = dataTransfer && !defaultPrevented && isOurs(dataTransfer)
    dragged = isThrowable ? { began: performance.now(), brings: copyOf(dataTransfer) } : null
  })
  const isDropped = () => {
    dragged = null
  }
  window.addEventListener('drop', isDropped, true)
  // Before the drag's end reaches the row or tab that it began with.
  window.addEventListener(
    'dragend',
    ({ clientX, clientY }) => {
      if (!dragged || performance.now() - dragged.began > THROWN_WITHIN_MS) return
      const options = { clientX, clientY, dataTransfer: dragged.brings, bubbles: true, cancelable: true }
      document.elementFromPoint(clientX, clientY)?.dispatchEvent(new DragEvent('drop', options))
    },
    true,
  )
}

/** What a drag brings can be read only while it begins. */
function copyOf(dataTransfer: DataTransfer): DataTransfer {
  const copy = new DataTransfer()
  for (const type of dataTransfer.types) copy.setData(type, dataTransfer.getData(type))
  return copy
}

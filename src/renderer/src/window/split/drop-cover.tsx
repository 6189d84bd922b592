import { type DragEvent, useEffect, useState } from 'react'
import { MAX_LINKED_SESSIONS } from '../../../../shared/organisation/session-links'
import { readModel, useWindow } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { focusSessionInput } from '../../model/session-view/input-focus'
import { addToSplit } from '../../model/split/split'
import { SESSION_DRAG_TYPE } from '../../sidebar/session-row/session-drop'
import { dropTarget } from '../../ui/drop-target'
import styles from './drop-cover.module.css'

/** A drag that gives no sign of life for so long has ended, whether somebody said so or not. */
const DRAG_SILENCE_MS = 3000

const isSessionDrag = ({ dataTransfer }: Pick<globalThis.DragEvent, 'dataTransfer'>) =>
  dataTransfer?.types.includes(SESSION_DRAG_TYPE) ?? false

/** Lies over the sessions while one is dragged, and puts it beside them when it is dropped. */
export function DropCover() {
  const isDragging = useSessionDrag()
  return isDragging && <Cover />
}

function Cover() {
  const [isOver, setIsOver] = useState(false)
  const count = useWindow(model => model.splitLayout?.sessionIds.length)
  const drop = ({ dataTransfer }: DragEvent) => {
    addToSplit(dataTransfer.getData(SESSION_DRAG_TYPE))
    const viewed = viewedSessionId(readModel())
    if (viewed) focusSessionInput(viewed)
  }
  return (
    <div
      className={styles.cover}
      data-over={isOver}
      {...dropTarget({
        accepts: isSessionDrag,
        onOver: () => setIsOver(true),
        onLeave: () => setIsOver(false),
        onDrop: drop,
      })}
    >
      {isOver && (count ? `Add to split view (${count}/${MAX_LINKED_SESSIONS})` : 'Create split view')}
    </div>
  )
}

/** Whether a session is being dragged, from wherever in the window. */
function useSessionDrag(): boolean {
  const [isDragging, setIsDragging] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const end = () => {
      clearTimeout(timer)
      setIsDragging(false)
    }
    const goOn = (event: globalThis.DragEvent) => {
      if (!isSessionDrag(event)) return
      clearTimeout(timer)
      timer = setTimeout(end, DRAG_SILENCE_MS)
      setIsDragging(true)
    }
    // From the beginning, so that the cover lies there before a quick drag is over it. Only then is it known what is dragged.
    window.addEventListener('dragstart', goOn)
    window.addEventListener('dragover', goOn, true)
    window.addEventListener('dragend', end, true)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('dragstart', goOn)
      window.removeEventListener('dragover', goOn, true)
      window.removeEventListener('dragend', end, true)
    }
  }, [])
  return isDragging
}

/*
 * A small dialog at a given point that renames a session. It places itself inside the window and
 * takes the keyboard when it opens, saves on Enter, and gives the keyboard back when it goes. A
 * failed save keeps it open with a message until the text changes.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { trimName } from '../../../../shared/text/clean-line'
import { FieldNote, TextField } from '../../ui/field'
import { useCloseOnOutside } from '../../ui/layers/close-on-outside'
import { returnKeyboard } from '../../ui/layers/keyboard'
import { lowerEdgeAt } from '../../ui/layers/lower-edge'
import type { MenuPoint } from '../../ui/layers/menu-point'
import styles from './page-session-menu.module.css'

const EDGE_MARGIN_PX = 8
const FAILED = 'Could not rename — the session may be gone'

interface RenameBoxProps {
  at: MenuPoint
  name: string
  /** Answers whether it has the new name. */
  onSave(name: string): Promise<boolean>
  onClose(): void
}

/** Renames something that has no row to write in. */
export function RenameBox({ at, name, onSave, onClose }: RenameBoxProps) {
  const box = useCloseOnOutside(onClose)
  const field = useRef<HTMLInputElement>(null)
  const [hasFailed, setHasFailed] = useState(false)
  // An agent may rename it meanwhile, which stays when nothing was typed here.
  const oldName = useRef(name).current
  // Runs before the browser paints, when the box can be measured, so it isn't seen jumping into
  // place.
  useLayoutEffect(() => {
    const { offsetWidth, offsetHeight, style } = box.current!
    // With a start of 1000, a width of 240 and a room of 1100, the box lands at 852. In a room too
    // small for it, the outer max wins and its start stays visible at 8.
    const within = (start: number, size: number, room: number) =>
      `${Math.max(EDGE_MARGIN_PX, Math.min(start, room - size - EDGE_MARGIN_PX))}px`
    style.left = within(at.x, offsetWidth, window.innerWidth)
    style.top = within(at.y, offsetHeight, lowerEdgeAt(at.x + offsetWidth))
  }, [at, box])
  useLayoutEffect(() => {
    // Has to be read before focus moves, or the field itself would be remembered as the holder.
    const holder = document.activeElement
    const own = field.current!
    own.focus()
    own.select()
    return () => returnKeyboard(holder, own)
  }, [])

  const save = async (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    // While an input method is composing, Enter accepts the suggested text and must not save.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    const next = trimName(event.currentTarget.value)
    // An empty or unchanged name counts as saved and closes the box without calling onSave. A
    // rejected save counts as a failure.
    const isSaved = !next || next === oldName || (await onSave(next).catch(() => false))
    if (isSaved) onClose()
    else setHasFailed(true)
  }
  return createPortal(
    <div ref={box} className={styles.rename} role="dialog" aria-label="Rename session">
      <TextField
        ref={field}
        size="small"
        aria-label="Session name"
        defaultValue={oldName}
        problem={hasFailed ? FAILED : null}
        onChange={() => setHasFailed(false)}
        onKeyDown={save}
      />
      {!hasFailed && <FieldNote>Enter to save · Esc to cancel</FieldNote>}
    </div>,
    document.body,
  )
}

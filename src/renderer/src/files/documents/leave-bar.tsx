/*
 * Draws the two bars that HtmlFrame shows with a document: one asks before typed comments are
 * lost, the other tells of a newer version. LeaveBar takes the keyboard when it appears and
 * settles nothing itself; its owner acts on onKeep and onLeave and removes it.
 */
import { TriangleAlert } from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { Button } from '../../ui/button'
import { returnKeyboardFrom } from '../../ui/layers/keyboard'
import styles from './leave-bar.module.css'

interface LeaveBarProps {
  verb: 'close' | 'switch'
  onKeep(): void
  onLeave(): void
}

/** Asks before a document goes with what the person typed into it. */
export function LeaveBar({ verb, onKeep, onLeave }: LeaveBarProps) {
  const bar = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const holder = document.activeElement
    // The first button is Keep open, so a quick Enter loses nothing.
    bar.current!.querySelector('button')!.focus()
    return () => returnKeyboardFrom(bar.current, holder)
  }, [])
  const takeKeys = (event: KeyboardEvent) => {
    if (!['Escape', 'Enter', ' '].includes(event.key)) return
    // Key handlers further out, such as FilePreview's, don't get these keys. Enter and Space keep
    // their own effect and press the focused button.
    event.stopPropagation()
    if (event.key === 'Escape') onKeep()
  }
  return (
    <div
      ref={bar}
      role="alertdialog"
      aria-label="Comments not copied"
      className={styles.bar}
      onKeyDown={takeKeys}
    >
      <TriangleAlert size={16} />
      <p>Comments you typed here weren't copied. They'll be lost when this closes.</p>
      <Button onClick={onKeep}>Keep open</Button>
      <Button onClick={onLeave}>{verb === 'close' ? 'Close anyway' : 'Switch anyway'}</Button>
    </div>
  )
}

/** Says that the document on the disk is another one than what the person types comments into. */
export const NewerBar = ({ onShow }: { onShow(): void }) => (
  <div role="status" className={styles.bar}>
    <p>There is a newer version of this document.</p>
    <Button onClick={onShow}>Show it</Button>
  </div>
)

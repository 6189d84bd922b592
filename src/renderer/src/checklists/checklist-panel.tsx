/*
 * Draws the checklist dialog in the body, under its chip, and ties its parts together. `current`
 * says which checklist is shown, pages between them and knows whether the shown one is gone. The
 * panel closes on Escape or a press outside, then hands the keyboard back to where it came from.
 * Text that could not be saved is gathered in `OneChecklist`, which shows it once the checklist is
 * gone.
 */
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Checklist } from '../../../shared/organisation/checklists'
import { draftAt } from '../ui/drafts'
import { useCloseOnPressOutside } from '../ui/layers/close-on-outside'
import { returnKeyboardFrom, useKeyLayer } from '../ui/layers/keyboard'
import { useOnePress } from '../ui/one-press'
import { inNextRow, useKeptKeyboard } from '../ui/rows/kept-keyboard'
import { AddItem, NEW_CHECKLIST, NewChecklist } from './adding'
import { ask } from './ask'
import { ChecklistActions } from './checklist-actions'
import { ChecklistFacts } from './checklist-facts'
import { ChecklistItemRow } from './checklist-item-row'
import { ChecklistTop } from './checklist-top'
import styles from './checklists.module.css'
import type { CurrentChecklist } from './current-checklist'

const PANEL_WIDTH = 320
const VIEWPORT_MARGIN = 8
const GAP_PX = 4
const LEAST_HEIGHT = 200
/** Without a chip in sight, the panel hangs from here. */
const HIDDEN_CHIP_BOTTOM = 48

interface ChecklistPanelProps {
  current: CurrentChecklist
  activeWorkspaceId: string | null
  /** As "2026-03-07". */
  todayKey: string
  /** The chip that it hangs from; empty while that is hidden. */
  anchor: RefObject<Element | null>
  onShowSession(sessionId: string): void
  onClose(): void
}

/** One checklist at a time, to page through, to work down and to hand to an agent. */
export function ChecklistPanel(props: ChecklistPanelProps) {
  const { current, activeWorkspaceId, todayKey, anchor, onShowSession, onClose } = props
  const { checklist } = current
  // An unfinished title brings its form back when the panel opens again.
  const [isCreating, setIsCreating] = useState(() => draftAt(NEW_CHECKLIST) !== null)
  const panel = useCloseOnPressOutside(() => {
    // While another layer covers the panel, such a press is not taken as meant for it. `isCovered`
    // is declared below, which works because this runs only after rendering.
    if (!isCovered()) onClose()
  })
  const isCovered = useKeyLayer(({ key, target }) => {
    // A field on the panel knows what it means there.
    if (key !== 'Escape' || isTextField(target)) return false
    onClose()
    return true
  })
  const holder = useRef<Element | null>(null)
  useLayoutEffect(() => {
    // The element is kept now because the ref may be empty by the time of the cleanup. `holder` is
    // read late on purpose: it is filled only once the keyboard enters.
    const box = panel.current!
    return () => returnKeyboardFrom(box, holder.current)
  }, [panel])

  const handleKey = (event: KeyboardEvent) => {
    // Events from a portal still bubble through the React components around it, so keys pressed
    // here would reach those around the chip.
    event.stopPropagation()
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key] as -1 | 1 | undefined
    // In a text field the arrows move the caret. A checkbox doesn't count as one, so paging works
    // from there.
    if (step && !isTextField(event.target)) current.page(step)
  }
  const create = async (title: string) => {
    const id = await ask(window.api.createChecklist(title, activeWorkspaceId ?? undefined))
    // False makes the form put the title back into its field.
    if (!id) return false
    current.select(id)
    setIsCreating(false)
    return true
  }
  return createPortal(
    <div
      ref={panel}
      className={styles.panel}
      style={placeUnder(anchor.current)}
      role="dialog"
      aria-label="Checklists"
      data-testid="checklist-panel"
      tabIndex={-1}
      onFocus={({ relatedTarget }) => {
        // Only the first known element is kept. Later moves within the panel must not replace it.
        holder.current ??= relatedTarget
      }}
      onKeyDown={handleKey}
      // The header around the chip would keep the keyboard from the fields.
      onMouseDown={event => event.stopPropagation()}
    >
      {checklist && (
        <OneChecklist
          key={checklist.id}
          checklist={checklist}
          current={current}
          todayKey={todayKey}
          onShowSession={id => {
            onClose()
            onShowSession(id)
          }}
          onClose={onClose}
        />
      )}
      {!checklist || isCreating ? (
        <NewChecklist onCreate={create} onCancel={checklist ? () => setIsCreating(false) : onClose} />
      ) : (
        <ChecklistActions
          key={`${checklist.id} actions`}
          checklist={checklist}
          isGone={current.isGone}
          onNew={() => setIsCreating(true)}
          onDelete={current.leave}
        />
      )}
    </div>,
    document.body,
  )
}

const isTextField = (target: EventTarget | null) =>
  target instanceof Element && target.matches('input:not([type="checkbox"]), textarea, select')

/**
 * The right edges of panel and chip line up unless that would leave the window. In one 1000 px
 * wide, a chip ending at 900 gives a left of 580; one ending at 200 would give -120 and gets 8;
 * one ending at 1000 would give 680 and gets 672.
 */
function placeUnder(chip: Element | null) {
  const { innerWidth, innerHeight } = window
  const { right, bottom } = chip?.getBoundingClientRect() ?? {
    right: innerWidth - VIEWPORT_MARGIN,
    bottom: HIDDEN_CHIP_BOTTOM,
  }
  // A narrow window shrinks the panel: 300 px leave 284, with the margin on both sides.
  const width = Math.min(PANEL_WIDTH, innerWidth - 2 * VIEWPORT_MARGIN)
  return {
    width,
    top: bottom + GAP_PX,
    left: Math.min(Math.max(right - width, VIEWPORT_MARGIN), innerWidth - width - VIEWPORT_MARGIN),
    maxHeight: Math.max(LEAST_HEIGHT, innerHeight - bottom - GAP_PX - VIEWPORT_MARGIN),
  }
}

interface OneChecklistProps {
  checklist: Checklist
  current: CurrentChecklist
  todayKey: string
  onShowSession(sessionId: string): void
  onClose(): void
}

/**
 * Keyed by checklist in the panel, so refused words don't show up under another one.
 */
function OneChecklist({ checklist, current, todayKey, onShowSession, onClose }: OneChecklistProps) {
  const { id, items } = checklist
  // Drives the progress bar: 3 of 4 give 75%. With no items, the length of 0 is used as it is,
  // which avoids dividing by zero.
  const done = items.filter(item => item.doneAt).length
  // Kept here and not in a row, because the rows vanish with the checklist while an answer may
  // still be on its way to them.
  const [refused, setRefused] = useState('')
  const keyboard = useKeptKeyboard(inNextRow('li', 'first'))
  // Once an item is deleted, the next one comes under the pointer.
  const onePress = useOnePress<HTMLUListElement>()
  return (
    <>
      <ChecklistTop checklist={checklist} current={current} onRefused={setRefused} onClose={onClose} />
      {current.isGone ? (
        <p className={styles.gone} role="status">
          This checklist was deleted.{refused && ` You were writing: ${refused}`}
        </p>
      ) : (
        <>
          <ChecklistFacts checklist={checklist} todayKey={todayKey} onShowSession={onShowSession} />
          <div className={styles.progress} title={`${done} of ${items.length} checked`}>
            <i style={{ width: `${(items.length && done / items.length) * 100}%` }} />
          </div>
          <ul className={styles.items} tabIndex={-1} {...keyboard} {...onePress}>
            {items.map(item => (
              <ChecklistItemRow key={item.id} checklistId={id} item={item} onRefused={setRefused} />
            ))}
            {items.length === 0 && <li className={styles.empty}>No items yet — add one below.</li>}
          </ul>
        </>
      )}
      <AddItem checklistId={id} onCancel={onClose} />
    </>
  )
}

/*
 * Puts a question with two buttons into a ModalBox and reports the answer through onConfirm or
 * onCancel. One switch, dismissible, governs three things together: Escape, a click on the
 * backdrop, and whether the cancel button gets the focus at the start.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import { useEscapeKey } from '../escape-key'
import { ModalBox } from './modal-box'
import styles from './modal-box.module.css'

export interface ConfirmationModalProps {
  title: string
  message: ReactNode
  onConfirm(): void
  onCancel(): void
  confirmText?: string
  cancelText?: string
  isDangerous?: boolean
  /** Escape and a click beside the box cancel too. */
  dismissible?: boolean
  /**
   * Marks the backdrop, and the buttons with a suffix: "quit" gives "quit-cancel" and
   * "quit-confirm".
   */
  testId?: string
}

/** Asks about one action. The host takes it away, whichever button was pressed. */
export function ConfirmationModal({
  title,
  message,
  onConfirm,
  onCancel,
  confirmText = 'Confirm',
  cancelText = 'Cancel',
  isDangerous = false,
  dismissible = false,
  testId,
}: ConfirmationModalProps) {
  const cancelButton = useRef<HTMLButtonElement>(null)
  // Given undefined, the hook lets Escape pass on to whatever else listens for it.
  useEscapeKey(dismissible ? onCancel : undefined)
  useEffect(() => {
    // A press of Enter right after the box appears then cancels instead of confirming. Otherwise
    // the focus stays where it was until Tab brings it into the box.
    if (dismissible) cancelButton.current?.focus()
  }, [dismissible])

  return (
    <ModalBox
      label={title}
      role="alertdialog"
      onBackdropClick={dismissible ? onCancel : undefined}
      testId={testId}
    >
      <h2 className={styles.title}>{title}</h2>
      <p className={styles.message}>{message}</p>
      <div className={styles.buttons}>
        <button
          ref={cancelButton}
          type="button"
          className="button"
          data-testid={testId && `${testId}-cancel`}
          onClick={onCancel}
        >
          {cancelText}
        </button>
        <button
          type="button"
          className={`button ${isDangerous ? 'danger' : 'primary'}`}
          data-testid={testId && `${testId}-confirm`}
          onClick={onConfirm}
        >
          {confirmText}
        </button>
      </div>
    </ModalBox>
  )
}

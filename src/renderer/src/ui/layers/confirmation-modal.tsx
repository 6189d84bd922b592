import type { ReactNode } from 'react'
import { Button } from '../button'
import { Dialog, DialogButtons, DialogText, DialogTitle } from './dialog'

interface ConfirmationModalProps {
  /** The question itself. */
  title: string
  message: ReactNode
  onConfirm(): void
  onCancel(): void
  confirmText?: string
  cancelText?: string
  /** Something is lost: the button is red, and the keyboard starts on the other one. */
  isDangerous?: boolean
  /** Escape and a click beside the box cancel too. */
  dismissible?: boolean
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
  return (
    <Dialog label={title} role="alertdialog" onDismiss={dismissible ? onCancel : undefined} testId={testId}>
      <DialogTitle>{title}</DialogTitle>
      <DialogText>{message}</DialogText>
      <DialogButtons question={title}>
        <Button
          data-autofocus={isDangerous || undefined}
          data-testid={testId && `${testId}-cancel`}
          onClick={onCancel}
        >
          {cancelText}
        </Button>
        <Button
          kind={isDangerous ? 'danger' : 'primary'}
          data-autofocus={!isDangerous || undefined}
          data-testid={testId && `${testId}-confirm`}
          onClick={onConfirm}
        >
          {confirmText}
        </Button>
      </DialogButtons>
    </Dialog>
  )
}

/*
 * Shows the question that the model holds in `confirmation`, and nothing while that is null. Both
 * answers set the field back to null, which is what takes the dialog away.
 */
import { changeModel, useWindow } from '../model/model'
import { ConfirmationModal } from '../ui/layers/confirmation-modal'

/** Asks before something that cannot be undone. */
export function ConfirmationDialog() {
  const confirmation = useWindow(model => model.confirmation)
  if (!confirmation) return null
  const close = () => changeModel({ confirmation: null })
  return (
    <ConfirmationModal
      title={confirmation.title}
      message={confirmation.message}
      confirmText={confirmation.confirmText}
      isDangerous={confirmation.isDangerous}
      onCancel={close}
      onConfirm={() => {
        // Not awaited: the dialog closes as soon as the callback returns, even if work that it
        // started goes on.
        confirmation.onConfirm()
        close()
      }}
    />
  )
}

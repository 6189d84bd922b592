/** Asks about what cannot be undone. */
export function ConfirmationDialog() {
  return null
}

/** What a copy would take. */
export function selectedText(): string {
  const field = document.activeElement
  const isText = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
  // Inputs without a text selection, such as checkboxes, give null here and fall through to the
  // document's selection.
  if (isText && field.selectionStart !== null) {
    return field.value.slice(field.selectionStart, field.selectionEnd ?? undefined)
  }
  return String(getSelection() ?? '')
}

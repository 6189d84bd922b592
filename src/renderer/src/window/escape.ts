/** Open layers that take Escape before the page behind them does. */
export const ESCAPE_LAYERS = [
  '[aria-modal="true"]',
  '[role="dialog"]',
  '[role="alertdialog"]',
  '[role="menu"]',
  '[data-sidebar-menu]',
  '[data-file-preview]',
  '[data-inbox-popover]',
  '[data-testid="checklist-panel"]',
  '[data-window-overlay]',
].join(', ')

/** Whether the element is a text field with something in it, which Escape may clear. */
export function holdsText(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return target.value !== ''
  return target instanceof HTMLElement && target.isContentEditable && target.textContent !== ''
}

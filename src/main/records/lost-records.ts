import type { MessageBoxOptions } from '../../platform/dialogs'

/** Tells where the earlier records and terminal histories are that this start could not use; null without any. */
export function lostRecordsNotice(
  document: string | null,
  histories: string | null,
): MessageBoxOptions | null {
  if (!document && !histories) return null
  const kept = [document, histories].filter(path => path !== null)
  return {
    type: 'warning',
    title: 'Records Set Aside',
    message: document
      ? 'The file with your workspaces and settings is damaged.'
      : 'The file with your workspaces and settings is gone.',
    detail: [
      'Orvane starts with a new one. What was left of earlier runs is kept:',
      '',
      ...kept.map(path => `• ${path}`),
    ].join('\n'),
    buttons: ['OK'],
  }
}

import type { MessageBoxOptions } from '../../platform/dialogs'
import type { RecordStore } from './store'

const WHAT_HAPPENED = {
  all: '',
  part: 'Some of your workspaces and settings could not be read.',
  damaged: 'The file with your workspaces and settings is damaged.',
  none: 'The file with your workspaces and settings is gone.',
}

/** Tells where this start put what it could not use of earlier runs; null when there was nothing of the kind. */
export function lostRecordsNotice(
  { found, setAsideAs }: Pick<RecordStore, 'found' | 'setAsideAs'>,
  histories: string | null,
): MessageBoxOptions | null {
  const kept = [setAsideAs, histories].filter(path => path !== null)
  if (kept.length === 0) return null
  const next = found === 'part' ? 'Orvane starts without them.' : 'Orvane starts with a new one.'
  return {
    type: 'warning',
    title: 'Records Set Aside',
    message: WHAT_HAPPENED[found],
    detail: [`${next} What was there is kept:`, '', ...kept.map(path => `• ${path}`)].join('\n'),
    buttons: ['OK'],
  }
}

import type { PluginRefusal } from '../../shared/plugins/plugins'
import { Refusal } from '../refusal'

/** Tells a window what went wrong, in a sentence for the person. */
export function refusalOf(error: unknown): PluginRefusal {
  if (!(error instanceof Refusal)) console.error('[plugins] Something that was asked for failed:', error)
  return { status: 'refused', message: (error as Error).message }
}

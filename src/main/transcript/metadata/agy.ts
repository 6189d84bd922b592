/*
 * Takes model and effort from planner responses; any other record, or an unusable model name,
 * gives back the metadata it was handed.
 */
import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import type { JsonRecord } from '../../disk/json-record'
import { EFFORTS, usableText } from './usable-text'

export function foldAgyMeta(before: TranscriptMeta | null, record: JsonRecord): TranscriptMeta | null {
  const model = record.type === 'PLANNER_RESPONSE' ? usableText(record.model) : null
  return model === null ? before : { ...before, ...agyModelOf(model) }
}

const EFFORT_SUFFIX = new RegExp(`^(.+)-(${EFFORTS.join('|')})$`, 's')

/** Antigravity writes the effort as the last word of the model's name. */
function agyModelOf(name: string): { model: string; effort: string | null } {
  // `gemini-3-pro-xhigh` gives `gemini-3-pro` and `xhigh`. Without a known suffix the defaults
  // keep the whole name and a null effort, which replaces an earlier one.
  const [, model = name, effort = null] = EFFORT_SUFFIX.exec(name) ?? []
  return { model, effort }
}

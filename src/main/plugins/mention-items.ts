/*
 * Makes at most eight one-line items from whatever a plugin's server answered, either a bare list
 * or a record with "items"; anything else gives an empty list.
 */
import type { PluginMention } from '../../shared/plugins/mentions'
import { isRecord } from '../disk/json-record'
import { lineOf } from './manifest'

const MAX_ITEMS = 8
const MAX_LABEL = 120
const MAX_TEXT = 300

/** What of a server's answer can be offered for a message. */
export function readMentionItems(answer: unknown): PluginMention[] {
  const rows = isRecord(answer) ? answer['items'] : answer
  const items: PluginMention[] = []
  for (const row of Array.isArray(rows) ? rows : []) {
    // Counts the items kept, so rows without a label don't use up the limit.
    if (items.length === MAX_ITEMS) break
    const label = isRecord(row) && lineOf(row['label'], MAX_LABEL)
    if (!label) continue
    const detail = lineOf(row['detail'], MAX_LABEL)
    items.push({
      id: lineOf(row['id'], MAX_LABEL) ?? String(items.length),
      label,
      ...(detail && { detail }),
      text: lineOf(row['text'], MAX_TEXT) ?? label,
    })
  }
  return items
}

import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import { asRecord } from '../../disk/json-record'
import type { ShownMessage } from './shown-message'

/** Model and use of the context as the latest of the first `end` messages tell them. */
export function opencodeMeta(
  messages: readonly ShownMessage[],
  end = messages.length,
): TranscriptMeta | null {
  const steps = messages.slice(0, end).filter(message => message.kind === 'step')
  const model = steps.findLast(step => step.model !== undefined)?.model
  const tokens = steps.findLast(step => step.tokens !== undefined)?.tokens
  if (model === undefined && tokens === undefined) return null

  const cache = asRecord(tokens?.cache)
  const used = [tokens?.input, tokens?.output, tokens?.reasoning, cache.read, cache.write]
    .map(tokenCount)
    .reduce((sum, count) => sum + count, 0)
  const meta: TranscriptMeta = { model: model ?? null, effort: null }
  if (used > 0) meta.context = { used, window: null }
  return meta
}

function tokenCount(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0
}

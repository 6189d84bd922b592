import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import { asRecord, isRecord, type JsonRecord } from '../json-record'
import { type OpencodeMessage, wordsIn } from './message'

/** Model and use of the context as the latest of the first `end` messages tell them. */
export function opencodeMeta(
  messages: readonly OpencodeMessage[],
  end = messages.length,
): TranscriptMeta | null {
  const steps = messages
    .slice(0, end)
    .map(message => message.data)
    .filter(data => data.role === 'assistant' && data.summary !== true)
  const model = steps.findLast(data => wordsIn(data.modelID))?.modelID as string | undefined
  const tokens = steps.findLast(data => isRecord(data.tokens))?.tokens as JsonRecord | undefined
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

import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import { tokenCount } from '../metadata/context-use'
import type { ShownMessage } from './shown-message'

/** Model and use of the context as the latest of the first `end` messages tell them. */
export function opencodeMeta(
  messages: readonly ShownMessage[],
  end = messages.length,
): TranscriptMeta | null {
  const steps = messages.slice(0, end).filter(message => message.kind === 'step')
  const model = steps.findLast(step => step.model !== undefined)?.model
  if (model === undefined && steps.every(({ tokens }) => tokens === undefined)) return null

  // An answer that is being written counts nothing yet.
  const used = steps.map(usedTokens).findLast(count => count > 0) ?? 0
  const meta: TranscriptMeta = { model: model ?? null, effort: null }
  if (used > 0) meta.context = { used, window: null }
  return meta
}

const usedTokens = ({ tokens }: ShownMessage): number =>
  tokenCount(tokens, 'input') +
  tokenCount(tokens, 'output') +
  tokenCount(tokens, 'reasoning') +
  tokenCount(tokens?.cache, 'read') +
  tokenCount(tokens?.cache, 'write')

import { splitWords } from '../../agents/process-inspection'
import { parseCodexResumePosition } from './arguments'
import { readCodexRolloutMeta } from './rollout-head'

/**
 * The conversation that a running Codex shows, from its arguments and the files that it has open. Null while it has
 * none, and when several are open.
 */
export async function openCodexConversation(argv: string, files: readonly string[]): Promise<string | null> {
  const rollouts = files.filter(file => file.endsWith('.jsonl'))
  const heads = await Promise.all(rollouts.map(readCodexRolloutMeta))
  const [id, ...others] = new Set(heads.flatMap(head => head?.id ?? []))
  if (id === undefined) return parseCodexResumePosition(splitWords(argv))?.id ?? null
  return others.length === 0 ? id : null
}

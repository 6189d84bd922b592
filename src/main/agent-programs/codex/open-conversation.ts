import { readOpenFiles } from '../processes/open-files'
import { readCodexRolloutMeta } from './rollout-head'

const isRollout = (file: string) => file.startsWith('/') && file.endsWith('.jsonl')

/** The rollout files that a process holds open, or null when they cannot be listed. */
export async function heldCodexRollouts(pid: number): Promise<string[] | null> {
  const { files } = await readOpenFiles(pid)
  // No program in a terminal is without open files.
  return files.length > 0 ? files.filter(isRollout) : null
}

/** The conversation in open files; with several open, nothing says which one is shown. */
export async function conversationIn(files: readonly string[]): Promise<string | null> {
  const ids = await conversationsIn(files)
  return ids.size === 1 ? [...ids][0]! : null
}

/** The conversations whose files are among these. */
export async function conversationsIn(files: readonly string[]): Promise<Set<string>> {
  const heads = await Promise.all(files.filter(isRollout).map(readCodexRolloutMeta))
  return new Set(heads.flatMap(head => head?.id ?? []))
}

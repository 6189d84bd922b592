import { statSync } from 'node:fs'
import type { OpenConversations } from '../agent-program'
import { readOpenFiles } from '../processes/open-files'
import { splitWords } from '../processes/process-table'
import { parseCodexResumePosition, resumableCodexCommand } from './arguments'
import { readCodexRolloutMeta } from './rollout-head'
import { dayFolders } from './rollouts'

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

/** The conversation that a running Codex shows, from its arguments until it has written to it. */
async function openCodexConversation(argv: string, files: readonly string[]): Promise<string | null> {
  const [id, ...others] = await conversationsIn(files)
  if (id === undefined) return parseCodexResumePosition(splitWords(argv))?.id ?? null
  return others.length === 0 ? id : null
}

/** Codex has the files of its conversation open once it has written to it. */
export const openCodexConversations: OpenConversations = {
  mark: (data, now) => dayFolders(data, now).map(writeTime).join(':'),
  of: openCodexConversation,
  startCommand: resumableCodexCommand,
}

function writeTime(folder: string): number {
  return statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0
}

async function conversationsIn(files: readonly string[]): Promise<Set<string>> {
  const heads = await Promise.all(files.filter(isRollout).map(readCodexRolloutMeta))
  return new Set(heads.flatMap(head => head?.id ?? []))
}

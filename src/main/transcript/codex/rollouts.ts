import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Steps } from '../../disk/steps'

/** Every rollout file that Codex keeps, from its folders of years, months and days. */
export function* allRollouts(codexHome: string): Steps<string[]> {
  const rollouts: string[] = []
  try {
    for (const month of foldersBelow(join(codexHome, 'sessions'), 2)) {
      for (const day of foldersBelow(month, 1)) {
        const names = readdirSync(day).filter(name => name.toLowerCase().endsWith('.jsonl'))
        for (const name of names) rollouts.push(join(day, name))
      }
      yield
    }
  } catch {
    // What was found before a folder that can't be listed still counts.
  }
  return rollouts
}

function* foldersBelow(folder: string, depth: number): Generator<string> {
  if (depth === 0) {
    yield folder
    return
  }
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) yield* foldersBelow(join(folder, entry.name), depth - 1)
  }
}

/** The files of one thread, oldest first: their names begin with the time. */
export function rolloutsOf(rollouts: readonly string[], id: string): string[] {
  return rollouts
    .filter(path => isRolloutOf(basename(path), id))
    .sort((one, other) => basename(one).localeCompare(basename(other)))
}

/** Whether a rollout file's name says that it belongs to a thread. Codex may put "_" and more behind the id. */
export function isRolloutOf(name: string, id: string): boolean {
  const file = name.toLowerCase()
  const thread = id.toLowerCase()
  return file.endsWith(`-${thread}.jsonl`) || file.includes(`-${thread}_`)
}

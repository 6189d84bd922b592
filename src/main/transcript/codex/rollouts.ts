import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'

/** Every rollout file that Codex keeps, from its folders of years, months and days. */
export function allRollouts(codexHome: string): string[] {
  const rollouts: string[] = []
  try {
    for (const day of foldersBelow(join(codexHome, 'sessions'), 3)) {
      for (const name of readdirSync(day)) {
        if (name.toLowerCase().endsWith('.jsonl')) rollouts.push(join(day, name))
      }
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
  const thread = id.toLowerCase()
  return rollouts
    .filter(path => {
      const name = basename(path).toLowerCase()
      return name.endsWith(`-${thread}.jsonl`) || name.includes(`-${thread}_`)
    })
    .sort((one, other) => basename(one).localeCompare(basename(other)))
}

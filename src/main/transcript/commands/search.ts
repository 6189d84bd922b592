import { lstat, readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { inTime } from '../../disk/in-time'
import { exists } from '../../disk/paths'
import { descriptionOf, type FrontMatter, frontmatter, isUserInvocable } from './front-matter'

/** How many more folders one listing may visit; all of its searches share it. */
export interface SearchBudget {
  folders: number
}

export interface FoundCommand {
  name: string
  description: string
}

const MAX_ANCESTORS = 20
const COMMAND_FOLDER_LEVELS = 3

/**
 * The skills below a folder: folders with a "SKILL.md", down to the given depth. Codex takes only a file of
 * its own, no link, and only the description that the skill states.
 */
export async function skillsIn(
  root: string,
  budget: SearchBudget,
  depth: number,
  codex: boolean,
): Promise<FoundCommand[]> {
  const found: FoundCommand[] = []
  const visit = async (folder: string, level: number) => {
    const entries = await enter(folder, budget)
    const file = join(folder, 'SKILL.md')
    if (level > 0 && entries.length > 0 && (await isSkillFile(file, codex))) {
      const fields = await frontmatter(file)
      if (fields && isUserInvocable(fields)) found.push(skillOf(folder, fields, codex))
      return
    }
    if (level >= depth) return
    for (const entry of entries) {
      if (entry.startsWith('.') || entry.toLowerCase() === 'synced') continue
      await visit(join(folder, entry), level + 1)
    }
  }
  await visit(root, 0)
  return found
}

const isSkillFile = (path: string, codex: boolean) =>
  lstat(path).then(
    status => status.isFile() || !codex,
    () => false,
  )

function skillOf(folder: string, fields: FrontMatter, codex: boolean): FoundCommand {
  return {
    name: fields.get('name') || basename(folder),
    description: codex ? (fields.get('description') ?? '') : descriptionOf(fields),
  }
}

/** The command files below a folder, each named by the folders it lies in and its own name. */
export async function commandsIn(root: string, budget: SearchBudget): Promise<FoundCommand[]> {
  const found: FoundCommand[] = []
  const visit = async (folder: string, prefix: readonly string[]) => {
    for (const entry of await enter(folder, budget)) {
      if (entry.startsWith('.')) continue
      const path = join(folder, entry)
      const fields = entry.endsWith('.md') ? await frontmatter(path) : null
      if (fields) {
        if (!isUserInvocable(fields)) continue
        found.push({ name: [...prefix, entry.slice(0, -3)].join(':'), description: descriptionOf(fields) })
      } else if (prefix.length < COMMAND_FOLDER_LEVELS) {
        await visit(path, [...prefix, entry])
      }
    }
  }
  await visit(root, [])
  return found
}

/** The working folder and its parents up to the root of its repository; without one, the folder alone. */
export async function ancestorsToRepoRoot(cwd: string, home: string): Promise<string[]> {
  const folders: string[] = []
  let folder = resolve(cwd)
  while (folders.length < MAX_ANCESTORS) {
    folders.push(folder)
    if (await exists(join(folder, '.git')).catch(() => false)) return folders
    const parent = dirname(folder)
    if (parent === folder || folder === resolve(home)) break
    folder = parent
  }
  return folders.slice(0, 1)
}

/**
 * What is in a folder; nothing for what is none, or doesn't answer: a link may lead to a network disk that is gone. Costs one of
 * the folders that may be visited.
 */
async function enter(folder: string, budget: SearchBudget): Promise<string[]> {
  if (budget.folders <= 0) return []
  const entries = await inTime(folder, () => readdir(folder).catch(() => null))
  if (!entries) return []
  budget.folders--
  return entries
}

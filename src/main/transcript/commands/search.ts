import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isFolder } from '../../disk/paths'
import { descriptionOf, type FrontMatter, frontmatter, isUserInvocable } from './front-matter'

/** How many more folders one listing may visit; all of its searches share it. */
export interface SearchBudget {
  folders: number
}

interface FoundCommand {
  name: string
  description: string
}

const MAX_ANCESTORS = 20
const COMMAND_FOLDER_LEVELS = 3

/**
 * The skills below a folder: folders with a "SKILL.md", down to the given depth. Codex takes only a file of
 * its own, no link, and only the description that the skill states.
 */
export function skillsIn(root: string, budget: SearchBudget, depth: number, codex: boolean): FoundCommand[] {
  const found: FoundCommand[] = []
  const visit = (folder: string, level: number) => {
    if (!spendOn(folder, budget)) return
    const file = join(folder, 'SKILL.md')
    if (level > 0 && isSkillFile(file, codex)) {
      const fields = frontmatter(file)
      if (fields && isUserInvocable(fields)) found.push(skillOf(folder, fields, codex))
      return
    }
    if (level >= depth) return
    for (const entry of entriesOf(folder)) {
      if (entry.startsWith('.') || entry.toLowerCase() === 'synced') continue
      visit(join(folder, entry), level + 1)
    }
  }
  visit(root, 0)
  return found
}

function isSkillFile(path: string, codex: boolean): boolean {
  try {
    return lstatSync(path).isFile() || !codex
  } catch {
    return false
  }
}

function skillOf(folder: string, fields: FrontMatter, codex: boolean): FoundCommand {
  return {
    name: fields.get('name') || basename(folder),
    description: codex ? (fields.get('description') ?? '') : descriptionOf(fields),
  }
}

/** The command files below a folder, each named by the folders it lies in and its own name. */
export function commandsIn(root: string, budget: SearchBudget): FoundCommand[] {
  const found: FoundCommand[] = []
  const visit = (folder: string, prefix: readonly string[]) => {
    if (!spendOn(folder, budget)) return
    for (const entry of entriesOf(folder)) {
      if (entry.startsWith('.')) continue
      const path = join(folder, entry)
      if (entry.endsWith('.md') && !isFolder(path)) {
        const fields = frontmatter(path)
        if (!fields || !isUserInvocable(fields)) continue
        found.push({ name: [...prefix, entry.slice(0, -3)].join(':'), description: descriptionOf(fields) })
      } else if (prefix.length < COMMAND_FOLDER_LEVELS) {
        visit(path, [...prefix, entry])
      }
    }
  }
  visit(root, [])
  return found
}

/** The working folder and its parents up to the root of its repository; without one, the folder alone. */
export function ancestorsToRepoRoot(cwd: string, home: string): string[] {
  const folders: string[] = []
  let folder = resolve(cwd)
  while (folders.length < MAX_ANCESTORS) {
    folders.push(folder)
    if (existsSync(join(folder, '.git'))) return folders
    const parent = dirname(folder)
    if (parent === folder || folder === resolve(home)) break
    folder = parent
  }
  return folders.slice(0, 1)
}

function spendOn(folder: string, budget: SearchBudget): boolean {
  if (budget.folders <= 0 || !isFolder(folder)) return false
  budget.folders--
  return true
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

import { join } from 'node:path'
import { existsSync, readdirSync } from '../../disk/answering'
import { foldersWithFiles } from '../../disk/walk'

/** Where Claude Code keeps its settings, conversations and the list of its running processes. */
export function claudeConfigDir(env: NodeJS.ProcessEnv, home: string): string {
  return env['CLAUDE_CONFIG_DIR'] || join(home, '.claude')
}

/** The name of Claude Code's folder for the conversations of a working folder. */
export function claudeProjectSlug(cwd: string): string {
  return cwd.replace(/[^A-Za-z0-9]/g, '-')
}

/** A conversation's file, if there is one. It is looked for in the folder of `cwd` first. */
export function locateClaude(configDir: string, id: string, cwd?: string): string[] {
  const projects = join(configDir, 'projects')
  const file = `${id}.jsonl`
  if (cwd) {
    const path = join(projects, claudeProjectSlug(cwd), file)
    if (existsSync(path)) return [path]
  }
  const path = namesIn(projects)
    .map(project => join(projects, project, file))
    .find(candidate => existsSync(candidate))
  return path === undefined ? [] : [path]
}

/** The ids of all conversations, in lower case; null where a folder could not be read. */
export function claudeConversations(configDir: string): ReadonlySet<string> | null {
  const folders = [...foldersWithFiles(join(configDir, 'projects'), 1)]
  if (!folders.every(({ complete }) => complete)) return null
  const transcripts = folders.flatMap(({ names }) => names).filter(name => name.endsWith('.jsonl'))
  return new Set(transcripts.map(name => name.slice(0, -'.jsonl'.length).toLowerCase()))
}

/** It has run, and nobody has ever said anything to it. */
export const hasNoClaudeConversations = (configDir: string): boolean =>
  existsSync(configDir) && !existsSync(join(configDir, 'projects'))

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

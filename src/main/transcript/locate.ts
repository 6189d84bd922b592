import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'

/** A conversation id that may become part of a file path. */
export const UUID_LIKE = /^[A-Za-z0-9-]{8,64}$/

/** The name of Claude Code's folder for the conversations of a working folder. */
export function claudeProjectSlug(cwd: string): string {
  return cwd.replace(/[^A-Za-z0-9]/g, '-')
}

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

/** The file in which Antigravity keeps a conversation. */
export function agyLedger(dataDir: string, id: string): string {
  return join(dataDir, 'brain', id, '.system_generated', 'logs', 'transcript_full.jsonl')
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/*
 * Turns plugin data into short texts, and gathers the GitHub repositories of installed plugins in
 * lower case, so a lookup must be lowered as well.
 */
import { GITHUB_WEB_HOST } from '../../../../shared/plugins/install'
import type { PluginOverviewRow, PluginSource } from '../../../../shared/plugins/plugins'

export const shortCommit = (commit: string) => commit.slice(0, 12)

/** Where a plugin comes from, in one line. */
export const sourceLine = (source: PluginSource) =>
  source.kind === 'folder' ? source.path : `${GITHUB_WEB_HOST}/${source.repo} @ ${shortCommit(source.commit)}`

const KB = 1024

/**
 * MB is the largest unit: 1536 bytes give 1.5 KB, while 1024 MB stay 1024.0 MB.
 */
export function sizeOf(bytes: number): string {
  if (bytes < KB) return `${bytes} B`
  return bytes < KB * KB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`
}

/** GitHub knows no capitals. */
export const installedGithubRepos = (plugins: readonly PluginOverviewRow[]): ReadonlySet<string> =>
  new Set(plugins.flatMap(({ source }) => (source.kind === 'github' ? [source.repo.toLowerCase()] : [])))

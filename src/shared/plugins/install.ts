import type { PluginManifest } from './manifest'
import type { PluginRefusal, PluginSource } from './plugins'

export const GITHUB_WEB_HOST = 'github.com'

export const PLUGIN_GITHUB_SPEC_HINT = `Paste a ${GITHUB_WEB_HOST} link, or write owner/repo or owner/repo@commit`

/** A repository that the person named. */
export interface GithubSpec {
  /** As owner/repo. */
  repo: string
  /** A branch, tag or commit; null for the default branch. */
  ref: string | null
}

/** What the person reads before a plugin is installed or updated. */
export interface PluginInstallPreview {
  kind: 'install' | 'update'
  manifest: PluginManifest
  source: PluginSource
  files: { path: string; size: number }[]
  totalBytes: number
  /** What is installed now, if this is an update. */
  previousCommit: string | null
  /** From there to the new commit; null when there is none to show. */
  diff: string | null
  diffTruncated: boolean
  /** Stands for this preview when the person agrees or cancels. */
  token: string
  warnings: string[]
}

export type PluginPreviewAnswer = { status: 'ok'; preview: PluginInstallPreview } | PluginRefusal

export type PluginUpdateAnswer = PluginPreviewAnswer | { status: 'up_to_date'; commit: string }

/*
 * Writes the sentences that a person reads before agreeing to a plugin. Each part gives a
 * sentence, or null or false where it doesn't apply, and the filter at the end keeps the sentences
 * in their order. The sentence about the source is there in every case.
 */
import { GITHUB_WEB_HOST } from '../../../shared/plugins/install'
import type { PluginManifest } from '../../../shared/plugins/manifest'
import type { PluginSource } from '../../../shared/plugins/plugins'

export const shortCommit = (commit: string) => commit.slice(0, 12)

/** What the person has to know before a plugin is installed or updated. */
export function installWarnings(
  { server, network }: PluginManifest,
  source: PluginSource,
  unlisted: readonly string[],
): string[] {
  return [
    server &&
      `Runs ${server} as a program with your account's rights — it can read your files, start programs and use the network.`,
    networkWarning(server, network),
    sourceWarning(source),
    unlisted.length > 0 && `Ships ${firstThree(unlisted)} — not listed below.`,
  ].filter(warning => typeof warning === 'string')
}

function networkWarning(server: string | null, network: readonly string[]): string | null {
  // Listed origins are shown even for a plugin without a server, since its panel may connect to
  // them. With neither a server nor origins there is nothing to tell.
  if (network.length > 0) return `Says its data goes to: ${network.join(', ')}. Its panel may connect there.`
  if (!server) return null
  return "Lists no network use. Its server is not limited by that list — only its author's word."
}

function sourceWarning(source: PluginSource): string {
  if (source.kind === 'folder')
    return `Used where it is (${source.path}). Changes to that folder take effect when the plugin restarts; removing the plugin keeps the folder.`
  const place = `${GITHUB_WEB_HOST}/${source.repo}`
  return `Pinned to commit ${shortCommit(source.commit)} of ${place}. It does not update by itself.`
}

function firstThree(names: readonly string[]): string {
  // Five names give the first three and " and 2 more"; three or fewer are all named.
  const more = names.length > 3 ? ` and ${names.length - 3} more` : ''
  return names.slice(0, 3).join(', ') + more
}

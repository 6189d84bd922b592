/*
 * Connects the requests a window can make about plugins to the code that carries them out. Nearly
 * all go straight to the plugin manager; choosing a folder, parsing a GitHub spec and searching go
 * elsewhere. Nothing is kept here between requests, and what a handler returns is the reply.
 */
import type { WindowRequests } from '../../bridge/types'
import type { Dialogs } from '../../platform/dialogs'
import { textOf } from '../disk/json-record'
import { parseGithubSpec } from './install/github-spec'
import type { MentionSession, PluginManager } from './plugin-manager'
import { searchPlugins } from './plugin-search'

interface PluginRequestDependencies {
  manager: PluginManager
  dialogs: Pick<Dialogs, 'pickFolder'>
  /** Where plugins are searched for; without it, they aren't. */
  searchBase: string | undefined
  /**
   * A null from here is passed on to the manager as it is.
   */
  findSession(id: string): MentionSession | null
}

export function registerPluginRequests({ handle }: WindowRequests, deps: PluginRequestDependencies): void {
  const { manager, dialogs, searchBase, findSession } = deps
  handle('pluginsOverview', () => manager.overview())
  // Only a real true switches on; a window that sends anything else, even "true" or 1, switches
  // off.
  handle('setPluginsEnabled', (_, enabled) => manager.setGlobal(enabled === true))
  handle('setPluginEnabled', (_, id, enabled) => manager.setEnabled(id, enabled === true))
  handle('restartPlugin', (_, id) => manager.restart(id))
  handle('removePlugin', (_, id) => manager.remove(id))
  handle('choosePluginFolder', () => dialogs.pickFolder({ title: 'Choose a plugin folder' }))
  handle('previewPluginFolder', (_, folder) => manager.previewFolder(folder))
  handle('parsePluginGithub', (_, spec) => parseGithubSpec(spec))
  handle('previewPluginGithub', (_, spec) => manager.previewGithub(spec))
  // The query may be of any type: searchPlugins treats what isn't a string as no words.
  handle('browsePlugins', (_, query, order) => searchPlugins(query, order, searchBase))
  handle('checkPluginUpdate', (_, id) => manager.checkUpdate(id))
  // Approving and cancelling name an install by its token alone, not by folder or spec.
  handle('approvePluginInstall', (_, token) => manager.approve(token))
  handle('cancelPluginInstall', (_, token) => manager.cancel(token))
  handle('pluginMentions', (_, query, sessionId) => manager.mentions(textOf(query), findSession(sessionId)))
  handle('openPluginPanel', (_, id) => manager.openPanel(id))
  handle('callPlugin', (_, id, method, params) => manager.call(id, method, params))
}

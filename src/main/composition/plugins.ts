/*
 * Builds the plugin manager and joins it to the windows and their requests. The panels come first,
 * because both the scheme that serves their pages and the manager use them. The manager then gets
 * an installer with its folders under the user's data, and the requests get the manager.
 * Environment variables can redirect cloning and search only while `app.isTest` holds.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { GITHUB_API_BASE } from '../../shared/plugins/search'
import { sessionFolder } from '../../shared/records/lists'
import { PluginInstaller } from '../plugins/install/plugin-installer'
import { PLUGIN_SCHEME, PluginPanels } from '../plugins/panels/plugin-panels'
import { PluginManager } from '../plugins/plugin-manager'
import { registerPluginRequests } from '../plugins/requests'
import { storedEntry } from '../records/store'
import type { Services } from './services'

export function composePlugins({
  app,
  desktop,
  store,
  messages,
}: Pick<Services, 'app' | 'desktop' | 'store' | 'messages'>): PluginManager {
  const { userData, resources } = app.paths
  const { ORVANE_TEST_PLUGIN_GIT_BASE: gitBase, ORVANE_TEST_PLUGIN_SEARCH_BASE: searchBase } = process.env
  // Read once, synchronously: if the script is missing, this throws and no manager is made.
  const panels = new PluginPanels(readFileSync(join(resources, 'platform', 'plugin-panel.js'), 'utf8'))
  desktop.windows.registerScheme(PLUGIN_SCHEME, panels.serve)
  const manager = new PluginManager({
    store,
    panels,
    installer: new PluginInstaller({
      pluginsRoot: join(userData, 'plugins'),
      stagingRoot: join(userData, 'plugin-staging'),
      ...(app.isTest && gitBase && { cloneAddress: (repo: string) => join(gitBase, repo) }),
    }),
    appVersion: app.identity.version,
    dataRoot: join(userData, 'plugin-data'),
    onChange: () => messages.broadcast('pluginsChanged'),
  })
  registerPluginRequests(messages, {
    manager,
    dialogs: desktop.dialogs,
    searchBase: app.isTest ? searchBase : GITHUB_API_BASE,
    // Null for an unknown id; otherwise the folder is worked out from the stored session at the
    // time of the call.
    findSession(id) {
      const found = storedEntry(store, id)
      return found ? { id, name: found.session.name, cwd: sessionFolder(found) } : null
    },
  })
  return manager
}

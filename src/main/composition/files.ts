/*
 * Gives the pages access to files, dialogs and outside programs, and serves document previews
 * under a scheme of their own. A preview is opened by a request, which answers with an address
 * that the page can then load through that scheme.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { toBrowserAddress } from '../../platform/addresses'
import { readOpenFiles } from '../agent-programs/processes/open-files'
import { readLogo } from '../application/logo'
import { DOC_PREVIEW_SCHEME, DocumentPreviews } from '../documents/document-previews'
import { registerFileRequests } from '../files/requests'
import { storedSettings } from '../records/store'
import type { Services } from './services'

/** Files and documents, and the system's own dialogs and programs. */
export function composeFiles({
  app,
  desktop,
  store,
  messages,
  terminals,
}: Pick<Services, 'app' | 'desktop' | 'store' | 'messages' | 'terminals'>): void {
  const { home, resources } = app.paths
  registerFileRequests(messages, {
    homeFolder: home,
    settings: () => storedSettings(store),
    dialogs: desktop.dialogs,
    openers: desktop.openers,
    logo: () => readLogo(resources),
    // The folder of the program in front, not of the session's shell. Without such a program, its
    // empty result is passed on.
    folderInFront: async id => {
      const program = await terminals.host.frontProgram(id)
      return program && (await readOpenFiles(program.pid)).cwd
    },
  })
  // Read synchronously while composing, so a missing file stops the start instead of a later
  // preview.
  const bridge = readFileSync(join(resources, 'platform', 'window-document.js'), 'utf8')
  const previews = new DocumentPreviews(home, bridge)
  desktop.windows.registerScheme(DOC_PREVIEW_SCHEME, previews.serve)
  messages.handle('openDocPreview', async (_, path) => {
    const opened = await previews.open(path)
    // Only a successful answer has an address to convert; refusals go to the page unchanged.
    return opened.status === 'ok' ? { ...opened, url: toBrowserAddress(opened.url) } : opened
  })
}

import { toBrowserAddress } from '../../../platform/addresses'
import { isOpenFile, SIDE_FILE_TYPES, sideFileHeaders } from '../../documents/document-files'
import { documentPolicy } from '../../documents/document-policy'
import { FrameFolders } from '../../documents/frame-folders'

export const PLUGIN_SCHEME = 'orvane-plugin'
const MAX_FILE_BYTES = 32 * 1024 * 1024

const FILE_TYPES: Readonly<Record<string, string>> = {
  ...SIDE_FILE_TYPES,
  json: 'application/json; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
}

export interface OpenPanel {
  pluginId: string
  /** The plugin's folder, without links. */
  root: string
  /** The panel's page below it. */
  entry: string
  /** The origins that it may connect to. */
  network: readonly string[]
}

/** The pages that plugins bring, drawn in the windows: with what their folders hold, and with the origins that they named. */
export class PluginPanels {
  private readonly folders: FrameFolders<OpenPanel>

  constructor(bridge: string) {
    this.folders = new FrameFolders({
      scheme: PLUGIN_SCHEME,
      bridge,
      isOpen: path => isOpenFile(path, FILE_TYPES),
      maxBytes: () => MAX_FILE_BYTES,
      charsetOf: () => 'utf-8',
      headersOf: path => sideFileHeaders(path, FILE_TYPES),
      policy: (base, { network }) =>
        documentPolicy(
          base,
          ["worker-src 'none'", "manifest-src 'none'"],
          network,
          "'unsafe-inline' 'wasm-unsafe-eval'",
        ),
    })
  }

  get serve() {
    return this.folders.serve
  }

  /** Answers the address for a frame of its own. */
  open(panel: OpenPanel): string {
    return toBrowserAddress(this.folders.open(panel, panel.entry))
  }

  /** The plugin's open frames load nothing more. */
  forget(pluginId: string): void {
    this.folders.close(panel => panel.pluginId === pluginId)
  }
}

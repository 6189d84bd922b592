export const PLUGIN_CALL_MESSAGE = 'orva-plugin-call'
export const PLUGIN_RESULT_MESSAGE = 'orva-plugin-result'

/** What a panel asks of its plugin's server, through the page around it. Any script in it can say anything else. */
export interface PluginCallMessage {
  type: typeof PLUGIN_CALL_MESSAGE
  id: number
  /** Of the page that asks: the next one in the frame numbers its calls from 1, too. */
  mark: string
  method: string
  params: unknown
}

export type PluginResultMessage = Pick<PluginCallMessage, 'id' | 'mark'> & {
  type: typeof PLUGIN_RESULT_MESSAGE
} & ({ ok: true; result: unknown } | { ok: false; error: string })

/** Of one call, as JSON. */
export const MAX_CALL_CHARS = 1024 * 1024
export const CALL_TOO_LARGE = 'a call may hold 1 MB at most'

import { useEffect, useState } from 'react'
import { DOCUMENT_SANDBOX } from '../../../shared/documents'
import {
  CALL_TOO_LARGE,
  MAX_CALL_CHARS,
  PLUGIN_CALL_MESSAGE,
  PLUGIN_RESULT_MESSAGE,
  type PluginCallMessage,
} from '../../../shared/plugins/panel-messages'
import type { PluginCallResult, PluginPanelOpened } from '../../../shared/plugins/plugins'
import { FramedPage } from '../frames/framed-page'
import styles from './plugin-panel.module.css'

interface PluginPanelViewProps {
  pluginId: string
  /** The person has turned to it. */
  onFrameFocus?(): void
}

/** A plugin's page, with the way from it to the plugin's server. With another key it is opened anew. */
export function PluginPanelView({ pluginId, onFrameFocus }: PluginPanelViewProps) {
  const opened = useOpenPanel(pluginId)
  return (
    <div className={styles.panel}>
      {opened?.status === 'refused' && <p className={styles.refusal}>{opened.message}</p>}
      {opened?.status === 'ok' && (
        <FramedPage
          url={opened.url}
          title={`Plugin panel: ${pluginId}`}
          sandbox={DOCUMENT_SANDBOX}
          onTurnedTo={() => onFrameFocus?.()}
          onMessage={(message, answer) => relayCall(pluginId, message, answer)}
        />
      )}
    </div>
  )
}

/** Null until it is known. */
function useOpenPanel(pluginId: string): PluginPanelOpened | null {
  const [opened, setOpened] = useState<PluginPanelOpened | null>(null)
  useEffect(() => {
    let isWanted = true
    window.api
      .openPluginPanel(pluginId)
      .catch(({ message }: Error) => ({ status: 'refused', message }) as const)
      .then(result => isWanted && setOpened(result))
    return () => {
      isWanted = false
    }
  }, [pluginId])
  return opened
}

/** Hands a panel's call to its own plugin, whatever else it says, and the answer back. */
async function relayCall(
  pluginId: string,
  message: unknown,
  answer: (message: unknown) => void,
): Promise<void> {
  const { type, id, mark, method, params } = (message ?? {}) as Partial<PluginCallMessage>
  if (type !== PLUGIN_CALL_MESSAGE || typeof id !== 'number') return
  const result = await call(pluginId, typeof method === 'string' ? method : '', params ?? null)
  answer({ type: PLUGIN_RESULT_MESSAGE, id, mark, ...result })
}

async function call(pluginId: string, method: string, params: unknown): Promise<PluginCallResult> {
  try {
    // The way to the main process is that of the terminals' output, too.
    if (JSON.stringify(params).length > MAX_CALL_CHARS) return { ok: false, error: CALL_TOO_LARGE }
    return await window.api.callPlugin(pluginId, method, params)
  } catch (error) {
    return { ok: false, error: (error as Error).message || 'call failed' }
  }
}

import { useEffect, useState } from 'react'
import { DOCUMENT_SANDBOX } from '../../../shared/documents'
import {
  MAX_CALL_CHARS,
  MAX_WAITING_CALLS,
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
  const [calls] = useState(() => new PanelCalls(pluginId))
  return (
    <div className={styles.panel}>
      {opened?.status === 'refused' && <p className={styles.refusal}>{opened.message}</p>}
      {opened?.status === 'ok' && (
        <FramedPage
          url={opened.url}
          title={`Plugin panel: ${pluginId}`}
          sandbox={DOCUMENT_SANDBOX}
          onTurnedTo={() => onFrameFocus?.()}
          onMessage={calls.hear}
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

/** Hands a panel's calls to its own plugin, whatever they say, and never more than the way there can take. */
class PanelCalls {
  private waiting = 0

  constructor(private readonly pluginId: string) {}

  readonly hear = async (message: unknown, answer: (message: unknown) => void): Promise<void> => {
    const { type, id, mark, method, params } = (message ?? {}) as Partial<PluginCallMessage>
    if (type !== PLUGIN_CALL_MESSAGE || typeof id !== 'number') return
    const result = await this.call(typeof method === 'string' ? method : '', params ?? null)
    answer({ type: PLUGIN_RESULT_MESSAGE, id, mark, ...result })
  }

  private async call(method: string, params: unknown): Promise<PluginCallResult> {
    if (this.waiting >= MAX_WAITING_CALLS) return { ok: false, error: 'too many calls wait for an answer' }
    this.waiting++
    try {
      if (JSON.stringify(params).length > MAX_CALL_CHARS) return { ok: false, error: 'the call is too large' }
      return await window.api.callPlugin(this.pluginId, method, params)
    } catch (error) {
      return { ok: false, error: (error as Error).message || 'call failed' }
    } finally {
      this.waiting--
    }
  }
}

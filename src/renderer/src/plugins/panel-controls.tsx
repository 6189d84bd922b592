/*
 * Keeps the reload and restart state of one plugin panel and draws the two buttons that drive it.
 * The hook belongs in the component that also renders the panel, because its reloadKey has to be
 * passed there as the React key; the buttons get the same object as controls. A reload just raises
 * that key, while a restart goes through the main process first and raises it on success.
 */
import { Power, RotateCw } from 'lucide-react'
import { useState } from 'react'
import type { RestartPhase } from '../model/plugins/plugin-places'
import { IconButton } from '../ui/button'

/** Opens a panel anew: its key changes with each reload, and once its plugin was started again. */
export function usePanelControls(pluginId: string, onRestart?: (phase: RestartPhase) => void) {
  const [reloadKey, setReloadKey] = useState(0)
  const [isRestarting, setIsRestarting] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // Counts from the latest key, so two reloads in quick succession give two new keys, such as 0 to
  // 2.
  const reload = () => setReloadKey(key => key + 1)
  const restart = async () => {
    setIsRestarting(true)
    setProblem(null)
    onRestart?.('start')
    // A rejected call becomes a refused answer, so both kinds of failure take the same way below.
    // That way isRestarting is reset and onRestart hears an end for its start.
    const answer = await window.api
      .restartPlugin(pluginId)
      .catch(({ message }: Error) => ({ status: 'refused', message: message || 'Restart failed' }) as const)
    setIsRestarting(false)
    // After a failure the key stays, so the panel that is open isn't mounted again; the message
    // goes into the restart button's title.
    if (answer.status === 'ok') reload()
    else setProblem(answer.message)
    onRestart?.(answer.status === 'ok' ? 'ok' : 'failed')
  }
  return { reloadKey, isRestarting, problem, reload, restart }
}

interface PanelControlsProps {
  controls: ReturnType<typeof usePanelControls>
  size: 'small' | 'medium'
}

export function PanelControls({ controls, size }: PanelControlsProps) {
  const { isRestarting, problem, reload, restart } = controls
  const iconSize = size === 'small' ? 14 : 16
  return (
    <>
      <IconButton
        size={size}
        title="Reload panel (the page only — the plugin keeps running)"
        aria-label="Reload panel"
        onClick={reload}
      >
        <RotateCw size={iconSize} />
      </IconButton>
      <IconButton
        size={size}
        title={
          problem === null
            ? 'Restart plugin — stop its server, start it again (a folder plugin picks up its edits) and reload the panel'
            : `Restart failed: ${problem}`
        }
        aria-label="Restart plugin"
        style={problem === null ? undefined : { color: 'var(--danger)' }}
        disabled={isRestarting}
        onClick={restart}
      >
        <Power size={iconSize} className={isRestarting ? 'turning' : undefined} />
      </IconButton>
    </>
  )
}

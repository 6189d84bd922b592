import { useEffect, useEffectEvent, useRef } from 'react'
import { HiddenTerminalStatus } from './agents/hidden-status'
import type { SessionTerminal } from './session-terminal'
import type { TerminalViewProps } from './terminal-view'

/** Reports what Claude Code does in a terminal while nobody looks at it. */
export function useHiddenStatus(terminal: SessionTerminal | null, props: TerminalViewProps): void {
  const { id, visible, hooksSettings, onSessionStatusChange } = props
  const status = useRef<HiddenTerminalStatus>(null)
  status.current ??= new HiddenTerminalStatus()
  const isRead = hooksSettings?.enabled === true && hooksSettings.claudeCode?.enabled === true
  const isReported = onSessionStatusChange !== undefined

  const report = useEffectEvent(() => {
    const changed = status.current!.poll(hooksSettings)
    if (changed) onSessionStatusChange?.(id, changed, true)
  })

  useEffect(() => {
    if (!terminal || !isRead || !isReported) return
    terminal.onOutput = text => status.current!.hear(text)
    return () => {
      terminal.onOutput = null
    }
  }, [terminal, isRead, isReported])

  useEffect(() => {
    if (visible || !isRead || !isReported) return
    const timer = setInterval(() => report(), status.current!.pollInterval)
    return () => clearInterval(timer)
  }, [visible, isRead, isReported])

  const wasVisible = useRef(visible)
  useEffect(() => {
    if (wasVisible.current && !visible) status.current!.noteHidden()
    wasVisible.current = visible
  }, [visible])
}

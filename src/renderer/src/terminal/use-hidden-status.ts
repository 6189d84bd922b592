/*
 * Hands a terminal's output to one status object, which is polled on an interval while the view is
 * hidden, and passes each change it finds to the session callback. Output that comes while hidden
 * puts off the end of the polling, so a silent terminal soon has no timer.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { HiddenTerminalStatus } from './agents/hidden-status'
import type { SessionTerminal } from './session-terminal'
import type { TerminalViewProps } from './terminal-view'

/** So long after the last output, there is nothing left to find out. */
const POLLED_FOR_MS = 3000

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

  // biome-ignore lint/correctness/useExhaustiveDependencies: other settings may tell another status
  useEffect(() => {
    if (!terminal || !isRead || !isReported) return
    let timer: number | undefined
    let end = 0
    const poll = () => {
      report()
      // Checked after the report, so the last tick still polls. With output at 0 and 2000 ms,
      // `end` is 5000, and the first tick from then on stops the timer.
      if (Date.now() < end) return
      clearInterval(timer)
      timer = undefined
    }
    const pollForAWhile = () => {
      end = Date.now() + POLLED_FOR_MS
      // A running timer is kept, as restarting it with each output could put off the next poll for
      // ever.
      timer ??= window.setInterval(poll, status.current!.pollInterval)
    }
    terminal.onOutput = text => {
      status.current!.hear(text)
      if (!visible) pollForAWhile()
    }
    if (!visible) pollForAWhile()
    return () => {
      terminal.onOutput = null
      clearInterval(timer)
    }
  }, [terminal, visible, isRead, isReported, hooksSettings])

  const wasVisible = useRef(visible)
  useEffect(() => {
    // Hidden from the start doesn't count, only going from visible to hidden.
    if (wasVisible.current && !visible) status.current!.noteHidden()
    wasVisible.current = visible
  }, [visible])
}

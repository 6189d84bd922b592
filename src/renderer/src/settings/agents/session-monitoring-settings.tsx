/*
 * Edits which states are detected for Claude Code sessions, behind one main switch. Nothing is
 * sent from here: each press hands `change` a function that turns a copy of the settings into the
 * new one. The switches for the single states are drawn only while the main one is on, and their
 * values are kept when it is turned off.
 */
import { SquareTerminal } from 'lucide-react'
import { DEFAULT_SETTINGS, type ScreenHintSettings } from '../../../../shared/records/settings'
import { StatusDot } from '../../ui/marks/status-dot'
import { BlockTitle, Lead, SwitchSetting, Tip, Under } from '../rows'
import type { SectionProps } from '../section'
import styles from './agents-section.module.css'

/**
 * `key` names the stored switch, while `state` only picks the look of the dot beside it. "Running"
 * is the one that pulses; the other two get a ring.
 */
const KINDS = [
  { key: 'detectRunning', label: 'Running', state: 'working' },
  { key: 'detectReady', label: 'Ready (Waiting)', state: 'waiting' },
  { key: 'detectError', label: 'Error', state: 'error' },
] as const

/** What the window makes of a terminal's output by itself. */
export function SessionMonitoringSettings({ settings, change }: SectionProps) {
  // Either part may be missing. Monitoring then counts as off, but a single state counts as on, so
  // the first press on a state that was never stored writes `false`.
  const { enabled = false, claudeCode }: Partial<ScreenHintSettings> = settings.hooks ?? {}
  // Applies an edit to the copy that `change` passes in, not to the rendered `settings`, so a
  // toggle starts from the values held there.
  const changeHooks = (edit: (hooks: ScreenHintSettings) => ScreenHintSettings) =>
    change(copy => {
      // Fills the gaps before the edit, which can then rely on a whole record. With no `hooks`
      // stored, the first press on the main switch gives `enabled: true` and the default states.
      const { enabled = false, claudeCode = DEFAULT_SETTINGS.hooks.claudeCode } = copy.hooks ?? {}
      return { ...copy, hooks: edit({ enabled, claudeCode }) }
    })
  return (
    <>
      <BlockTitle>Session Monitoring</BlockTitle>
      <Lead>Show status indicator next to AI tool sessions in the sidebar</Lead>
      <SwitchSetting
        name="Enable Session Monitoring"
        note="Monitor AI tool session status"
        checked={enabled}
        onChange={() => changeHooks(hooks => ({ ...hooks, enabled: !hooks.enabled }))}
      />
      {enabled && (
        <>
          <Under isList>
            <p className={styles.agent}>
              <SquareTerminal size={14} />
              Claude Code
            </p>
            {KINDS.map(({ key, label, state }) => (
              <SwitchSetting
                key={key}
                name={
                  <>
                    <span className={styles.dot}>
                      <StatusDot
                        state={state}
                        title={label}
                        ring={state !== 'working'}
                        pulsing={state === 'working'}
                      />
                    </span>
                    {label}
                  </>
                }
                label={label}
                size="small"
                checked={claudeCode?.[key] ?? true}
                onChange={() =>
                  changeHooks(hooks => ({
                    ...hooks,
                    claudeCode: { ...hooks.claudeCode, [key]: !(hooks.claudeCode[key] ?? true) },
                  }))
                }
              />
            ))}
          </Under>
          <Tip>Currently only Claude Code is supported. More AI tools will be added in future updates.</Tip>
        </>
      )}
    </>
  )
}

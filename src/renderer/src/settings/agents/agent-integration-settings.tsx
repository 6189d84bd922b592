/*
 * Draws two blocks of settings that are sent to the main process as soon as they change: the
 * agents' hooks and the usage alerts. Both fill gaps in the stored settings with defaults, send
 * the whole record through `storeAtOnce`, and tell the page through `noteStored` what now holds.
 * They differ in timing: the hook switches are locked until the answer is in, while the alerts
 * show the new value first and go back if storing fails. The blocks share no state, but the alerts
 * read the hook settings to warn when Claude usage can't arrive.
 */
import { Bell } from 'lucide-react'
import { type CSSProperties, useEffect, useState } from 'react'
import type { HookInstallState, HookTargetState } from '../../../../shared/agent-hooks'
import {
  DEFAULT_HOOK_INTEGRATION,
  DEFAULT_USAGE_ALERTS,
  type HookIntegrationSettings,
  type UsageAlertSettings,
} from '../../../../shared/records/settings'
import { storeAtOnce } from '../../model/edits/settings'
import { Spinner } from '../../ui/measures'
import { BlockTitle, GroupName, Lead, Remark, Setting, StatusLine, SwitchSetting, Tip, Under } from '../rows'
import type { SectionProps } from '../section'
import styles from './agents-section.module.css'

/** The agents' own hooks, and alerts about their limits. What is changed here is in force at once. */
export const AgentIntegrationSettings = (props: SectionProps) => (
  <>
    <HookSettings {...props} />
    <UsageAlerts {...props} />
  </>
)

/**
 * Each `key` is used twice: as the switch in the hook settings and as the entry in the install
 * state. A new target therefore needs the same key in both records, which `as const` lets the
 * compiler check.
 */
const TARGETS = [
  {
    key: 'claudeHooks',
    name: 'Claude Code — session events',
    note: 'Exact running / finished / waiting-for-approval status, including for the tab you are viewing.',
  },
  {
    key: 'claudeStatusLine',
    name: 'Claude Code — usage',
    note: 'Official 5-hour and weekly limits. Claude Code exposes these only through the status line, so enabling this sets one — subscription plans only.',
  },
  {
    key: 'codexNotify',
    name: 'Codex — turn completion',
    note: 'Codex only reports when a turn finishes; the start of a turn is still detected from your typing. Codex usage is read from its session files and needs no hook.',
  },
] as const

function HookSettings({ settings, noteStored }: SectionProps) {
  // Stored values win over the defaults, so a record that lacks a newer key still gives every
  // switch a value.
  const hooks = { ...DEFAULT_HOOK_INTEGRATION, ...settings.agentHooks }
  // What is really installed, as opposed to what is switched on. Null until the first answer, and
  // no target status is drawn before that.
  const [installed, setInstalled] = useState<HookInstallState | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  // Handles its own failure by logging it, so it can be awaited in the catch branch below without
  // throwing again. The last known state then stays.
  const readState = () =>
    window.api.getHookState().then(setInstalled, error => console.error('Failed to read hook state:', error))
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => void readState(), [])

  // Sends the complete hook settings with one part replaced. Turning on `codexNotify`, for
  // example, sends `enabled` and the other two targets along with it as they are.
  const change = async (part: Partial<HookIntegrationSettings>) => {
    const agentHooks = { ...hooks, ...part }
    // Locks all the switches until the end of this function, so that a second change can't start
    // from `hooks` as they were before this one.
    setIsBusy(true)
    setProblem(null)
    try {
      const answer = await storeAtOnce({ agentHooks }, () => window.api.setHookIntegration(agentHooks))
      // A refusal comes back as an ordinary answer, not as a rejection. Throwing its error sends
      // both kinds of failure through the same catch.
      if (answer.success) setInstalled(answer.data)
      else throw new Error(answer.error)
    } catch (error) {
      console.error('[Settings] The hooks could not be changed:', error)
      setProblem((error as Error).message)
      // After a failure there is no fresh state in the answer, so it is asked for again. The
      // switches stay locked until that is back.
      await readState()
    }
    noteStored({ agentHooks })
    setIsBusy(false)
  }

  return (
    <>
      <BlockTitle>Official Agent Hooks</BlockTitle>
      <Lead>
        Read session status and usage straight from Claude Code and Codex instead of guessing from terminal
        output. Your existing hooks and status line keep running — Orvane chains to them.
      </Lead>
      <SwitchSetting
        name="Enable Official Integration"
        note="Edits ~/.claude/settings.json and ~/.codex/config.toml. Turning this off restores them."
        checked={hooks.enabled}
        disabled={isBusy}
        mark={isBusy && <Spinner label="Changing" />}
        onChange={enabled => change({ enabled })}
      >
        {problem && <StatusLine tone="wrong">{problem}</StatusLine>}
      </SwitchSetting>
      {hooks.enabled && (
        <>
          <GroupName>Connections</GroupName>
          {TARGETS.map(({ key, name, note }) => (
            <SwitchSetting
              key={key}
              name={name}
              note={note}
              checked={hooks[key]}
              disabled={isBusy}
              onChange={isOn => change({ [key]: isOn })}
            >
              {hooks[key] && installed && <TargetStatus target={installed[key]} />}
            </SwitchSetting>
          ))}
          <Remark>
            Sessions without hooks keep using the existing output-based detection, so nothing stops working if
            a connection fails.
          </Remark>
        </>
      )}
    </>
  )
}

/**
 * Longest piece of a wrapped command that is shown, in characters; a longer one is cut without an
 * ellipsis.
 */
const SHOWN_COMMAND_LENGTH = 60

/**
 * The order of the checks matters: a skipped target shows its reason even if it also has an error,
 * and an error hides "Connected" even if the hook is installed. A target that is neither skipped,
 * failed nor installed shows nothing.
 */
function TargetStatus({ target }: { target: HookTargetState }) {
  const { skipped, skipReason, error, installed, wrapped } = target
  if (skipped) return <StatusLine tone="none">{skipReason || 'Not applicable on this machine'}</StatusLine>
  if (error) return <StatusLine tone="wrong">{error}</StatusLine>
  if (!installed) return null
  return (
    <StatusLine tone="good">
      Connected
      {wrapped && ` · chaining to your existing command (${wrapped.slice(0, SHOWN_COMMAND_LENGTH)})`}
    </StatusLine>
  )
}

function UsageAlerts({ settings, noteStored }: SectionProps) {
  // Needed here only to tell whether Claude usage can be read at all.
  const hooks = { ...DEFAULT_HOOK_INTEGRATION, ...settings.agentHooks }
  const alerts = { ...DEFAULT_USAGE_ALERTS, ...settings.usageAlerts }
  const [problem, setProblem] = useState<string | null>(null)

  // Shows the new value before it is stored, and takes it back if storing fails. Moving a
  // threshold from 80 to 85 shows 85 at once; on an error the slider returns to 80 with the
  // problem under the main switch.
  const change = async (part: Partial<UsageAlertSettings>) => {
    const usageAlerts = { ...alerts, ...part }
    // A slider can't wait for an answer.
    noteStored({ usageAlerts })
    try {
      await storeAtOnce({ usageAlerts }, () => window.api.setUsageAlerts(usageAlerts))
      setProblem(null)
    } catch (error) {
      console.error('[Settings] The usage alerts could not be changed:', error)
      setProblem(`This could not be changed: ${(error as Error).message}`)
      // `alerts` is the record as it was rendered when this change began, without the new part.
      noteStored({ usageAlerts: alerts })
    }
  }
  // Both switches count: the status line setting can still be true while the whole integration is
  // off, and then no usage comes in.
  const canReadClaude = hooks.enabled && hooks.claudeStatusLine

  return (
    <>
      <BlockTitle icon={<Bell size={16} />}>Usage Alerts</BlockTitle>
      <Lead>
        Get a desktop notification before a limit cuts your agents off. Fires once per window and re-arms when
        the window resets. Set to 0 to disable a tool.
      </Lead>
      <SwitchSetting
        name="Enable usage alerts"
        checked={alerts.enabled}
        onChange={enabled => change({ enabled })}
      >
        {problem && <StatusLine tone="wrong">{problem}</StatusLine>}
      </SwitchSetting>
      {alerts.enabled && (
        <Under>
          <ThresholdSetting
            name="Claude Code"
            note="Alerts on whichever of the 5-hour or weekly windows crosses first"
            percent={alerts.claudeThresholdPercent}
            onChange={claudeThresholdPercent => change({ claudeThresholdPercent })}
          >
            {!canReadClaude && (
              <StatusLine tone="wrong">
                Never fires while "Claude Code — usage" is off under Official Agent Hooks above.
              </StatusLine>
            )}
          </ThresholdSetting>
          <ThresholdSetting
            name="Codex"
            note="Weekly window"
            percent={alerts.codexThresholdPercent}
            onChange={codexThresholdPercent => change({ codexThresholdPercent })}
          />
        </Under>
      )}
      <Tip>
        Claude Code reports usage only after a session's first response, and only on subscription plans. Codex
        usage appears as soon as a session file exists.
      </Tip>
    </>
  )
}

/**
 * `percent` runs from 0 to 100 in steps of 5, and 0 means that this tool has no alert. `children`
 * is drawn below the control, for a warning.
 */
interface ThresholdSettingProps {
  name: string
  note: string
  percent: number
  onChange(percent: number): void
  children?: React.ReactNode
}

/**
 * Keeps no value of its own: the slider shows `percent`, so it moves only when the caller passes
 * the new number back. `--at` hands the same value to the stylesheet, such as "85%".
 */
const ThresholdSetting = ({ name, note, percent, onChange, children }: ThresholdSettingProps) => (
  <Setting
    name={name}
    note={note}
    control={
      <>
        <input
          type="range"
          className={styles.slider}
          aria-label={`${name}: alert at`}
          min={0}
          max={100}
          step={5}
          value={percent}
          style={{ '--at': `${percent}%` } as CSSProperties}
          onChange={event => onChange(Number(event.target.value))}
        />
        <span className={styles.percent} data-off={percent === 0}>
          {percent === 0 ? 'off' : `${percent}%`}
        </span>
      </>
    }
  >
    {children}
  </Setting>
)

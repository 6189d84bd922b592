import type { ScreenHintSettings } from '../../../../shared/records/settings'
import { type PollReading, TerminalPatternMatcher } from './pattern-matcher'

/** After the terminal was hidden, what it still draws for the person who just left is no sign of work. */
const STATUS_COOLDOWN_MS = 1500
/** An agent that waits draws now and then; only so many polls in a row mean that it works again. */
const RUNNING_DEBOUNCE_COUNT = 4
/** What nobody sees comes twice a second: a poll without any output between two others is no sign of rest. */
const REST_MS = 1000

export type ObservedStatus = PollReading['status']

/** What Claude Code does in a terminal that nobody looks at, judged from its output. */
export class HiddenTerminalStatus {
  readonly pollInterval: number
  private readonly matcher = new TerminalPatternMatcher()
  private reported: ObservedStatus = 'idle'
  private hiddenAt = 0
  private heardAt = 0
  private needsSync = false
  private runningCount = 0

  constructor() {
    this.pollInterval = this.matcher.getPollInterval()
  }

  hear(output: string): void {
    this.heardAt = Date.now()
    this.matcher.processWithStatus(output)
  }

  noteHidden(): void {
    this.hiddenAt = Date.now()
    this.needsSync = true
  }

  /** Answers a status that is to be reported. Not for a terminal on the screen. */
  poll(settings: ScreenHintSettings | undefined): ObservedStatus | null {
    if (Date.now() - this.hiddenAt < STATUS_COOLDOWN_MS) return null
    if (this.needsSync) {
      this.needsSync = false
      this.matcher.syncHash()
      return null
    }
    if (!settings?.enabled || !settings.claudeCode?.enabled || !settings.claudeCode.showInSidebar) return null
    const reading = this.matcher.pollStatus()
    if (!reading.isClaudeCode) return null
    if (reading.status === 'ready' && Date.now() - this.heardAt < REST_MS) return null
    const status = withSwitches(reading.status, settings.claudeCode)

    if (this.reported === 'ready' && status === 'running') {
      this.runningCount++
      if (this.runningCount < RUNNING_DEBOUNCE_COUNT) return null
    } else this.runningCount = 0
    if (status === this.reported) return null
    this.reported = status
    return status
  }
}

/** A switch that an older settings file lacks is on. */
function withSwitches(
  status: ObservedStatus,
  { detectRunning, detectReady }: Partial<ScreenHintSettings['claudeCode']>,
): ObservedStatus {
  const isOff =
    (status === 'running' && detectRunning === false) || (status === 'ready' && detectReady === false)
  return isOff ? 'idle' : status
}

/*
 * Edits how loop iterations are counted: by which change of status, after what pause, or by a
 * pattern in the output. The stored part may be missing or incomplete, so it is filled up with the
 * defaults both when it is shown and when it is changed. Each field passes its one value to
 * `changeLoop`, which puts it over the rest. A pattern is stored even while it has a mistake, and
 * a note under the field says so.
 */
import { DEFAULT_LOOP_DETECTION, type LoopDetectionConfig } from '../../../shared/records/settings'
import { readLoopPattern } from '../../../shared/schedule/loop-pattern'
import { FieldNote, TextField } from '../ui/field'
import { Select } from '../ui/layers/select'
import { NumberField } from './number-field'
import { FieldLine, Lead, PageTitle, Setting, Tip } from './rows'
import type { SectionProps } from './section'

/**
 * `as const` keeps the values as the literals 'settle' and 'start'; without it their type would be
 * any string.
 */
const COUNT_MODES = [
  { value: 'settle', label: 'On completion (running → ready)' },
  { value: 'start', label: 'On start (ready → running)' },
] as const

/**
 * Both the lower bound and what an emptied field turns into. A typed 4 is raised to 10 and stored
 * as 10000 ms, while the field goes on showing the 4 until it is left.
 */
const FEWEST_IDLE_SECONDS = 10

/** By what the rounds of loops are counted. */
export function LoopSection({ settings, change }: SectionProps) {
  const { countMode, debounceMs, stoppedIdleMs, customPattern = '' } = withDefaults(settings.loopDetection)
  // Fills up the copy it is handed rather than the values of this render. A part that holds
  // undefined still counts, as a spread copies it: that is how an emptied pattern field removes
  // the stored pattern.
  const changeLoop = (part: Partial<LoopDetectionConfig>) =>
    change(copy => ({ ...copy, loopDetection: { ...withDefaults(copy.loopDetection), ...part } }))
  // The idle time is kept in milliseconds and shown in whole seconds: 12400 appears as 12. Showing
  // it stores nothing, so the 12400 stays until someone types in the field. A pattern of spaces
  // alone gets no note about a mistake.
  return (
    <>
      <PageTitle>Loop Detection</PageTitle>
      <Lead>Configure how the Loop Dashboard counts iterations for running sessions</Lead>
      <Setting
        name="Count Mode"
        note="Determines which state transition increments the iteration counter."
        control={
          <Select
            label="Count Mode"
            size="small"
            width={248}
            choices={COUNT_MODES}
            value={countMode}
            onChange={countMode => changeLoop({ countMode })}
          />
        }
      />
      <Setting
        name="Debounce (ms)"
        note="Window (in milliseconds) to absorb brief mid-iteration pauses such as context compaction or tool waits. Transitions that reverse within this window are not counted."
        control={
          <NumberField
            label="Debounce (ms)"
            width={88}
            value={debounceMs}
            min={0}
            step={250}
            fallback={0}
            onChange={debounceMs => changeLoop({ debounceMs })}
          />
        }
      />
      <Setting
        name="Mark as stopped after (seconds idle)"
        note={
          'Total silence before a loop is shown as “stopped”. Raise this if a slow or paused loop is wrongly marked stopped.'
        }
        control={
          <NumberField
            label="Mark as stopped after (seconds idle)"
            width={88}
            value={Math.round(stoppedIdleMs / 1000)}
            min={FEWEST_IDLE_SECONDS}
            step={10}
            fallback={FEWEST_IDLE_SECONDS}
            onChange={seconds => changeLoop({ stoppedIdleMs: seconds * 1000 })}
          />
        }
      />
      <Setting
        name="Custom Pattern (regex, optional)"
        note="If set, each terminal output line matching this regex increments the counter instead of tracking status transitions."
      >
        <FieldLine>
          <TextField
            size="small"
            aria-label="Custom Pattern (regex, optional)"
            placeholder="Leave empty to use status transitions"
            value={customPattern}
            onChange={({ target }) => changeLoop({ customPattern: target.value || undefined })}
          />
        </FieldLine>
        {customPattern.trim() && !readLoopPattern(customPattern) && (
          <FieldNote isProblem>
            This pattern has a mistake. Until it is mended, status transitions count.
          </FieldNote>
        )}
      </Setting>
      <Tip>
        These settings tune how loop iterations are counted in the Loop Dashboard. Increase the debounce value
        if brief pauses (e.g., tool calls, compaction) cause false iteration increments.
      </Tip>
    </>
  )
}

/**
 * No config at all spreads to nothing and leaves the defaults. A key that is there replaces its
 * default, even with undefined.
 */
const withDefaults = (config?: LoopDetectionConfig) => ({ ...DEFAULT_LOOP_DETECTION, ...config })

/*
 * Shows the shortcuts in groups and records new ones, one action at a time. A click on a row puts
 * its action into `recording`, which mounts the Recorder; that passes each key press to `hear`.
 * There the press becomes a chord, is checked against the table in force, and is either refused
 * with a reason or stored with the whole table. Escape, a second click on the row or a stored
 * chord ends the recording. The two scroll switches and the reset go through the same
 * `changeKeyboard`.
 */
import { RotateCcw } from 'lucide-react'
import { Fragment, useState } from 'react'
import type { KeyboardSettings, ShortcutBinding } from '../../../../shared/records/settings'
import {
  effectiveShortcuts,
  platformShortcuts,
  SHORTCUT_ACTIONS,
  SHORTCUT_GROUP_NAMES,
  SHORTCUT_LABELS,
  type ShortcutAction,
  type ShortcutGroup,
} from '../../shortcuts/bindings'
import { formatBinding } from '../../shortcuts/format'
import { useShortcutRecorder } from '../../shortcuts/recording'
import { Button } from '../../ui/button'
import { isMac } from '../../ui/mac'
import { BlockTitle, GroupName, Lead, PageTitle, Setting, SwitchSetting, Tip } from '../rows'
import type { SectionProps } from '../section'
import styles from './keyboard-section.module.css'
import { chordOf, whyTaken, withChord } from './record-chord'

/**
 * The order of the groups on the page. A group that isn't listed here isn't shown, and its actions
 * can't be re-assigned on this page.
 */
const GROUP_ORDER: readonly ShortcutGroup[] = [
  'navigation',
  'tabs',
  'views',
  'splitView',
  'search',
  'ui',
  'actions',
  'chat',
  'memo',
]

/**
 * Worked out once, when the module loads. Groups without actions are dropped, so no heading stands
 * alone.
 */
const GROUPS = GROUP_ORDER.map(group => ({
  group,
  actions: SHORTCUT_ACTIONS.filter(action => SHORTCUT_LABELS[action].group === group),
})).filter(({ actions }) => actions.length > 0)

/** Keys that nobody can change. */
const FIXED_KEYS = isMac
  ? { top: '⌘↑', bottom: '⌘↓', fontSize: '⌘+/-/0', scroll: '⌘↑/↓', modifiers: '⌘, ⇧, ⌥' }
  : {
      top: 'Ctrl+Shift+Home',
      bottom: 'Ctrl+Shift+End',
      fontSize: 'Ctrl +/-/0',
      scroll: 'Ctrl+Shift+Home/End',
      modifiers: 'Ctrl, Shift, Alt',
    }

const Cap = ({ children }: { children: string }) => <kbd className={styles.cap}>{children}</kbd>

export function KeyboardSection({ settings, change }: SectionProps) {
  // The defaults take the place of missing values only: a stored false stays false.
  const { scrollShortcuts = true, showScrollButtons = true, shortcuts } = settings.keyboard ?? {}
  const table = effectiveShortcuts(shortcuts)
  const [recording, setRecording] = useState<ShortcutAction | null>(null)
  const [taken, setTaken] = useState<string | null>(null)
  // Starts, moves or ends the recording. The refusal goes each time; otherwise the reason given
  // for one action would show up beside the next one.
  const record = (action: ShortcutAction | null) => {
    setRecording(action)
    setTaken(null)
  }
  // Later spreads win: the defaults, then what is stored, then the part that changes. With nothing
  // stored, turning off the scroll shortcuts gives `scrollShortcuts: false, showScrollButtons:
  // true`.
  const changeKeyboard = (part: KeyboardSettings) =>
    change(copy => ({
      ...copy,
      keyboard: { scrollShortcuts: true, showScrollButtons: true, ...copy.keyboard, ...part },
    }))

  const hear = (press: KeyboardEvent) => {
    // Comes before the chord is made, so Escape cancels with modifiers held, too, and can't be
    // recorded for an action.
    if (press.key === 'Escape') return record(null)
    const chord = chordOf(press)
    // A modifier pressed on the way to a chord gives null, and the recording goes on. Repeats of a
    // held key are passed over, so one long press is judged once.
    if (!chord || !recording || press.repeat) return
    const problem = whyTaken(recording, press, chord, table)
    setTaken(problem)
    // A refused chord leaves the recording on: the reason is shown, and the next press is another
    // try.
    if (problem !== null) return
    changeKeyboard({ shortcuts: withChord(recording, press, chord, table) })
    record(null)
  }

  return (
    <>
      <PageTitle>Keyboard Shortcuts</PageTitle>
      <Lead>Configure keyboard shortcuts for terminal control</Lead>
      <SwitchSetting
        name={
          <>
            <span>Scroll Shortcuts</span> <Cap>{FIXED_KEYS.top}</Cap> <Cap>{FIXED_KEYS.bottom}</Cap>
          </>
        }
        label="Scroll Shortcuts"
        note="Top or bottom of the terminal. In Chat they always go to the first or the latest message"
        checked={scrollShortcuts}
        onChange={isOn => changeKeyboard({ scrollShortcuts: isOn })}
      />
      <SwitchSetting
        name="Floating Scroll Buttons"
        checked={showScrollButtons}
        onChange={isOn => changeKeyboard({ showScrollButtons: isOn })}
      />
      <div className={styles.bindings}>
        <BlockTitle
          action={
            <Button
              kind="quiet"
              size="small"
              icon={<RotateCcw size={14} />}
              onClick={() => changeKeyboard({ shortcuts: platformShortcuts() })}
            >
              Reset all
            </Button>
          }
        >
          Shortcut Bindings
        </BlockTitle>
        <p className={styles.muted}>
          Click a shortcut to re-assign it. All shortcuts require at least one modifier key (
          {FIXED_KEYS.modifiers}).
        </p>
        {GROUPS.map(({ group, actions }) => (
          <Fragment key={group}>
            <GroupName>{SHORTCUT_GROUP_NAMES[group]}</GroupName>
            {actions.map(action => (
              <ShortcutRow
                key={action}
                action={action}
                binding={table[action]}
                isRecording={action === recording}
                taken={taken}
                onRecord={isOn => record(isOn ? action : null)}
              />
            ))}
          </Fragment>
        ))}
      </div>
      {recording && <Recorder onPress={hear} />}
      <p className={styles.fixed}>
        <Cap>{FIXED_KEYS.fontSize}</Cap> Font size · <Cap>{FIXED_KEYS.scroll}</Cap> Scroll
      </p>
      <Tip>Click any shortcut to re-assign it. Press Escape to cancel.</Tip>
    </>
  )
}

/** Hears the keys for as long as it is there. */
function Recorder({ onPress }: { onPress(press: KeyboardEvent): void }) {
  // A hook can't be called under a condition. This component draws nothing and exists so that the
  // condition can be on mounting it instead.
  useShortcutRecorder(onPress)
  return null
}

interface ShortcutRowProps {
  action: ShortcutAction
  binding: ShortcutBinding
  isRecording: boolean
  /** Why the last chord was refused. */
  taken: string | null
  /**
   * True asks to record for this action, also when another one is being recorded; false ends the
   * recording.
   */
  onRecord(isOn: boolean): void
}

/**
 * Every row is given the same `taken`, and only the one that records shows it. The row keeps no
 * state, so two rows can't record at once.
 */
function ShortcutRow({ action, binding, isRecording, taken, onRecord }: ShortcutRowProps) {
  const { label, description } = SHORTCUT_LABELS[action]
  // An action without keys still has a binding, with an empty code.
  const keys = binding.code ? formatBinding(binding) : 'Not set'
  return (
    <Setting
      name={label}
      note={description}
      isBeside
      control={
        <>
          {isRecording && taken && (
            <span className={styles.taken} role="alert">
              {taken}
            </span>
          )}
          <button
            type="button"
            className={styles.binding}
            aria-label={`${label}: ${isRecording ? 'Press keys...' : keys}`}
            aria-pressed={isRecording}
            data-empty={!binding.code}
            onClick={() => onRecord(!isRecording)}
          >
            {isRecording ? 'Press keys...' : keys}
          </button>
        </>
      }
    />
  )
}

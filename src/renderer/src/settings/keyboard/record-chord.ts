import type { ShortcutBinding, ShortcutModifier } from '../../../../shared/records/settings'
import {
  belongsToPrograms,
  isSameChord,
  platformShortcuts,
  SHORTCUT_ACTIONS,
  SHORTCUT_LABELS,
  type ShortcutAction,
  type ShortcutTable,
  UNBOUND,
} from '../../shortcuts/bindings'
import { formatBinding } from '../../shortcuts/format'
import {
  hasPrimaryModifier,
  hasTerminalOnlyModifier,
  type KeyPress,
  matchShortcut,
  namedKey,
} from '../../shortcuts/platform-keys'
import { isMac } from '../../ui/mac'

const MODIFIER_KEYS = ['Meta', 'Control', 'Shift', 'Alt', 'AltGraph']
/** The key waits for the next one, or for a choice among several characters. */
const UNFINISHED_KEYS = ['Dead', 'Process', 'Unidentified']

/** The chord of a key press; null when it makes none, and the person goes on pressing. */
export function chordOf(press: KeyPress, mac = isMac): ShortcutBinding | null {
  if (MODIFIER_KEYS.includes(press.key) || hasTerminalOnlyModifier(press, mac)) return null
  const modifiers: ShortcutModifier[] = []
  if (hasPrimaryModifier(press, mac)) modifiers.push('mod')
  if (press.shiftKey) modifiers.push('shift')
  if (press.altKey) modifiers.push('alt')
  if (modifiers.length === 0) return null

  const isName = press.key.length > 1 && !UNFINISHED_KEYS.includes(press.key)
  const isShown = press.shiftKey && !press.altKey && /^[!-~]$/.test(press.key)
  const code = isName || isShown ? press.key : namedKey(press, mac)
  return { key: code === ' ' ? 'Space' : code.length === 1 ? code.toUpperCase() : code, modifiers, code }
}

/** Why an action can't have the chord; null when it can. */
export function whyTaken(
  action: ShortcutAction,
  press: KeyPress,
  chord: ShortcutBinding,
  table: ShortcutTable,
  mac = isMac,
): string | null {
  const isCopyOrPaste = chord.modifiers.join() === (mac ? 'mod' : 'mod,shift') && /^[cv]$/i.test(chord.code)
  const isOwnDefault = isSameChord(chord, platformShortcuts(mac)[action])
  if (isCopyOrPaste || (!mac && belongsToPrograms(chord) && !isOwnDefault)) {
    return `${formatBinding(chord, mac)} belongs to the terminal`
  }
  if (chord.modifiers.join() === 'shift' && !/^F\d+$/.test(chord.code)) {
    return `${formatBinding(chord, mac)} is needed for typing`
  }
  const holder = SHORTCUT_ACTIONS.find(other => other !== action && matchShortcut(press, table[other], mac))
  const use = holder ? SHORTCUT_LABELS[holder].label : fixedUse(chord, mac)
  return use ? `Already used by “${use}”` : null
}

/** What keys do that nobody can change. */
function fixedUse({ modifiers, code }: ShortcutBinding, mac: boolean): string | null {
  const keys = `${modifiers.join('+')} ${code}`
  if ((mac ? /^mod Arrow(?:Up|Down)$/ : /^mod\+shift (?:Home|End)$/).test(keys)) return 'Scroll Shortcuts'
  return /^mod(?:\+shift)? [-=+0]$/.test(keys) ? 'Font Size' : null
}

/** The table with the action's new chord. What isn't there yet makes way. */
export function withChord(
  action: ShortcutAction,
  press: KeyPress,
  chord: ShortcutBinding,
  table: ShortcutTable,
  mac = isMac,
): ShortcutTable {
  const others = SHORTCUT_ACTIONS.filter(other => other !== action && matchShortcut(press, table[other], mac))
  return { ...table, ...Object.fromEntries(others.map(other => [other, UNBOUND])), [action]: chord }
}

import { create } from 'zustand'
import { SHORTCUT_ATTRIBUTE } from '../ui/layers/menu'
import { effectiveShortcuts, type ShortcutAction, type ShortcutTable } from './bindings'
import { formatBinding, shortcutDescription, withShortcut } from './format'

/** The bindings in force: those that buttons and menus show, and that key presses are matched against. */
const useActive = create<{ table: ShortcutTable }>(() => ({ table: effectiveShortcuts(null) }))

export const activeShortcuts = () => useActive.getState().table

export function setActiveShortcuts(overrides: Parameters<typeof effectiveShortcuts>[0]): void {
  const table = effectiveShortcuts(overrides)
  if (JSON.stringify(table) !== JSON.stringify(activeShortcuts())) useActive.setState({ table })
}

/** Gives tooltips. The description is the action's own unless one is given; false leaves it out. */
export function useShortcutHint() {
  const { table } = useActive()
  return (label: string, action: ShortcutAction, description: string | false = shortcutDescription(action)) =>
    withShortcut(label, table[action], description || null)
}

/** Gives the keys of an action; empty for one without any. */
export function useShortcutKeys() {
  const { table } = useActive()
  return (action: ShortcutAction) => (table[action].code ? formatBinding(table[action]) : '')
}

/** Gives what a menu entry needs that does the same as an action: it shows the keys, and they choose it. */
export function useShortcutEntry() {
  const keysOf = useShortcutKeys()
  return (action: ShortcutAction) => ({ hint: keysOf(action), [SHORTCUT_ATTRIBUTE]: action })
}

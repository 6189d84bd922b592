/*
 * Writes bindings as text for tooltips and menus: symbols run together on macOS, names joined by
 * plus signs elsewhere. The modifiers keep the order they have in the binding, and the key shown
 * comes last.
 */
import type { ShortcutBinding, ShortcutModifier } from '../../../shared/records/settings'
import { isMac } from '../ui/mac'
import { SHORTCUT_LABELS, type ShortcutAction } from './bindings'

const ARROWS_AND_PAGES = {
  ArrowLeft: '←',
  ArrowRight: '→',
  ArrowUp: '↑',
  ArrowDown: '↓',
  PageUp: 'PgUp',
  PageDown: 'PgDn',
}

const symbolsOn = (mac: boolean): Readonly<Record<string, string | undefined>> =>
  mac ? { ...ARROWS_AND_PAGES, Backspace: '⌫', Delete: '⌦', Enter: '↩' } : ARROWS_AND_PAGES

const MAC_MODIFIERS = { mod: '⌘', shift: '⇧', alt: '⌥' }
const OTHER_MODIFIERS = { mod: 'Ctrl', shift: 'Shift', alt: 'Alt' }

export function formatModifier(name: ShortcutModifier, mac = isMac): string {
  return (mac ? MAC_MODIFIERS : OTHER_MODIFIERS)[name] ?? name
}

/** The chord as people know it from menus. */
export function formatBinding({ key, modifiers }: ShortcutBinding, mac = isMac): string {
  // Uses key, not code, so nextTab ends in ">" and not in ".". A key without a symbol is written
  // as it is.
  const parts = [...modifiers.map(name => formatModifier(name, mac)), symbolsOn(mac)[key] ?? key]
  return parts.join(mac ? '' : '+')
}

/** A tooltip: the label with its chord, and below it what the action does. */
export function withShortcut(
  label: string,
  binding?: ShortcutBinding | null,
  description?: string | null,
): string {
  const line = binding?.code ? `${label} (${formatBinding(binding)})` : label
  return description ? `${line}\n${description}` : line
}

/**
 * Takes any string: a name that is no action gives an empty text, and withShortcut then adds no
 * second line.
 */
export function shortcutDescription(action: string): string {
  return SHORTCUT_LABELS[action as ShortcutAction]?.description ?? ''
}

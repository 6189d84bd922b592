/*
 * Decides which header buttons are shown and makes changed copies of the settings, leaving the
 * given ones untouched. Two buttons have a setting of their own; the others, and those of plugins,
 * share one list of hidden keys.
 */
import type { AppSettings } from '../../../shared/records/settings'

/** The buttons of the window's header that people can hide, in the order of the settings. */
export const HEADER_BUTTONS = [
  { id: 'aiBadge', label: 'AI mark' },
  { id: 'viewToggle', label: 'Terminal / Chat' },
  { id: 'checklists', label: 'Checklists' },
  { id: 'parentSession', label: 'Parent session' },
  { id: 'related', label: 'Related' },
  { id: 'searchFiles', label: 'Search Files' },
  { id: 'sourceControl', label: 'Source Control' },
  { id: 'reviewDiff', label: 'Review Diff' },
  { id: 'loop', label: 'Loop Dashboard' },
  { id: 'plugins', label: 'Plugin panels' },
  { id: 'systemMonitor', label: 'System Monitor' },
] as const

/**
 * Taken from the list above, so a new entry there becomes a valid id without a second edit.
 */
export type HeaderButtonId = (typeof HEADER_BUTTONS)[number]['id']

/**
 * The prefix keeps a plugin called 'loop' apart from the built-in button 'loop' in the shared
 * list.
 */
const pluginHeaderButtonKey = (pluginId: string) => `plugin:${pluginId}`

export function headerButtonShown(settings: AppSettings, id: HeaderButtonId): boolean {
  // A missing value counts as shown here, but as hidden for the AI mark below.
  if (id === 'sourceControl') return settings.showSourceControl !== false
  if (id === 'aiBadge') return settings.showAiBadge === true
  return !hiddenButtons(settings).includes(id)
}

export const pluginHeaderButtonShown = (settings: AppSettings, pluginId: string) =>
  !hiddenButtons(settings).includes(pluginHeaderButtonKey(pluginId))

/** The settings with a button shown or hidden. */
export function withHeaderButton(settings: AppSettings, id: HeaderButtonId, shown: boolean): AppSettings {
  if (id === 'sourceControl') return { ...settings, showSourceControl: shown }
  if (id === 'aiBadge') return { ...settings, showAiBadge: shown }
  return withHidden(settings, id, !shown)
}

export const withPluginHeaderButton = (settings: AppSettings, pluginId: string, shown: boolean) =>
  withHidden(settings, pluginHeaderButtonKey(pluginId), !shown)

function withHidden(settings: AppSettings, key: string, isHidden: boolean): AppSettings {
  // The key is taken out first, so hiding twice stores it once, and showing removes every
  // duplicate.
  const others = hiddenButtons(settings).filter(hidden => hidden !== key)
  return { ...settings, hiddenHeaderButtons: isHidden ? [...others, key] : others }
}

/** Settings may have been written by hand. */
const hiddenButtons = ({ hiddenHeaderButtons: hidden }: AppSettings): readonly string[] =>
  Array.isArray(hidden) ? hidden : []

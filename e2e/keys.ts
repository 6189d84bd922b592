import type { KeyInput, Page } from 'puppeteer-core'
import { platformShortcuts, type ShortcutAction } from '../src/renderer/src/shortcuts/bindings'
import { formatBinding } from '../src/renderer/src/shortcuts/format'

export const isMac = process.platform === 'darwin'

/** What Orvane's shortcuts are pressed with. Keys for the terminals' programs are pressed with Control everywhere. */
export const PRIMARY = isMac ? 'Meta' : 'Control'

const SHORTCUTS = platformShortcuts(isMac)
const MODIFIERS = { mod: PRIMARY, shift: 'Shift', alt: 'Alt' } as const

/** Presses the last key while the others are held. */
export async function pressTogether(page: Page, ...keys: KeyInput[]): Promise<void> {
  const last = keys.pop()!
  for (const key of keys) await page.keyboard.down(key)
  await page.keyboard.press(last)
  for (const key of keys.reverse()) await page.keyboard.up(key)
}

/** The keys that an action has on this system, the modifiers first. */
export function keysOf(action: ShortcutAction): KeyInput[] {
  const { key, code, modifiers } = SHORTCUTS[action]
  return [...modifiers.map(name => MODIFIERS[name]), (modifiers.includes('shift') ? key : code) as KeyInput]
}

export const pressShortcut = (page: Page, action: ShortcutAction) => pressTogether(page, ...keysOf(action))

/** How rows and menus write an action's keys. */
export const shortcutName = (action: ShortcutAction) => formatBinding(SHORTCUTS[action], isMac)

const EDIT_KEYS = { SelectAll: 'a', Copy: 'c', Paste: 'v', Undo: 'z' } as const

/** Edits with the keys of every field. On macOS it is the system that knows them, and it hears nothing of a test's presses. */
export async function edit(page: Page, command: keyof typeof EDIT_KEYS): Promise<void> {
  await page.keyboard.down(PRIMARY)
  await page.keyboard.press(EDIT_KEYS[command], { commands: isMac ? [command] : [] })
  await page.keyboard.up(PRIMARY)
}

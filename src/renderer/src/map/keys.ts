/*
 * Builds the texts that name the map's keys and clicks, once, when the module loads. Nothing here
 * listens for a press, so changing a label doesn't change what a key does.
 */
import { formatBinding } from '../shortcuts/format'
import { isMac } from '../ui/mac'

/** How the map's own keys and clicks are written. */
const chord = (key: string, ...modifiers: ('mod' | 'shift')[]) => formatBinding({ key, modifiers, code: '' })

export const BACK_KEY = chord('Backspace')
export const FIND_KEY = chord('F', 'mod')
export const PREVIOUS_KEY = isMac ? '⇧Enter' : 'Shift+Enter'
export const ZOOM_OUT_KEY = chord('-', 'mod')
export const ZOOM_IN_KEY = isMac ? '⌘+' : 'Ctrl++'
export const ACTUAL_SIZE_KEY = chord('0', 'mod')
export const WHEEL_MODIFIER = isMac ? '⌘' : 'Ctrl'
export const GO_CLICK = isMac ? '⌘ Click' : 'Ctrl+Click'
export const BESIDE_CLICK = isMac ? '⌥ Click' : 'Alt+Click'

import type { Terminal } from '@xterm/xterm'
import { SHIFT_ENTER } from '../../../shared/terminal'
import { isMac } from '../ui/mac'
import type { TerminalKeyboardSettings } from './terminal-view'

const UNDO = '\x1f'

/** Answers false for a key that is not for the program. */
export function handleTerminalKey(
  event: KeyboardEvent,
  terminal: Terminal,
  { keyboardSettings }: { keyboardSettings?: TerminalKeyboardSettings },
): boolean {
  const action = actionFor(event, terminal, keyboardSettings?.scrollShortcuts ?? true)
  if (!action) return true
  event.preventDefault()
  if (event.type === 'keydown') action()
  return false
}

function actionFor(event: KeyboardEvent, terminal: Terminal, scrollShortcuts: boolean): (() => void) | null {
  if (scrollShortcuts) {
    if (isScrollKey(event, 'ArrowUp', 'Home')) return () => terminal.scrollToTop()
    if (isScrollKey(event, 'ArrowDown', 'End')) return () => terminal.scrollToBottom()
  }
  // Control alone belongs to the program, so that terminals outside macOS copy with Shift held as well.
  if (event.ctrlKey && event.shiftKey && event.code === 'KeyC') return () => document.execCommand('copy')
  // Shells and editors undo with it, as they get it from other terminals. The emulator doesn't know it.
  if (event.ctrlKey && !event.altKey && !event.metaKey && event.key === '/') return () => terminal.input(UNDO)
  const { key, shiftKey, ctrlKey, altKey, metaKey, isComposing } = event
  if (key === 'Enter' && shiftKey && !ctrlKey && !altKey && !metaKey && !isComposing)
    return () => terminal.input(SHIFT_ENTER)
  return null
}

/** Outside macOS, the desktop often keeps the keys of Command for itself. */
const isScrollKey = (
  { key, metaKey, ctrlKey, shiftKey }: KeyboardEvent,
  withCommand: string,
  other: string,
) => (metaKey && key === withCommand) || (!isMac && ctrlKey && shiftKey && key === other)

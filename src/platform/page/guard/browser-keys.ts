/** Keys on which the browser would act by itself. */

/** By themselves: help, search, reload, the caret, the whole screen and its tools. F10 shows our menu instead. */
const ALONE = ['f1', 'f3', 'f5', 'f6', 'f7', 'f11', 'f12', 'browserrefresh']
const WITH_PRIMARY = [...'rpfgsoujdhwtnlq[]+-_=0', 'f4']
/** Its developer tools, and the page that deletes what we keep in it. */
const WITH_PRIMARY_AND_SHIFT = ['i', 'c', 'delete']

/** Its tools and pages of its own. Option makes other characters of the letters, which stay where they are. */
const WITH_COMMAND_AND_OPTION = [...'BCFIJLPU'].map(letter => `Key${letter}`)

export function isMacBrowserKey(event: KeyboardEvent): boolean {
  const { code, metaKey, ctrlKey, altKey, shiftKey } = event
  // The whole screen, its lock, emoji and the dictionary: all the system's.
  if (metaKey && ctrlKey) return false
  if (!metaKey) return isBrowserKey(event, false)
  if (altKey) return WITH_COMMAND_AND_OPTION.includes(code)
  const name = event.key.toLowerCase()
  // The system hides the application with the one, and logs the person out with the other.
  if (name === 'h' ? !shiftKey : name === 'q' && shiftKey) return false
  // Settings, history, and the page that deletes what we keep in the browser.
  return name === ',' || name === 'y' || (shiftKey && name === 'backspace') || isBrowserKey(event, true)
}

/** Whether the browser would do something of its own with the key. */
export function isBrowserKey({ key, shiftKey }: KeyboardEvent, withPrimary: boolean): boolean {
  const name = key.toLowerCase()
  if (name === 'f10') return !shiftKey
  // The browser's task manager.
  if (name === 'escape') return shiftKey
  if (ALONE.includes(name)) return true
  return withPrimary && (WITH_PRIMARY.includes(name) || (shiftKey && WITH_PRIMARY_AND_SHIFT.includes(name)))
}

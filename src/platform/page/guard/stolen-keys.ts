/** The page around takes the keyboard back within this time, if the person didn't mean it to go to the frame. */
const TAKEN_BACK_WITHIN_MS = 400

type Listen = <Type extends keyof WindowEventMap>(
  type: Type,
  heard: (event: WindowEventMap[Type]) => void,
  options?: AddEventListenerOptions,
) => void

/**
 * For a few seconds after a press in it, a page can take the keyboard whenever it likes. What is typed right then was meant for
 * somebody else: the page gets none of it.
 */
export function keepStolenKeys(listen: Listen): void {
  let isPressed = false
  let doubtfulUntil = 0
  listen(
    'pointerdown',
    () => {
      isPressed = true
      doubtfulUntil = 0
    },
    { capture: true },
  )
  listen('blur', () => {
    isPressed = false
  })
  listen('focus', () => {
    if (!isPressed && navigator.userActivation.isActive)
      doubtfulUntil = performance.now() + TAKEN_BACK_WITHIN_MS
  })
  const keep = (event: Event) => {
    if (performance.now() >= doubtfulUntil) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['keydown', 'keypress', 'keyup', 'beforeinput', 'paste'] as const)
    listen(type, keep, { capture: true })
}

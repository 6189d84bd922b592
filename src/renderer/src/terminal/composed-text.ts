import type { Terminal } from '@xterm/xterm'
import { leaveComposedText } from '../../../shared/emulator/internals'

/**
 * Sends what an input method writes as soon as it is written. The emulator would look for it in its hidden field a moment
 * later, and while output keeps the page busy, the next syllable stands there by then.
 */
export function typeComposedText(terminal: Terminal): void {
  const { element, textarea } = terminal
  if (!element || !textarea) return
  const showNoComposition = leaveComposedText(terminal)
  /** What is being composed, or null. */
  let composed: string | null = null
  /** The emulator has sent the character of a key already, which the browser is about to write into the field. */
  let isSent = false

  const finish = (text: string) => {
    if (composed === null) return
    composed = null
    showNoComposition()
    if (text) terminal.input(text)
  }

  // On the element around the field, so that each is heard before the emulator hears it.
  const listen = <Type extends keyof HTMLElementEventMap>(
    type: Type,
    heard: (event: HTMLElementEventMap[Type]) => void,
  ) => element.addEventListener(type, event => event.target === textarea && heard(event), { capture: true })

  listen('keydown', () => {
    isSent = false
  })
  listen('keypress', () => {
    isSent = true
  })
  listen('compositionstart', () => {
    composed = ''
  })
  listen('compositionupdate', ({ data }) => {
    composed = data
  })
  // Some input methods take back what they have composed, and write it as a text of its own right after this.
  listen('compositionend', ({ data }) => finish(data))
  listen('input', event => {
    const { inputType, data } = event as InputEvent
    if (inputType !== 'insertText') return
    event.stopPropagation()
    if (data && !isSent) terminal.input(data)
    isSent = false
  })
  // Where another window takes the keyboard, nobody says that the composition has ended.
  listen('blur', () => finish(composed ?? ''))
}

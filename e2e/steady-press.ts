import { ElementHandle } from 'puppeteer-core'

/** What moves each time anew can't be pressed by anybody. */
const TRIES = 4
/** Where something else stood a moment ago, the window takes no press for a second. */
const PAUSE_MS = 400

const { click } = ElementHandle.prototype

/**
 * Tests press faster than anybody reads: between the look where an element is and the press, the page may learn something
 * that moves it away. Then it is pressed once more, where it is by now.
 */
ElementHandle.prototype.click = async function (this: ElementHandle<Element>, options) {
  for (let left = TRIES; left > 0; left--) {
    const press = await this.evaluateHandle(element => {
      const press = { isMissed: true }
      const note = (event: PointerEvent) => {
        press.isMissed = element.isConnected && !event.composedPath().includes(element)
      }
      window.addEventListener('pointerdown', note, { capture: true, once: true })
      return press
    })
    await click.call(this, options)
    // The press may have taken its page away.
    if (!(await press.evaluate(({ isMissed }) => isMissed).catch(() => false))) return
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
  }
}

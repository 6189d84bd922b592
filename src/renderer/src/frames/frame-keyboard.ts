import { returnKeyboard } from '../ui/layers/keyboard'

/** After a press in it, the browser lets a frame take the keyboard for five seconds, as often as it likes. */
const MAY_TAKE_MS = 6000
const LOOK_MS = 50
/** A press is heard a moment after it has moved the keyboard. */
const PRESS_DELAY_MS = 200

const frames = new Set<FrameKeyboard>()

/** Where the person wants the keyboard. */
let holder: Element | null = null
/** When they last turned to something, in this page or in one of its frames. */
let turnedAt = Number.NEGATIVE_INFINITY
let typedAt = Number.NEGATIVE_INFINITY
let pointedAt = Number.NEGATIVE_INFINITY
let isTabbing = false

/**
 * Keeps the keyboard where the person put it. A frame gets it by a press in it, by Tab or from this page. One that takes it
 * after the person has turned to something else loses it again, and gets it back only from them.
 */
export class FrameKeyboard {
  private pressedAt = Number.NEGATIVE_INFINITY
  private suspectedAt: number | null = null
  private timer: ReturnType<typeof setInterval> | undefined

  constructor(
    readonly frame: HTMLIFrameElement,
    /** Its address belongs to it alone. */
    readonly origin: string,
    /** The person has turned to the frame. */
    private readonly onFocus: () => void,
  ) {
    listen()
    frames.add(this)
    // Whatever code of this page gives it the keyboard.
    frame.focus = options => {
      holder = frame
      HTMLElement.prototype.focus.call(frame, options)
    }
  }

  stop(): void {
    clearInterval(this.timer)
    frames.delete(this)
  }

  pressed(): void {
    turnedAt = performance.now()
    this.pressedAt = turnedAt
    this.suspectedAt = null
    holder = this.frame
    clearInterval(this.timer)
    // From one frame to another, the keyboard goes without a word to this page.
    this.timer = setInterval(() => {
      if (this.mayTake()) noteKeyboard()
      else this.free()
    }, LOOK_MS)
    this.onFocus()
  }

  /** The frame has the keyboard. Answers whether the person wants that; null while it can't be told. */
  isMeant(): boolean | null {
    if (!this.mayTake() || turnedAt <= this.pressedAt || isTabbing) {
      this.onFocus()
      return true
    }
    this.suspectedAt ??= performance.now()
    const isJustPressed = this.frame.matches(':hover') && typedAt < pointedAt
    return isJustPressed && performance.now() - this.suspectedAt < PRESS_DELAY_MS ? null : false
  }

  takeBack(): void {
    this.suspectedAt = null
    this.frame.inert = true
    returnKeyboard(holder)
  }

  free(): void {
    clearInterval(this.timer)
    this.frame.inert = false
  }

  private mayTake(): boolean {
    return performance.now() - this.pressedAt < MAY_TAKE_MS
  }
}

function noteKeyboard(): void {
  const { activeElement } = document
  if (activeElement === holder) return
  const taker = [...frames].find(({ frame }) => frame === activeElement)
  const isMeant = taker ? taker.isMeant() : true
  if (isMeant) holder = activeElement
  else if (isMeant === false) taker!.takeBack()
}

let isListening = false

function listen(): void {
  if (isListening) return
  isListening = true
  window.api.onFramePress(address => {
    const { origin } = new URL(address)
    for (const frame of frames) if (frame.origin === origin) frame.pressed()
  })
  window.addEventListener(
    'pointerdown',
    ({ target }) => {
      turnedAt = performance.now()
      // A frame that lost the keyboard gets no presses either: they reach what is behind it.
      const pressed = [...frames].find(({ frame }) => frame.inert && frame.parentElement === target)
      pressed?.free()
      pressed?.frame.focus()
    },
    true,
  )
  const pointed = () => {
    pointedAt = performance.now()
  }
  const typed = () => {
    typedAt = performance.now()
    turnedAt = typedAt
  }
  window.addEventListener('pointermove', pointed, true)
  window.addEventListener('keydown', typed, true)
  window.addEventListener('keydown', event => {
    isTabbing = event.key === 'Tab' && !event.defaultPrevented
    setTimeout(() => {
      isTabbing = false
    })
  })
  window.addEventListener('focusin', noteKeyboard)
  window.addEventListener('blur', () => setTimeout(noteKeyboard))
}

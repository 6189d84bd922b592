import { returnKeyboard } from '../ui/layers/keyboard'

/**
 * After a press or a key in it, the browser lets a frame take the keyboard for five seconds, as often as it likes. That somebody
 * types there is heard two seconds late.
 */
const MAY_TAKE_MS = 8000
const LOOK_MS = 50
/** A press is heard a moment after it has moved the keyboard. */
const PRESS_DELAY_MS = 200
/** Once may be a mistake. */
const THEFTS_TO_STOP = 2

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
 * after the person has turned to something else loses it again. Nothing keeps it from trying on, so it has to go then.
 */
export class FrameKeyboard {
  private pressedAt = Number.NEGATIVE_INFINITY
  private usedAt = Number.NEGATIVE_INFINITY
  private suspectedAt: number | null = null
  private thefts = 0
  private timer: ReturnType<typeof setInterval> | undefined

  constructor(
    readonly frame: HTMLIFrameElement,
    /** Its address belongs to it alone. */
    readonly origin: string,
    /** The person has turned to the frame. */
    private readonly onFocus: () => void,
    /** It takes the keyboard again and again. */
    private readonly onThief: () => void,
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
    this.thefts = 0
    holder = this.frame
    this.used()
    this.onFocus()
  }

  /** By a press or a key. */
  used(): void {
    this.usedAt = performance.now()
    clearInterval(this.timer)
    // From one frame to another, the keyboard goes without a word to this page.
    this.timer = setInterval(() => {
      if (this.mayTake()) noteKeyboard()
      else clearInterval(this.timer)
    }, LOOK_MS)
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
    this.thefts++
    returnKeyboard(holder)
    if (this.thefts >= THEFTS_TO_STOP) this.onThief()
  }

  private mayTake(): boolean {
    return performance.now() - this.usedAt < MAY_TAKE_MS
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
  window.api.onFrameUse((address, isPress) => {
    const { origin } = new URL(address)
    for (const frame of frames) {
      if (frame.origin !== origin) continue
      if (isPress) frame.pressed()
      else frame.used()
    }
  })
  const turned = () => {
    turnedAt = performance.now()
  }
  const pointed = () => {
    pointedAt = performance.now()
  }
  const typed = () => {
    typedAt = performance.now()
    turnedAt = typedAt
  }
  window.addEventListener('pointerdown', turned, true)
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

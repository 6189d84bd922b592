const AFTER_LIFT_MS = 600
const AT_MOST_MS = 15_000

/** The finger that lifts must not press what has come up, or lies behind what has gone, under it. */
export function swallowPressEnd(): void {
  let timer = setTimeout(end, AT_MOST_MS)
  const last = Date.now() + AT_MOST_MS
  function end() {
    clearTimeout(timer)
    for (const [name, listen] of Object.entries(listeners)) window.removeEventListener(name, listen, true)
  }
  const stop = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const lifted = () => {
    clearTimeout(timer)
    timer = setTimeout(end, Math.min(AFTER_LIFT_MS, last - Date.now()))
  }
  const listeners: Readonly<Record<string, (event: Event) => void>> = {
    mousedown: stop,
    mouseup: stop,
    click: event => {
      stop(event)
      end()
    },
    touchend: event => {
      if (!event.cancelable) return lifted()
      // Nothing follows, and the next tap is meant.
      event.preventDefault()
      end()
    },
    pointerup: lifted,
  }
  for (const [name, listen] of Object.entries(listeners)) {
    window.addEventListener(name, listen, { capture: true, passive: false })
  }
}

/** Systems count no slower clicks together. */
const SECOND_CLICK_MS = 600

/** The second click of a double click must not press what lies behind the layer that the first one has closed. */
export function swallowSecondClick(): void {
  const end = () => {
    clearTimeout(timer)
    for (const name of MOUSE) window.removeEventListener(name, listen, true)
  }
  const timer = setTimeout(end, SECOND_CLICK_MS)
  const listen = (event: MouseEvent) => {
    if (event.detail < 2) return end()
    event.preventDefault()
    event.stopPropagation()
  }
  for (const name of MOUSE) window.addEventListener(name, listen, true)
}

const MOUSE = ['mousedown', 'mouseup', 'click', 'dblclick'] as const

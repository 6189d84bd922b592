const LONG_PRESS_MS = 500
const LONG_PRESS_SLOP_PX = 10

const startTimer = (run: () => void, ms: number) => {
  const timer = setTimeout(run, ms)
  return () => clearTimeout(timer)
}

/** Tells a press that is held from a tap. `takeClick` answers whether the click that follows is that of a tap. */
export function createLongPress(onLong: () => void, schedule = startTimer) {
  let begin = { x: 0, y: 0 }
  let stop = () => {}
  let wasLong = false
  return {
    down(x: number, y: number) {
      stop()
      begin = { x, y }
      wasLong = false
      stop = schedule(() => {
        wasLong = true
        onLong()
      }, LONG_PRESS_MS)
    },
    move(x: number, y: number) {
      if (Math.hypot(x - begin.x, y - begin.y) > LONG_PRESS_SLOP_PX) stop()
    },
    up: () => stop(),
    cancel: () => stop(),
    takeClick() {
      const isTap = !wasLong
      wasLong = false
      return isTap
    },
  }
}

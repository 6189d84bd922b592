/** When a sheet that is pulled down closes. */

/** A pull this far always closes, or this share of a lower sheet. */
const CLOSE_DISTANCE_PX = 120
const CLOSE_SHARE = 0.35
/** In pixels per millisecond. */
const FLICK_SPEED = 0.5
const FLICK_MIN_PX = 24
const SPEED_WINDOW_MS = 100

export interface PullSample {
  y: number
  at: number
}

/** How fast the finger went at last, in pixels per millisecond; 0 when it had come to rest. */
export function pullSpeed(samples: readonly PullSample[], liftedAt = samples.at(-1)?.at ?? 0): number {
  const last = samples.at(-1)
  if (!last || liftedAt - last.at > SPEED_WINDOW_MS) return 0
  const first = samples.find(({ at }) => last.at - at <= SPEED_WINDOW_MS)!
  return last.at === first.at ? 0 : (last.y - first.y) / (last.at - first.at)
}

export function sheetPullCloses(distance: number, speed: number, height: number): boolean {
  if (distance <= 0) return false
  if (distance >= Math.min(CLOSE_DISTANCE_PX, CLOSE_SHARE * height)) return true
  return speed >= FLICK_SPEED && distance >= FLICK_MIN_PX
}

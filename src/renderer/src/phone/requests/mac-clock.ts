interface Reading {
  /** How far the Mac's clock is ahead of the phone's, or a little less. */
  ahead: number
  tookMs: number
  at: number
}

let reading: Reading | null = null

/** Takes in what the Mac's clock showed in an answer. */
export function noteMacClock(shown: number, askedAt: number): void {
  const at = Date.now()
  const tookMs = at - askedAt
  // The quicker the answer, the nearer it is to the truth. But clocks are set, and go apart.
  const isWorse = reading !== null && tookMs > reading.tookMs + Math.abs(at - reading.at) / 100
  if (Number.isFinite(shown) && tookMs >= 0 && !isWorse) reading = { ahead: shown - at, tookMs, at }
}

/**
 * What the Mac's clock shows at a moment of the phone's: never later than that, so nothing looks fresher than it is. Undefined
 * before the Mac has answered.
 */
export const macTime = (at: number): number | undefined => (reading === null ? undefined : at + reading.ahead)

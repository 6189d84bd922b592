const SECONDS_UP_TO = 90

/** A short time: 89s, 2 min. */
export function ago(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000))
  return seconds < SECONDS_UP_TO ? `${seconds}s` : `${Math.round(seconds / 60)} min`
}

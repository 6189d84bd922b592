/** How long something takes, second by second: "45s", "2m 05s", "1h 05m". */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  const twoDigits = (value: number) => String(value % 60).padStart(2, '0')
  if (minutes === 0) return `${seconds}s`
  if (minutes < 60) return `${minutes}m ${twoDigits(seconds)}s`
  return `${Math.floor(minutes / 60)}h ${twoDigits(minutes)}m`
}

/** How long ago something was, as short as it can be said: "now", "5m", "2h", "3d". Empty when it never was. */
export function formatAgo(at: number | undefined, now: number): string {
  if (!at || at < 0) return ''
  const minutes = Math.floor(Math.max(0, now - at) / 60_000)
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`
}

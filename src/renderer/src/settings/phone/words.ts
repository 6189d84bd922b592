export const ROLE_WORDS = { drive: 'can type', watch: 'view only' }

/** A moment of today by its time, any other with its date. */
export function sinceText(iso: string, now = new Date()): string {
  const moment = new Date(iso)
  return moment.toDateString() === now.toDateString()
    ? moment.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
    : moment.toLocaleString([], { dateStyle: 'short', timeStyle: 'short' })
}

export const minutesLeft = (iso: string, now: number) =>
  Math.max(0, Math.ceil((Date.parse(iso) - now) / 60_000))

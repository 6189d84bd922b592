/** Made once: they take longer than what they format. */
const TWO_DIGITS = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' })
const ONE_DIGIT = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
const DAY = new Intl.DateTimeFormat(undefined, { month: 'numeric', day: 'numeric' })

/** When a turn was, with its day unless that is today. */
export const turnTime = (ts: string | null | undefined) => timeOfDay(ts, TWO_DIGITS) ?? undefined

/** The same as it stands in a sentence. */
export const clockTime = (ts: string) => timeOfDay(ts, ONE_DIGIT) ?? ''

function timeOfDay(ts: string | null | undefined, format: Intl.DateTimeFormat): string | null {
  const at = new Date(ts ?? '')
  if (Number.isNaN(at.getTime())) return null
  const isToday = at.toDateString() === new Date().toDateString()
  return isToday ? format.format(at) : `${DAY.format(at)} ${format.format(at)}`
}

const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The milliseconds that an environment variable sets for a timer; undefined when it sets no usable number. */
export function intervalSetting(text: string | undefined): number | undefined {
  const milliseconds = Number(text)
  return milliseconds > 0 ? Math.min(milliseconds, LONGEST_TIMER_MS) : undefined
}

const BACKOFF_BASE_MS = 5000
const BACKOFF_MAX_MS = 5 * 60 * 1000
const RATE_LIMIT_MIN_DELAY_MS = 10 * 60 * 1000

/** How long to wait after so many failures. What the service asks for comes first. */
export function defaultBackoff(attempts: number, retryAfterMs: number | null, rateLimited: boolean): number {
  if (rateLimited) return Math.max(RATE_LIMIT_MIN_DELAY_MS, retryAfterMs ?? 0)
  return Math.min(BACKOFF_MAX_MS, retryAfterMs ?? BACKOFF_BASE_MS * 2 ** (Math.max(1, attempts) - 1))
}

import { vi } from 'vitest'

/** Waits until an assertion holds, or something is true. Only what never happens takes long: machines can be busy. */
export function eventually<Result>(assertion: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(assertion, { timeout: 40_000, interval: 50 })
}

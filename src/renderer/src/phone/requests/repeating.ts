import { ANSWER_MS, jsonPost, NoAnswer, PhoneApiError, read } from './client'
import { macTime } from './mac-clock'
import { onConnectionReturn } from './page-return'

const RECONNECT_BASE_MS = 250
const RECONNECT_MAX_MS = 5000
const LOOK_MS = 250

/** How long to wait before the retry with this number, counted from 0. */
export const reconnectDelay = (retry: number) => Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** retry)

/** The Mac knows for ten minutes what it did. The last repetition must reach it before it forgets. */
export const REMEMBERED_MS = 9 * 60_000
/** For what must not be done late: by then the person has gone on. */
export const AT_ONCE_MS = 10_000

export const newRequestId = () => crypto.randomUUID()

/** What the Mac is to do once, however often it hears of it, and not after `until`. */
export const actingPost = (body: object, until: number, requestId: string = newRequestId()): RequestInit =>
  jsonPost({ ...body, requestId, until: macTime(until) })

/**
 * Asks until the Mac answers, or until that moment, or until the person wants it no more. Whatever is asked must carry a
 * `requestId`, and each attempt ends with its signal.
 */
export async function repeatUntilAnswered<Answer>(
  ask: (signal: AbortSignal) => Promise<Answer>,
  until: number,
  attemptMs = ANSWER_MS,
  isGivenUp = () => false,
): Promise<Answer> {
  for (let retry = 0; Date.now() < until && !isGivenUp(); retry++) {
    const attempt = new AbortController()
    const end = Math.min(Date.now() + attemptMs, until)
    // Other timers stand still while a phone sleeps, and would let it go on afterwards.
    const timer = setInterval(() => (Date.now() >= end || isGivenUp()) && attempt.abort(), LOOK_MS)
    try {
      return await ask(attempt.signal)
    } catch (error) {
      if (error instanceof PhoneApiError) throw error
    } finally {
      clearInterval(timer)
    }
    const delay = reconnectDelay(retry)
    if (Date.now() + delay >= until) break
    await pause(delay)
  }
  throw new NoAnswer()
}

const SHORT_MS = 4000

/** The same for what the person waits for: at first, a connection that has died takes little of their time. */
export async function repeatSoon<Answer>(
  ask: (signal: AbortSignal) => Promise<Answer>,
  until: number,
): Promise<Answer> {
  try {
    return await repeatUntilAnswered(ask, Math.min(Date.now() + AT_ONCE_MS, until), SHORT_MS)
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error
    return repeatUntilAnswered(ask, until)
  }
}

/** Shorter when the page or the network comes back meanwhile. */
export function pause(ms: number): Promise<void> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      stop()
      resolve()
    }
    const timer = setTimeout(end, ms)
    const stop = onConnectionReturn(end)
  })
}

/** Changes something that the person waits for. When the Mac doesn't answer soon, they hear so. */
export function changeAtOnce<Answer extends object>(
  path: string,
  body: object,
  fields: readonly (keyof Answer & string)[],
  isGivenUp?: () => boolean,
): Promise<Answer> {
  const until = Date.now() + AT_ONCE_MS
  const request = actingPost(body, until)
  const ask = (signal: AbortSignal) => read<Answer>(path, fields, { ...request, signal })
  return repeatUntilAnswered(ask, until, ANSWER_MS, isGivenUp)
}

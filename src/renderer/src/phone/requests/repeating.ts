import { jsonPost, NoAnswer, PhoneApiError, read } from './client'
import { onConnectionReturn } from './page-return'

const RECONNECT_BASE_MS = 250
const RECONNECT_MAX_MS = 5000

/** How long to wait before the retry with this number, counted from 0. */
export const reconnectDelay = (retry: number) => Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** retry)

/** The Mac knows for ten minutes what it did. The last repetition must reach it before it forgets. */
export const REMEMBERED_MS = 9 * 60_000
/** For what must not be done late: by then the person has gone on. */
export const AT_ONCE_MS = 10_000

export const newRequestId = () => crypto.randomUUID()

/**
 * Asks until the Mac answers. Whatever is asked must carry a `requestId`, so that the Mac does it once, however often it
 * hears of it.
 */
export async function repeatUntilAnswered<Answer>(
  ask: () => Promise<Answer>,
  until: number,
): Promise<Answer> {
  for (let retry = 0; ; retry++) {
    try {
      return await ask()
    } catch (error) {
      if (error instanceof PhoneApiError) throw error
      if (Date.now() + reconnectDelay(retry) > until) throw new NoAnswer()
    }
    await pause(reconnectDelay(retry))
  }
}

/** Shorter when the page or the network comes back meanwhile. */
function pause(ms: number): Promise<void> {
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
): Promise<Answer> {
  const request = jsonPost({ ...body, requestId: newRequestId() })
  return repeatUntilAnswered(() => read<Answer>(path, fields, request), Date.now() + AT_ONCE_MS)
}

/** Work that can stop after each of its steps, so that nobody else waits for the whole of it. */
export type Steps<Result> = Generator<void, Result>

/** Does all the steps that are left, now. */
export function finish<Result>(work: Steps<Result>): Result {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
  }
}

/** Does one step at a turn of the event loop. */
export async function finishGently<Result>(work: Steps<Result>): Promise<Result> {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
    await new Promise(resolve => setImmediate(resolve))
  }
}

/** Hands out one item at a turn of the event loop. */
export async function* gently<Item>(items: Iterable<Item>): AsyncGenerator<Item> {
  for (const item of items) {
    yield item
    await new Promise(resolve => setImmediate(resolve))
  }
}

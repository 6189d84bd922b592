/** The longest that another task of the event loop would have waited during some work, in milliseconds. */
export async function longestPause(work: () => Promise<unknown>): Promise<number> {
  let longest = 0
  let last = performance.now()
  const look = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  const timer = setInterval(look, 0)
  try {
    await work()
  } finally {
    clearInterval(timer)
  }
  look()
  return longest
}

const PATIENCE_MS = 3000

/** Paths that are still looked at though nobody waits any more. */
const silent = new Set<string>()

/** How many of the few threads that read files hang. */
export const hangingLooks = () => silent.size

/** Whether a look at the path hangs, as another one would. */
export const isSilent = (path: string) => silent.has(path)

/** What a look at a path finds; null when there is no answer, as from a network folder that is gone. */
export async function inTime<Found>(path: string, look: () => Promise<Found>): Promise<Found | null> {
  if (silent.has(path)) return null
  const found = look()
  let timer: NodeJS.Timeout | undefined
  const tooLate = new Promise<null>(resolve => {
    timer = setTimeout(() => {
      silent.add(path)
      const answered = () => void silent.delete(path)
      found.then(answered, answered)
      resolve(null)
    }, PATIENCE_MS)
  })
  try {
    return await Promise.race([found, tooLate])
  } finally {
    clearTimeout(timer)
  }
}

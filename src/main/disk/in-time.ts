import { runWithLimits } from '../programs/limited-run'

const PATIENCE_MS = 3000
/** A disk that is there answers sooner. */
const SLOW_MS = 100
/** Node.js reads all files with four threads, and a look that hangs keeps one of them. */
const MOST_SLOW = 2

/** Paths that are still looked at though nobody waits any more. */
const silent = new Set<string>()
let slowLooks = 0

/** Tells a person why nothing comes of a path. */
export const silentWords = (path: string) => `${path} does not answer. Its disk may be gone.`

/** What a look at a path finds; null when there is no answer, as from a network folder that is gone. */
export async function inTime<Found>(path: string, look: () => Promise<Found>): Promise<Found | null> {
  if (silent.has(path) || (slowLooks >= MOST_SLOW && !(await answersProgram(path)))) return null
  const found = look()
  let isSlow = false
  const slow = setTimeout(() => {
    isSlow = true
    slowLooks++
  }, SLOW_MS)
  const answered = () => {
    clearTimeout(slow)
    if (isSlow) slowLooks--
    silent.delete(path)
  }
  found.then(answered, answered)
  let timer: NodeJS.Timeout | undefined
  const tooLate = new Promise<null>(resolve => {
    timer = setTimeout(() => {
      silent.add(path)
      resolve(null)
    }, PATIENCE_MS)
  })
  try {
    return await Promise.race([found, tooLate])
  } finally {
    clearTimeout(timer)
  }
}

/** Lets a program look first, which may hang without holding anything up. */
async function answersProgram(path: string): Promise<boolean> {
  const call = { program: '/bin/sh', args: ['-c', '[ -e "$0" ]', path] }
  return (await runWithLimits(call, { timeoutMs: PATIENCE_MS })).stoppedBy === null
}

import { type SimpleGit, simpleGit } from 'simple-git'

/** For how long somebody waits for what git knows. */
const PATIENCE_MS = 3000

/**
 * Asks git about a folder, and fails when it hangs. On a network folder that is gone it can't even be ended: then
 * nobody waits for its end either.
 */
export async function askGit<Answer>(
  folder: string,
  ask: (git: SimpleGit) => Promise<Answer>,
): Promise<Answer> {
  const end = new AbortController()
  let timer: NodeJS.Timeout | undefined
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      reject(new Error(`git did not answer within ${PATIENCE_MS / 1000} seconds`))
      end.abort()
    }, PATIENCE_MS)
  })
  try {
    return await Promise.race([ask(simpleGit(folder, { abort: end.signal })), tooLate])
  } finally {
    clearTimeout(timer)
  }
}

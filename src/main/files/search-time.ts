import { runWithLimits } from '../programs/limited-run'

/** A disk that is gone would keep a search waiting for ever. What was found by then counts. */
const PATIENCE_MS = 10_000

/** How long one search may still take, with all that it runs. */
export class SearchTime {
  private readonly end = performance.now() + PATIENCE_MS
  /** Something didn't answer by then, and there may be more to find. */
  isCutShort = false

  get leftMs(): number {
    return Math.max(1, this.end - performance.now())
  }
}

/** It enters the folder by itself: no other program could start while one hangs there. */
const IN_FOLDER = 'cd -- "$0" && exec "$@"'
/** What a shell ends with when it finds no such program. */
const NOT_FOUND = 127

/** Runs a program there until `take` answers that this is enough. Answers whether there is such a program. */
export async function runInFolder(
  folder: string,
  command: readonly string[],
  take: (chunk: Buffer) => boolean,
  time: SearchTime,
  signal?: AbortSignal,
): Promise<boolean> {
  // The person's own options could change what is searched, and how it is told.
  const env = { ...process.env, RIPGREP_CONFIG_PATH: '' }
  const limits = {
    timeoutMs: time.leftMs,
    signal,
    take: (chunk: Buffer) => (take(chunk) ? ('enough' as const) : ('more' as const)),
  }
  try {
    const call = { program: '/bin/sh', args: ['-c', IN_FOLDER, folder, ...command], env }
    const { status, stoppedBy } = await runWithLimits(call, limits)
    if (stoppedBy === 'time') time.isCutShort = true
    return status !== NOT_FOUND
  } catch (error) {
    // The system has a word for why a program can't be started, such as for a text that is too long for it.
    if ((error as NodeJS.ErrnoException).code) return false
    throw error
  }
}

import { createRequire } from 'node:module'
import { runWithLimits } from '../programs/limited-run'

const SYSTEM = { program: 'rg', method: 'ripgrep (system)' }

/** Ours, or one that the person has installed. */
function findPrograms(): { program: string; method: string }[] {
  try {
    const packageName = `@vscode/ripgrep-${process.platform}-${process.arch}`
    const program = createRequire(import.meta.url).resolve(`${packageName}/bin/rg`)
    return [{ program, method: 'ripgrep' }, SYSTEM]
  } catch {
    // There is none for this kind of computer.
    return [SYSTEM]
  }
}

const PROGRAMS = findPrograms()

/** A disk that is gone would keep it waiting for ever. What was found by then counts. */
const PATIENCE_MS = 10_000

/** It enters the folder by itself: no other program could start while one hangs there. */
const IN_FOLDER = 'cd -- "$0" && exec "$@"'
/** What a shell ends with when it finds no such program. */
const NOT_FOUND = 127

/**
 * Runs ripgrep in a folder and hands on what it prints, piece by piece. It ends once `take` answers that this is enough.
 * Answers which program it was; null when there is none.
 */
export async function runRipgrep(
  folder: string,
  args: readonly string[],
  take: (chunk: Buffer) => boolean,
  signal?: AbortSignal,
): Promise<string | null> {
  for (const { program, method } of PROGRAMS) {
    if (await run(program, folder, args, take, signal)) return method
  }
  return null
}

async function run(
  program: string,
  folder: string,
  args: readonly string[],
  take: (chunk: Buffer) => boolean,
  signal?: AbortSignal,
): Promise<boolean> {
  // The person's own options could change what is searched, and how it is told.
  const env = { ...process.env, RIPGREP_CONFIG_PATH: '' }
  const limits = {
    timeoutMs: PATIENCE_MS,
    signal,
    take: (chunk: Buffer) => (take(chunk) ? ('enough' as const) : ('more' as const)),
  }
  const call = { program: '/bin/sh', args: ['-c', IN_FOLDER, folder, program, ...args], env }
  try {
    return (await runWithLimits(call, limits)).status !== NOT_FOUND
  } catch (error) {
    // The system has a word for why a program can't be started, such as for a text that is too long for it.
    if ((error as NodeJS.ErrnoException).code) return false
    throw error
  }
}

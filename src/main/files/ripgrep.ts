import { createRequire } from 'node:module'
import { runInFolder, type SearchTime } from './search-time'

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

/**
 * Runs ripgrep in a folder and hands on what it prints, piece by piece. It ends once `take` answers that this is enough.
 * Answers which program it was; null when there is none.
 */
export async function runRipgrep(
  folder: string,
  args: readonly string[],
  take: (chunk: Buffer) => boolean,
  time: SearchTime,
  signal?: AbortSignal,
): Promise<string | null> {
  for (const { program, method } of PROGRAMS) {
    if (await runInFolder(folder, [program, ...args], take, time, signal)) return method
  }
  return null
}

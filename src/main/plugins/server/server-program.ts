import { createRequire } from 'node:module'
import { join } from 'node:path'
import { nodeProgram } from '../../programs/node-program'
import type { ProgramCall } from '../../programs/program'

/** Runs TypeScript, which not every Node.js does by itself. */
const TYPESCRIPT_RUNNER = join(
  createRequire(import.meta.url).resolve('jiti/package.json'),
  '../lib/jiti-cli.mjs',
)

/** How a plugin's server is run: as any other program of the person's, in the plugin's folder. */
export function serverProgram(entry: string, folder: string, env: NodeJS.ProcessEnv): ProgramCall {
  const isTypeScript = /\.[mc]?ts$/.test(entry)
  return {
    program: nodeProgram(),
    args: isTypeScript ? [TYPESCRIPT_RUNNER, entry] : [entry],
    cwd: folder,
    // The runner would keep what it has compiled among the plugin's files.
    env: { ...env, JITI_FS_CACHE: 'false' },
    isTied: true,
  }
}

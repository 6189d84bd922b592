import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'

/** Programs that are named like the agents' own. */
export const STAND_INS = fileURLToPath(new URL('./agents/bin', import.meta.url))

/**
 * For the start files of shells, which then find the stand-ins first. These need the Node.js that runs the tests: the packages
 * were compiled for it, and the person's own shells may find another.
 */
export const PATH_WITH_STAND_INS = `PATH="${STAND_INS}:${dirname(process.execPath)}:$PATH"`

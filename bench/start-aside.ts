import { fileURLToPath } from 'node:url'
import { startProgramsAside } from '../src/main/programs/start-program'

/** From now on, programs start as they do in the application. */
export const startAside = () =>
  startProgramsAside(fileURLToPath(new URL('../dist/main/starter.js', import.meta.url)))

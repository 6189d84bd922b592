import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** The application's picture as a data URL; none when it cannot be read. */
export function readLogo(resourcesFolder: string): string | undefined {
  try {
    const picture = readFileSync(join(resourcesFolder, 'renderer', 'icon.svg'))
    return `data:image/svg+xml;base64,${picture.toString('base64')}`
  } catch {
    return undefined
  }
}

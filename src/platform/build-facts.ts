import { readFileSync } from 'node:fs'
import { join } from 'node:path'

export interface BuildFacts {
  name: string
  version: string
  /** True for the build that people install: packaging writes it into the package.json that it ships. */
  isPackaged: boolean
  /** Public key (PEM) that updates must be signed for; a build without one never updates itself. */
  updateKey?: string
}

/** What the package.json above the built files says about this build. */
export function readBuildFacts(resourcesFolder: string): BuildFacts {
  const { productName, version, packaged, updateKey } = JSON.parse(
    readFileSync(join(resourcesFolder, '..', 'package.json'), 'utf8'),
  )
  return { name: productName, version, isPackaged: packaged === true, updateKey }
}

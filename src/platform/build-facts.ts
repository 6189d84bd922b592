import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FeedbackBuild } from '../shared/feedback/relay'

export interface BuildFacts {
  name: string
  version: string
  /** True for the build that people install: packaging writes it into the package.json that it ships. */
  isPackaged: boolean
  /** Tells two builds of one version apart; empty when that can't be told. */
  builtFrom: string
  /** Public key (PEM) that updates must be signed for; a build without one never updates itself. */
  updateKey?: string
  feedback?: FeedbackBuild
}

/**
 * What the package.json above the built files says about this build. `ORVANE_FEEDBACK` names what a development build
 * knows of the service for feedback.
 */
export function readBuildFacts(resourcesFolder: string, env: NodeJS.ProcessEnv): BuildFacts {
  const { productName, version, packaged, updateKey, feedback } = readJson(
    join(resourcesFolder, '..', 'package.json'),
  )
  const isPackaged = packaged === true
  const ownFeedback = !isPackaged && env['ORVANE_FEEDBACK'] ? readJson(env['ORVANE_FEEDBACK']) : feedback
  const builtFrom = readBuiltFrom(resourcesFolder)
  return { name: productName, version, isPackaged, builtFrom, updateKey, feedback: ownFeedback }
}

/** Each built folder names the state of the sources that it was built from. */
function readBuiltFrom(resourcesFolder: string): string {
  const digest = createHash('sha256')
  try {
    for (const part of ['main', 'platform', 'renderer']) {
      digest.update(readFileSync(join(resourcesFolder, part, '.built-from')))
    }
    return digest.digest('hex').slice(0, 16)
  } catch {
    return ''
  }
}

const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'))

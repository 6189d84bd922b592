import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT, Refusal, runTool } from '../project.mjs'
import { ensureNotices } from './notices.mjs'

const TARGETS = [
  {
    folder: 'renderer',
    config: 'vite.config.ts',
    sources: ['src/renderer', 'src/bridge', 'src/shared', 'tellwick', 'scripts/set-up/notices.mjs'],
  },
  {
    folder: 'main',
    config: 'vite.main.config.ts',
    sources: ['src/main', 'src/platform', 'src/bridge', 'src/shared'],
  },
  {
    folder: 'platform',
    config: 'vite.page-scripts.config.ts',
    sources: ['src/platform', 'src/shared'],
  },
]
/** Lies in each built folder and names the state of the sources that it was built from. */
const BUILT_FROM = '.built-from'

/** Builds what changed since the last build into dist/. */
export async function ensureBuild() {
  const stale = TARGETS.map(target => ({
    ...target,
    state: stateOf(PROJECT, [...target.sources, target.config, 'package.json', 'package-lock.json']),
  })).filter(({ folder, state }) => readIfThere(join(PROJECT, 'dist', folder, BUILT_FROM)) !== state)
  if (stale.length === 0) return ensureNotices(false)

  console.log('Building…')
  const built = await Promise.all(stale.map(build))
  if (!built.every(Boolean)) throw new Refusal('The build failed; the reason is above.')
  ensureNotices(true)
}

async function build({ folder, config, state }) {
  const place = join(PROJECT, 'dist', folder)
  const fresh = `${place}.${process.pid}`
  const options = ['--config', config, '--outDir', fresh, '--logLevel', 'warn']
  try {
    if ((await runTool('vite/bin/vite.js', ['build', ...options])) !== 0) return false
    writeFileSync(join(fresh, BUILT_FROM), state)
    putInPlace(fresh, place)
    return true
  } finally {
    rmSync(fresh, { recursive: true, force: true })
  }
}

/** One rename, so that an application that runs from the old folder, or another build, never sees half of it. */
function putInPlace(fresh, place) {
  const old = `${fresh}.old`
  for (;;) {
    try {
      return renameSync(fresh, place)
    } catch (error) {
      if (error.code !== 'ENOTEMPTY' && error.code !== 'EEXIST') throw error
    }
    try {
      renameSync(place, old)
    } catch (error) {
      if (error.code !== 'ENOENT') throw error
    }
    rmSync(old, { recursive: true, force: true })
  }
}

/** A digest of the files' names and contents. Times would not do: git sets them to the moment of a checkout. */
export function stateOf(root, paths) {
  const digest = createHash('sha256')
  for (const path of paths.flatMap(path => filesUnder(root, path))) {
    const content = readFileSync(join(root, path))
    digest.update(`${path}\0${content.length}\0`).update(content)
  }
  return digest.digest('hex')
}

function filesUnder(root, path) {
  if (!existsSync(join(root, path))) return []
  if (statSync(join(root, path)).isFile()) return [path]
  return readdirSync(join(root, path))
    .filter(name => name !== 'node_modules' && !/\.test\.tsx?$/.test(name))
    .sort()
    .flatMap(name => filesUnder(root, join(path, name)))
}

function readIfThere(file) {
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined
}

import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT, Refusal, readJson, run, runNpm } from '../project.mjs'
import { COMPILED, compile, isCompiled } from './compiled.mjs'
import { installDebianPackages } from './debian.mjs'
import { prepareTerminals } from './terminals.mjs'

const INSTALLED = 'node_modules/.package-lock.json'
/** Compiled packages fit one version of Node.js's binary interface and one kind of processor; this file says which. */
const COMPILED_FOR = join(PROJECT, 'node_modules/.compiled-for')

export async function ensurePackages(onInstall) {
  if (!packagesAreCurrent()) {
    await ensureCompiler()
    console.log('Installing packages…')
    onInstall()
    const failure = await runNpm('ci', '--no-audit', '--no-fund')
    if (failure) {
      if (process.platform === 'darwin' && (await run('xcode-select', ['-p'], { stdio: 'ignore' })) !== 0) {
        throw new Refusal(
          'Some packages are compiled on this machine: run xcode-select --install, then start again.',
        )
      }
      throw new Refusal(`The packages could not be installed: ${failure}`)
    }
  }
  noteCompiledFor(`${process.versions.modules} ${process.arch}`)
  await prepareTerminals()
  for (const name of Object.keys(COMPILED)) {
    if (isCompiled(name)) continue
    await ensureCompiler()
    await compile(name)
  }
}

/** Whoever reads the file finds a version in it, never an empty one: that would have the packages installed anew. */
function noteCompiledFor(version) {
  if (existsSync(COMPILED_FOR) && readFileSync(COMPILED_FOR, 'utf8') === version) return
  const fresh = `${COMPILED_FOR}.${process.pid}`
  writeFileSync(fresh, version)
  renameSync(fresh, COMPILED_FOR)
}

function packagesAreCurrent() {
  if (!existsSync(join(PROJECT, INSTALLED))) return false
  if (existsSync(COMPILED_FOR) && !fitsThisNode(readFileSync(COMPILED_FOR, 'utf8'))) return false
  return holdsLockedPackages(readJson(INSTALLED).packages, readJson('package-lock.json').packages)
}

/** Earlier versions noted no processor. */
export function fitsThisNode(compiledFor, { versions, arch } = process) {
  const [modules, processor = arch] = compiledFor.split(' ')
  return modules === versions.modules && processor === arch
}

/** Whether exactly the locked packages are installed; optional ones are missing on other systems. */
export function holdsLockedPackages(installed, locked) {
  const fits = path => installed[path]?.version === locked[path]?.version
  return (
    Object.keys(installed).every(fits) &&
    Object.keys(locked).every(
      path => path === '' || fits(path) || (locked[path].optional && !installed[path]),
    )
  )
}

/** On Linux some packages are compiled while they are installed. */
async function ensureCompiler() {
  if (process.platform !== 'linux') return
  const missing = []
  for (const tool of ['python3', 'make', 'g++']) {
    const status = await run('sh', ['-c', `command -v ${tool}`], { stdio: 'ignore' })
    if (status !== 0) missing.push(tool)
  }
  if (missing.length === 0 || (await installDebianPackages(...missing))) return
  throw new Refusal(`Some packages are compiled on this machine: install ${missing.join(', ')}.`)
}

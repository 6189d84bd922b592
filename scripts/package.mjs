import { execFileSync } from 'node:child_process'
import { createHash, createPublicKey } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { main, nodeLicense, PROJECT, Refusal, readJson, run, runtimePackages } from './project.mjs'
import { setUp } from './set-up/index.mjs'

const SYSTEM = `${process.platform}-${process.arch}`
const { values: options, positionals } = parseArgs({
  // For a test: nobody else gets the archive.
  options: { 'only-here': { type: 'boolean' } },
  allowPositionals: true,
})
const RELEASE = resolve(positionals[0] ?? join(PROJECT, 'release'))

await main(async () => {
  const { name, productName, type, version: sourceVersion } = readJson('package.json')
  const version = options['only-here'] ? sourceVersion : releaseVersion(sourceVersion)
  if (!options['only-here']) refuseBoundRuntime()
  const key = signingKey()
  const feedback = feedbackService()
  await setUp({ withBrowser: false })

  mkdirSync(RELEASE, { recursive: true })
  // An Orvane may lie unpacked beside the archives, and run.
  const packing = mkdtempSync(join(RELEASE, 'packing-'))
  try {
    // What the application knows its own build by.
    const facts = { name, productName, version, type, packaged: true, updateKey: key?.public, feedback }
    makeApplication(join(packing, 'orvane'), facts)
    const archive = `${name}-${version}-${SYSTEM}.tar.gz`
    if ((await run('tar', ['-czf', join(RELEASE, archive), 'orvane'], { cwd: packing })) !== 0) return 1
    console.log(`Packaged ${join(RELEASE, archive)}`)
    if (key) await announce(version, archive, key.private)
    else console.log('ORVANE_UPDATE_KEY names no signing key: this build will not update itself.')
    return 0
  } finally {
    rmSync(packing, { recursive: true, force: true })
  }
})

/** The installed application: one folder that runs from anywhere. */
function makeApplication(folder, facts) {
  cpSync(join(PROJECT, 'dist'), join(folder, 'dist'), { recursive: true })
  copyGuides(folder)
  copyPackages(folder)
  copyRuntime(folder)
  noteNeededSystem(folder)
  cpSync(join(PROJECT, 'scripts/launcher.sh'), join(folder, 'orvane'))
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify(facts, null, 2)}\n`)
  listFiles(folder)
}

/** The last number counts the commits, so that each release has a version of its own, and a later one a higher. */
function releaseVersion(sourceVersion) {
  const git = (...args) => execFileSync('git', args, { cwd: PROJECT, encoding: 'utf8' }).trim()
  try {
    // The sources may lie unpacked inside another repository.
    if (git('rev-parse', '--show-prefix')) throw new Error('This is no repository of its own')
  } catch {
    throw new Refusal(
      'Releases are numbered by their commits: run this in a clone of the repository, with git.',
    )
  }
  if (git('rev-parse', '--is-shallow-repository') === 'true') {
    throw new Refusal(
      'Releases are numbered by their commits, and this clone has only the last ones: run git fetch --unshallow first.',
    )
  }
  return sourceVersion.replace(/\d+$/, git('rev-list', '--count', 'HEAD'))
}

/** The maker's Ed25519 key. Its public half ships with the build, which accepts only updates signed with it. */
function signingKey() {
  const file = process.env.ORVANE_UPDATE_KEY
  if (!file) return undefined
  if (!existsSync(file)) throw new Refusal(`ORVANE_UPDATE_KEY names no file: ${file}`)
  const key = readFileSync(file, 'utf8')
  return { private: key, public: createPublicKey(key).export({ type: 'spki', format: 'pem' }) }
}

/** What the build knows of the service that takes testers' reports; without it, nobody is offered to write any. */
function feedbackService() {
  const file = process.env.ORVANE_FEEDBACK
  if (!file) return undefined
  if (!existsSync(file)) throw new Refusal(`ORVANE_FEEDBACK names no file: ${file}`)
  return JSON.parse(readFileSync(file, 'utf8'))
}

/** Adds the archive to the feed document that installed applications read. */
async function announce(version, archive, privateKey) {
  const { runnerImport } = await import('vite')
  const { module: feed } = await runnerImport(join(PROJECT, 'src/platform/release-feed.ts'))
  const file = join(RELEASE, 'feed.json')
  const before = existsSync(file) ? feed.parseRelease(JSON.parse(readFileSync(file, 'utf8'))) : undefined
  const content = readFileSync(join(RELEASE, archive))
  const sha256 = createHash('sha256').update(content).digest('hex')
  const release = {
    version,
    archives: {
      ...(before?.version === version && before.archives),
      [SYSTEM]: {
        url: archive,
        size: content.length,
        sha256,
        signature: feed.signArchive(version, SYSTEM, sha256, privateKey),
      },
    },
  }
  writeFileSync(file, `${JSON.stringify(release, null, 2)}\n`)
  console.log(`Announced it in ${file}`)
}

/** What people and their agents are taught the control API with. */
function copyGuides(folder) {
  for (const guide of ['skills', 'docs/control-api.md']) {
    cpSync(join(PROJECT, guide), join(folder, guide), { recursive: true })
  }
}

/** The packages that the main process loads, already compiled for this system. */
function copyPackages(folder) {
  for (const path of runtimePackages()) {
    const from = join(PROJECT, path)
    const isCompiled = existsSync(join(from, 'binding.gyp'))
    cpSync(from, join(folder, path), {
      recursive: true,
      filter: file => !isCompiled || isNeededToRun(relative(from, file)),
    })
  }
}

/** Of a compiled package, neither its sources nor its programs for other systems. */
function isNeededToRun(path) {
  if (path.startsWith('prebuilds/')) return path.startsWith(`prebuilds/${SYSTEM}`)
  return !/^(deps|src|third_party)$|^build\/Release\/(\.deps|obj)|\.a$/.test(path)
}

/** Neither a Node.js that starts on this machine only, nor one without its license, may be passed on. */
function refuseBoundRuntime() {
  const { variables } = process.config
  if (Object.keys(variables).some(name => /^node_shared/.test(name) && variables[name] === true)) {
    throw new Refusal(
      'This Node.js needs libraries of this machine, and the archive would start nowhere else: run this with one from nodejs.org.',
    )
  }
  if (nodeLicense()) return
  throw new Refusal(
    `Node.js may only be passed on with its license, and ${process.execPath} came without. One from nodejs.org has it.`,
  )
}

/** The compiled packages fit the Node.js that they were compiled for, so it goes with them. */
function copyRuntime(folder) {
  cpSync(realpathSync(process.execPath), join(folder, 'runtime/node'))
  const license = nodeLicense()
  if (license) cpSync(license, join(folder, 'runtime/LICENSE'))
}

/** Programs run where the system's C library is at least as new as what they were compiled with. The launcher looks. */
function noteNeededSystem(folder) {
  if (process.platform !== 'linux') return
  const programs = readdirSync(folder, { recursive: true }).filter(path =>
    /\.node$|^runtime\/node$/.test(path),
  )
  const needed = programs
    .flatMap(path => readFileSync(join(folder, path), 'latin1').match(/GLIBC_2\.\d+/g) ?? [])
    .map(version => Number(version.slice('GLIBC_2.'.length)))
  const glibc = `2.${Math.max(...needed)}`
  writeFileSync(join(folder, 'runtime/glibc'), `${glibc}\n`)
  console.log(`The package runs on systems with glibc ${glibc} or later.`)
}

/** All else that lies in the folder later belongs to the person, and outlives updates. */
function listFiles(folder) {
  const list = 'runtime/files'
  writeFileSync(join(folder, list), '')
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(
    entry => !entry.isDirectory(),
  )
  const paths = files.map(({ parentPath, name }) => relative(folder, join(parentPath, name)))
  writeFileSync(join(folder, list), `${paths.join('\n')}\n`)
}

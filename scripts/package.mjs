import { execFileSync } from 'node:child_process'
import { createHash, createPublicKey } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { main, nodeLicense, PROJECT, Refusal, readJson, run, runtimePackages } from './project.mjs'
import { setUp } from './set-up/index.mjs'

const SYSTEM = `${process.platform}-${process.arch}`
const RELEASE = resolve(process.argv[2] ?? join(PROJECT, 'release'))
/** The installed application: one folder that runs from anywhere. */
const APPLICATION = join(RELEASE, 'orvane')
await main(async () => {
  await setUp()
  const { name, productName, type } = readJson('package.json')
  const version = releaseVersion()
  const key = signingKey()

  rmSync(APPLICATION, { recursive: true, force: true })
  mkdirSync(APPLICATION, { recursive: true })
  cpSync(join(PROJECT, 'dist'), join(APPLICATION, 'dist'), { recursive: true })
  copyGuides()
  copyPackages()
  copyRuntime()
  noteNeededSystem()
  cpSync(join(PROJECT, 'scripts/launcher.sh'), join(APPLICATION, 'orvane'))
  // What the application knows its own build by.
  const facts = {
    name,
    productName,
    version,
    type,
    packaged: true,
    updateKey: key?.public,
    feedback: feedbackService(),
  }
  writeFileSync(join(APPLICATION, 'package.json'), `${JSON.stringify(facts, null, 2)}\n`)

  const archive = `${name}-${version}-${SYSTEM}.tar.gz`
  if ((await run('tar', ['-czf', archive, 'orvane'], { cwd: RELEASE })) !== 0) return 1
  rmSync(APPLICATION, { recursive: true })
  console.log(`Packaged ${join(RELEASE, archive)}`)
  if (key) await announce(version, archive, key.private)
  else console.log('ORVANE_UPDATE_KEY names no signing key: this build will not update itself.')
  return 0
})

/** The last number counts the commits, so that each release has a version of its own, and a later one a higher. */
function releaseVersion() {
  const commits = execFileSync('git', ['rev-list', '--count', 'HEAD'], { cwd: PROJECT, encoding: 'utf8' })
  return readJson('package.json').version.replace(/\d+$/, commits.trim())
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
function copyGuides() {
  for (const guide of ['skills', 'docs/control-api.md']) {
    cpSync(join(PROJECT, guide), join(APPLICATION, guide), { recursive: true })
  }
}

/** The packages that the main process loads, already compiled for this system. */
function copyPackages() {
  for (const path of runtimePackages()) {
    const from = join(PROJECT, path)
    const isCompiled = existsSync(join(from, 'binding.gyp'))
    cpSync(from, join(APPLICATION, path), {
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

/** The compiled packages fit the Node.js that they were compiled for, so it goes with them. */
function copyRuntime() {
  const { variables } = process.config
  if (Object.keys(variables).some(name => /^node_shared/.test(name) && variables[name] === true)) {
    console.log(
      'This Node.js needs libraries of this machine, and so will the package. One from nodejs.org does not.',
    )
  }
  const node = realpathSync(process.execPath)
  cpSync(node, join(APPLICATION, 'runtime/node'))
  const license = nodeLicense()
  if (!license) {
    throw new Refusal(
      `Node.js may only be passed on with its license, and ${node} came without. One from nodejs.org has it.`,
    )
  }
  cpSync(license, join(APPLICATION, 'runtime/LICENSE'))
}

/** Programs run where the system's C library is at least as new as what they were compiled with. The launcher looks. */
function noteNeededSystem() {
  if (process.platform !== 'linux') return
  const programs = readdirSync(APPLICATION, { recursive: true }).filter(path =>
    /\.node$|^runtime\/node$/.test(path),
  )
  const needed = programs
    .flatMap(path => readFileSync(join(APPLICATION, path), 'latin1').match(/GLIBC_2\.\d+/g) ?? [])
    .map(version => Number(version.slice('GLIBC_2.'.length)))
  const glibc = `2.${Math.max(...needed)}`
  writeFileSync(join(APPLICATION, 'runtime/glibc'), `${glibc}\n`)
  console.log(`The package runs on systems with glibc ${glibc} or later.`)
}

/*
 * Runs the updater against a real HTTP server on the loopback address, with real `tar` and `gzip`
 * and a temporary folder that holds version 1. `publish` builds and signs an archive and puts it
 * into `served` together with its feed; `startUpdater` makes an updater that reads this feed and
 * records its events in `heard`. Folder and server are made anew for each test. A typical test
 * publishes first, spoils `served` if it wants a failure, and then checks, downloads and installs
 * in that order.
 */
import { execFileSync, spawn } from 'node:child_process'
import { createHash, generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Release, signArchive } from './release-feed'
import { updateFailure } from './update-failure'
import { Updater } from './updater'

const newKeys = () =>
  generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
/**
 * One pair serves the whole run: `publish` signs with the private key unless told otherwise, and
 * `startUpdater` passes on the public one.
 */
const keys = newKeys()

let folder: string
let installation: string
let server: Server
/**
 * Bodies by request path, looked up when a request comes in, so a test can swap an answer after
 * `publish`. A path that is absent or undefined gets a 404.
 */
let served: Record<string, Buffer | string | undefined>

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'updater-'))
  installation = join(folder, 'orvane')
  mkdirSync(installation)
  // `dist/old.js` belongs to version 1 alone. If an update left it behind, `ownFiles` would report
  // it, because the new list doesn't name it.
  unpackInto(installation, { orvane: '#!/bin/sh\n# 1', 'dist/old.js': '' })
  served = {}
  server = createServer((request, response) => {
    const body = served[request.url!]
    response.writeHead(body === undefined ? 404 : 200).end(body)
  })
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

/** A version as its archive brings it, with the list of its files. */
function unpackInto(place: string, files: Record<string, string>): void {
  // The list names itself too and ends with a line break, as in
  // "orvane\ndist/old.js\nruntime/files\n".
  const all = { ...files, 'runtime/files': [...Object.keys(files), 'runtime/files', ''].join('\n') }
  writeFiles(place, all)
  // Files are written without the right to execute, but the updater runs the unpacked program with
  // `--version` before it accepts a download. `tar` carries the mode along.
  chmodSync(join(place, 'orvane'), 0o755)
}

function writeFiles(place: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(place, path)), { recursive: true })
    writeFileSync(join(place, path), text)
  }
}

/**
 * Replaces everything served before. The options spoil one thing each: `signedAs` signs another
 * version than the feed names, `signedBy` uses another key, and `program` changes what the updater
 * runs. The `built` folder stays, which is why tests find it beside the installation.
 */
function publish(
  version: string,
  { signedAs = version, signedBy = keys.privateKey, program = `#!/bin/sh\n# ${version}` } = {},
): Release {
  const built = join(folder, 'built', 'orvane')
  unpackInto(built, { orvane: program, 'docs/guide.md': 'guide', filling: 'a'.repeat(300_000) })
  const archive = execFileSync('tar', ['-c', '-C', join(folder, 'built'), 'orvane'])
  const gzipped = execFileSync('gzip', ['-1'], { input: archive })
  const sha256 = createHash('sha256').update(gzipped).digest('hex')
  const signature = signArchive(signedAs, 'test-system', sha256, signedBy)
  // The archive's address is relative to the feed's, so "files/new.tar.gz" becomes
  // "/releases/files/new.tar.gz".
  const release: Release = {
    version,
    archives: { 'test-system': { url: 'files/new.tar.gz', size: gzipped.length, sha256, signature } },
  }
  served = { '/releases/feed.json': JSON.stringify(release), '/releases/files/new.tar.gz': gzipped }
  return release
}

function startUpdater() {
  const notify = vi.fn()
  const updater = new Updater({
    version: '1',
    feedAddress: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases/feed.json`,
    publicKey: keys.publicKey,
    installation,
    system: 'test-system',
    quit: () => {},
    notify,
  })
  const heard: string[] = []
  updater.on('checking', () => heard.push('checking'))
  updater.on('available', version => heard.push(`available ${version}`))
  updater.on('not-available', version => heard.push(`not-available ${version}`))
  updater.on('progress', percent => heard.push(`progress ${Math.round(percent)}`))
  updater.on('downloaded', version => heard.push(`downloaded ${version}`))
  // An EventEmitter throws an `error` that nobody listens to, which would let a failed
  // installation escape from `installDownloaded`.
  updater.on('error', error => heard.push(`error ${error.message}`))
  return { updater, heard, notify }
}
/**
 * Reads the version out of the program's text: "#!/bin/sh\n# 2" becomes "version 2".
 */
const installed = () => readFileSync(join(installation, 'orvane'), 'utf8').replace('#!/bin/sh\n#', 'version')

test('a signed update is downloaded when asked and installed when the application ends', async () => {
  publish('2')
  const { updater, heard, notify } = startUpdater()
  await updater.checkForUpdatesAndNotify()
  expect(heard).toEqual(['checking', 'available 2'])
  // Nothing is downloaded yet, so this must change nothing, even though an update was found.
  updater.installDownloaded()
  expect(installed()).toBe('version 1')
  expect(notify).not.toHaveBeenCalled()

  await updater.downloadUpdate()
  // Only the end is compared, because the number of progress events before it depends on how the
  // body is split into chunks.
  expect(heard.slice(-2)).toEqual(['progress 100', 'downloaded 2'])
  expect(notify).toHaveBeenCalledOnce()
  expect(installed()).toBe('version 1')
  updater.installDownloaded()
  expect(installed()).toBe('version 2')
  expect(readdirSync(folder).sort()).toEqual(['built', 'orvane'])
})

test('a download that the end of the application cuts off leaves nothing behind', async () => {
  publish('2')
  const { updater } = startUpdater()
  await updater.checkForUpdates()
  // Listens before the download starts, so that the first event can't be missed.
  const progress = new Promise(resolve => updater.once('progress', resolve))
  const download = updater.downloadUpdate()
  await progress
  // The download is still pending and no version is marked as downloaded, so this only removes the
  // staging folder. The download then fails on what it no longer finds there.
  updater.installDownloaded()
  await expect(download).rejects.toThrow()
  expect(readdirSync(folder).sort()).toEqual(['built', 'orvane'])
  expect(installed()).toBe('version 1')
})

/**
 * `dist/own.js` lies in a folder that version 1 brought, and `docs/guide.md` has the name of a
 * file that version 2 brings.
 */
const OWN = {
  'backup.sh': 'mine',
  'notes/today.md': 'mine',
  'dist/own.js': 'mine',
  'docs/guide.md': 'mine',
}
/** All files below the installation, but for those that its archive brought. */
function ownFiles(): Record<string, string> {
  const brought = readFileSync(join(installation, 'runtime/files'), 'utf8').split('\n')
  const files = readdirSync(installation, { recursive: true, withFileTypes: true }).filter(
    entry => !entry.isDirectory(),
  )
  const paths = files.map(({ parentPath, name }) => relative(installation, join(parentPath, name)))
  const own = paths.filter(path => !brought.includes(path))
  return Object.fromEntries(own.map(path => [path, readFileSync(join(installation, path), 'utf8')]))
}

test('what a person keeps in the folder outlives an update, also one that was killed halfway', async () => {
  const kept = {
    'backup.sh': 'mine',
    'notes/today.md': 'mine',
    'dist/own.js': 'mine',
    // The new version has a file of this name.
    'docs/guide.md.previous': 'mine',
  }
  writeFiles(installation, OWN)
  publish('2')
  const { updater } = startUpdater()
  await updater.checkForUpdates()
  await updater.downloadUpdate()
  updater.installDownloaded()
  expect(installed()).toBe('version 2')
  expect(ownFiles()).toEqual(kept)

  // The old version was set aside, and partly removed.
  const previous = `${installation}.previous`
  // The listed round must come first, since the second one starts from what it restored and loses
  // files. Without the list of the old version, only what lies outside `dist` and `docs`, folders
  // that the new version has as well, is expected back.
  for (const isListed of [true, false]) {
    renameSync(installation, previous)
    unpackInto(installation, { orvane: '#!/bin/sh\n# 3', 'docs/new.md': '', 'dist/new.js': '' })
    if (!isListed) rmSync(join(previous, 'runtime/files'))
    startUpdater().updater.removeLeftovers()
    expect(existsSync(previous)).toBe(false)
    expect(installed()).toBe('version 3')
    expect(ownFiles()).toEqual(isListed ? kept : { 'backup.sh': 'mine', 'notes/today.md': 'mine' })
  }
})

test('what a killed download left goes at the next start, and what waits for the end of another Orvane stays', async () => {
  publish('2')
  const { updater } = startUpdater()
  await updater.checkForUpdates()
  await updater.downloadUpdate()
  const staging = `${installation}.update`
  const other = spawn('sleep', ['60'])
  // The first updater wrote this process's own id here, which doesn't count as another owner. The
  // id of the running `sleep` does.
  writeFileSync(join(staging, 'process'), String(other.pid))
  const second = startUpdater().updater
  second.removeLeftovers()
  await second.checkForUpdates()
  await expect(second.downloadUpdate()).rejects.toThrow('Another Orvane')
  // The refusal comes before the staging folder is emptied, so the other one's update is still
  // whole.
  expect(existsSync(join(staging, 'orvane/orvane'))).toBe(true)

  other.kill('SIGKILL')
  // A killed child keeps its process id until its exit has been collected; before that it could
  // still count as running.
  await once(other, 'exit')
  second.removeLeftovers()
  expect(existsSync(staging)).toBe(false)
})

// Each row holds only the fields that `updateFailure` looks at. The last one matches none of its
// cases, so the error comes back as it is.
test.each([
  [{ code: 'ENOSPC' }, 'The disk is full'],
  [
    { code: 1, stderr: 'tar: orvane/runtime/node: Wrote only 512 bytes\ntar: No space left on device' },
    'disk is full',
  ],
  [{ code: 'EACCES' }, "can't write to /opt"],
  [
    { message: 'fetch failed', cause: { errors: [{ errno: -111 }] } },
    'No connection to the update server: connection refused.',
  ],
  [{ message: 'The update has no program in it' }, 'no program'],
])('a failure like %j is told as “%s”', (failure, sentence) => {
  expect(updateFailure(Object.assign(new Error(), failure), '/opt').message).toContain(sentence)
})

test('without a connection, a download says so', async () => {
  publish('2')
  const { updater } = startUpdater()
  await updater.checkForUpdates()
  // `fetch` may hold the feed's connection open for reuse. Cutting it makes the download connect
  // anew, which is refused once the server no longer listens.
  server.closeAllConnections()
  server.close()
  await expect(updater.downloadUpdate()).rejects.toThrow(
    'No connection to the update server: connection refused.',
  )
})

test.each(['1', '0.9'])('version %s is no update of the running one', async version => {
  publish(version)
  const { updater, heard } = startUpdater()
  expect((await updater.checkForUpdates()).version).toBe(version)
  // Compared before the download is tried, because its refusal adds an `error` event.
  expect(heard).toEqual(['checking', `not-available ${version}`])
  await expect(updater.downloadUpdate()).rejects.toThrow('no update')
})

test.each<[string, () => void, string]>([
  [
    'an archive that was changed',
    () => {
      publish('2')
      const archive = served['/releases/files/new.tar.gz'] as Buffer
      // Flips one bit in the middle of the very buffer that is served. The size and the signed
      // checksum in the feed stay as they were, so only the comparison after the download can
      // notice.
      archive[archive.length >> 1]! ^= 1
    },
    'checksum',
  ],
  [
    'an archive that was replaced together with its checksum',
    () => {
      const release = publish('2')
      const other = Buffer.alloc(release.archives['test-system']!.size)
      // The checksum now fits the new bytes, but the signature was made over the old one. It is
      // checked before anything is fetched.
      release.archives['test-system']!.sha256 = createHash('sha256').update(other).digest('hex')
      served['/releases/feed.json'] = JSON.stringify(release)
      served['/releases/files/new.tar.gz'] = other
    },
    'not signed',
  ],
  ["somebody else's signature", () => publish('2', { signedBy: newKeys().privateKey }), 'not signed'],
  [
    'a build for newer systems',
    () => publish('2', { program: '#!/bin/sh\necho It needs glibc 9 >&2; exit 1' }),
    'needs glibc 9',
  ],
  ['an old release under a new number', () => publish('3', { signedAs: '0' }), 'not signed'],
  [
    'an endless download',
    () => {
      publish('2')
      // Far more than the announced size. Saving stops at the first chunk that goes beyond it,
      // before the checksum is compared.
      served['/releases/files/new.tar.gz'] = Buffer.alloc(1_000_000)
    },
    'larger',
  ],
  [
    'an archive that is gone',
    () => {
      publish('2')
      served['/releases/files/new.tar.gz'] = undefined
    },
    '404',
  ],
])('%s is never installed', async (_, publishBadly, message) => {
  publishBadly()
  const { updater, heard } = startUpdater()
  // The check has to succeed in every row: the feed itself is well-formed, and the fault shows
  // only in the download.
  await updater.checkForUpdates()
  await expect(updater.downloadUpdate()).rejects.toThrow(message)
  // `message` goes into the pattern unescaped, so a row's text must not contain characters with a
  // special meaning there.
  expect(heard.at(-1)).toMatch(new RegExp(`^error .*${message}`))
  updater.installDownloaded()
  expect(installed()).toBe('version 1')
  expect(existsSync(`${installation}.update`)).toBe(false)
})

// The long row exceeds the feed's limit of 1,000,000 bytes by its wrapping alone, and the last one
// is answered with 404. `%#` puts the row's index into the title instead of its text.
test.each([
  '{"version": 2}',
  '{"version": "2", "archives": {"test-system": {}}}',
  'null',
  'no JSON',
  `{"version": "2", "archives": {}, "filling": "${'a'.repeat(1_000_000)}"}`,
  undefined,
])('the check fails for a feed like %#', async feed => {
  served['/releases/feed.json'] = feed
  const { updater, heard } = startUpdater()
  await expect(updater.checkForUpdates()).rejects.toThrow()
  expect(heard).toEqual(['checking', expect.stringMatching(/^error /)])
})

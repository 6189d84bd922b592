import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Release, signArchive } from './release-feed'
import { Updater } from './updater'

const newKeys = () =>
  generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
const keys = newKeys()

let folder: string
let installation: string
let server: Server
let served: Record<string, Buffer | string | undefined>

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'updater-'))
  installation = join(folder, 'orvane')
  mkdirSync(installation)
  writeFileSync(join(installation, 'orvane'), '#!/bin/sh\n# 1')
  served = {}
  server = createServer((request, response) => {
    const body = served[request.url!]
    response.writeHead(body === undefined ? 404 : 200).end(body)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

function publish(
  version: string,
  { signedAs = version, signedBy = keys.privateKey, program = `#!/bin/sh\n# ${version}` } = {},
): Release {
  const built = join(folder, 'built', 'orvane')
  mkdirSync(built, { recursive: true })
  writeFileSync(join(built, 'orvane'), program, { mode: 0o755 })
  writeFileSync(join(built, 'filling'), Buffer.alloc(300_000, 'a'))
  const archive = execFileSync('tar', ['-c', '-C', join(folder, 'built'), 'orvane'])
  const gzipped = execFileSync('gzip', ['-1'], { input: archive })
  const sha256 = createHash('sha256').update(gzipped).digest('hex')
  const signature = signArchive(signedAs, 'test-system', sha256, signedBy)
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
  updater.on('error', error => heard.push(`error ${error.message}`))
  return { updater, heard, notify }
}
const installed = () => readFileSync(join(installation, 'orvane'), 'utf8').replace('#!/bin/sh\n#', 'version')

test('a signed update is downloaded when asked and installed when the application ends', async () => {
  publish('2')
  const { updater, heard, notify } = startUpdater()
  await updater.checkForUpdatesAndNotify()
  expect(heard).toEqual(['checking', 'available 2'])
  updater.installDownloaded()
  expect(installed()).toBe('version 1')
  expect(notify).not.toHaveBeenCalled()

  await updater.downloadUpdate()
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
  const progress = new Promise(resolve => updater.once('progress', resolve))
  const download = updater.downloadUpdate()
  await progress
  updater.installDownloaded()
  await expect(download).rejects.toThrow()
  expect(readdirSync(folder).sort()).toEqual(['built', 'orvane'])
  expect(installed()).toBe('version 1')
})

test('the running version is no update', async () => {
  publish('1')
  const { updater, heard } = startUpdater()
  expect((await updater.checkForUpdates()).version).toBe('1')
  expect(heard).toEqual(['checking', 'not-available 1'])
  await expect(updater.downloadUpdate()).rejects.toThrow('no update')
})

test.each<[string, () => void, string]>([
  [
    'an archive that was changed',
    () => {
      publish('2')
      const archive = served['/releases/files/new.tar.gz'] as Buffer
      archive[archive.length >> 1]! ^= 1
    },
    'checksum',
  ],
  [
    'an archive that was replaced together with its checksum',
    () => {
      const release = publish('2')
      const other = Buffer.alloc(release.archives['test-system']!.size)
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
  await updater.checkForUpdates()
  await expect(updater.downloadUpdate()).rejects.toThrow(message)
  expect(heard.at(-1)).toMatch(new RegExp(`^error .*${message}`))
  updater.installDownloaded()
  expect(installed()).toBe('version 1')
  expect(existsSync(`${installation}.update`)).toBe(false)
})

test.each([
  '{"version": 2}',
  '{"version": "2", "archives": {"test-system": {}}}',
  'null',
  'no JSON',
  undefined,
])('a feed that answers %j fails the check', async feed => {
  served['/releases/feed.json'] = feed
  const { updater, heard } = startUpdater()
  await expect(updater.checkForUpdates()).rejects.toThrow()
  expect(heard).toEqual(['checking', expect.stringMatching(/^error /)])
})

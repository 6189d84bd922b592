/*
 * Packages the application, unpacks it and lets the unpacked program update itself from a small
 * server in this test. The update is the same archive with a higher version, signed with a key
 * made for this run. The program on disk is asked for its version before the download, after it
 * and after the installation, which shows when the files are really exchanged. The functions given
 * to onTestFinished run in reverse order: the application ends first, then the server, and the
 * folder goes last.
 */
import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { type Release, signArchive } from '../src/platform/release-feed'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { TestApplication } from './application'

/**
 * It has to be higher than the version that was packaged, or the feed would offer nothing new.
 */
const NEW_VERSION = '99.0.0'
const system = `${process.platform}-${process.arch}`

test('an application that was packaged and unpacked runs, and replaces itself with a signed update', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-installed-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
  const { privateKey } = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
  writeFileSync(join(folder, 'key.pem'), privateKey)
  const script = fileURLToPath(new URL('../scripts/package.mjs', import.meta.url))
  // The packaging gets the private key by its path. The update below is signed with the same key,
  // and the packaged program has to accept that signature.
  execFileSync(process.execPath, [script, '--only-here', folder], {
    env: { ...process.env, ORVANE_UPDATE_KEY: join(folder, 'key.pem') },
  })

  const feed: Release = JSON.parse(readFileSync(join(folder, 'feed.json'), 'utf8'))
  const packaged = join(folder, feed.archives[system]!.url)
  execFileSync('tar', ['-xzf', packaged, '-C', folder])
  const program = join(folder, 'orvane', 'orvane')
  // This starts the program anew each time, so it tells what lies on disk and not what the running
  // application is.
  const version = () => execFileSync(program, ['--version'], { encoding: 'utf8' }).trim()
  expect(version()).toBe(`Orvane ${feed.version}`)

  const installed = join(folder, 'orvane')
  const notices = readFileSync(join(installed, 'dist/renderer/notices.txt'), 'utf8')
  const isScope = (name: string) => name.startsWith('@')
  const packages = readdirSync(join(installed, 'node_modules')).flatMap(name =>
    isScope(name) ? readdirSync(join(installed, 'node_modules', name)).map(one => `${name}/${one}`) : name,
  )
  const parts = ['ripgrep', 'PCRE2', 'Babel']
  // What is left after the filter are the names without a heading of their own, so a failure lists
  // them.
  expect([...packages, ...parts].filter(name => !notices.includes(`\n## ${name}\n`))).toEqual([])

  // This file belongs to no release. It must still be there, unchanged, after the update has
  // replaced the files around it.
  const own = join(installed, 'my-script.sh')
  writeFileSync(own, 'echo mine')

  const update = makeUpdate()
  // Only requests for the archive are counted. The first is cut off and leads to the update error;
  // the second gets the whole archive.
  let downloads = 0
  const server = createServer((request, response) => {
    if (request.url === '/feed.json') response.end(JSON.stringify(update.release))
    // The first download breaks off.
    else if (++downloads === 1) response.destroy()
    else response.end(update.archive)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const updateFeed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed.json`

  const userData = join(folder, 'user-data')
  mkdirSync(userData)
  const settings = { ...DEFAULT_SETTINGS, hasCompletedOnboarding: true, updateFeed }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ settings }))
  const app = await TestApplication.start({ program, userData })
  onTestFinished(() => app.dispose())
  const page = await app.page()
  const press = async (name: string) => (await page.waitForSelector(`::-p-aria([name="${name}"])`))!.click()
  await page.waitForSelector(`::-p-text(v${NEW_VERSION})`)
  await press('Settings')
  await press(`Download v${NEW_VERSION}`)
  await page.waitForSelector('::-p-text(Update error)')
  await press('Check Updates')
  await press(`Download v${NEW_VERSION}`)
  // It goes on while the settings are closed.
  await press('Cancel')
  await page.waitForSelector('::-p-text(Update Ready)')
  // A finished download changes nothing on disk yet. Only the press on Install does.
  expect(version()).toBe(`Orvane ${feed.version}`)

  await press('Settings')
  await press(`Install v${NEW_VERSION}`)
  await app.until(() => app.hasEnded, 'the end of the old version')
  expect(version()).toBe(`Orvane ${NEW_VERSION}`)
  expect(readFileSync(own, 'utf8')).toBe('echo mine')
  // The new version isn't a process that this test started, so it is known to run by its
  // answering. A refused call counts as not running.
  const isRunning = () => app.tell({ do: 'recorded' }).then(Boolean, () => false)
  await app.until(isRunning, 'the start of the new version')
  await app.tell({ do: 'quit' })
  await app.until(async () => !(await isRunning()), 'the end of the new version')

  /** The same application under a later number. */
  function makeUpdate() {
    const next = join(folder, 'next')
    mkdirSync(next)
    execFileSync('tar', ['-xzf', packaged, '-C', next])
    const facts = join(next, 'orvane', 'package.json')
    writeFileSync(facts, readFileSync(facts, 'utf8').replace(`"${feed.version}"`, `"${NEW_VERSION}"`))
    // The archive keeps "orvane" as its top folder, like the packaged one.
    execFileSync('tar', ['-czf', join(folder, 'next.tar.gz'), '-C', next, 'orvane'])
    const archive = readFileSync(join(folder, 'next.tar.gz'))
    const sha256 = createHash('sha256').update(archive).digest('hex')
    // The signature covers the version, the system and the hash together, so all three must be the
    // ones that the release names.
    const signature = signArchive(NEW_VERSION, system, sha256, privateKey)
    const release: Release = {
      version: NEW_VERSION,
      archives: { [system]: { url: 'next.tar.gz', size: archive.length, sha256, signature } },
    }
    return { release, archive }
  }
}, 240_000)

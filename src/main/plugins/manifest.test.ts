/*
 * Tests the reading of manifests from the text up to the file, together with the rules for paths,
 * origins and version ranges that they rely on. Most cases are rows of a table or a list of
 * refused values, and the parsers answer an error or null instead of throwing. Only the last test
 * touches the disk, in a temporary folder of its own.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parsePluginManifest, pluginNetworkOrigin, pluginRelativePath, readManifestIn } from './manifest'
import { isVersionRange, versionSatisfies } from './version-range'

/**
 * Just the required fields. The name has stray spaces and a line break, so that the cleaning
 * shows.
 */
const LEAST = { id: 'deploys', name: ' My\n deploys ', version: '1' }
/**
 * What is passed replaces a field of the same name, so each case spells out only what it is about.
 */
const parse = (more: object) => parsePluginManifest(JSON.stringify({ ...LEAST, ...more }))

test('a manifest is cleaned, and what it leaves out has its meaning', () => {
  // The unknown key is ignored, and a "requires" that is a string and no object counts as none.
  expect(parse({ later: true, requires: '1.0.0' })).toEqual({
    manifest: {
      id: 'deploys',
      name: 'My deploys',
      version: '1',
      description: '',
      requiresApp: null,
      server: null,
      panel: null,
      mentions: null,
      network: [],
    },
  })
  // The title is one character too long and gets cut to 40. The first two origins become one: case
  // and the default port 443 make no difference. Even a false "mentions" counts as present, and
  // takes its title from the name.
  const more = {
    requires: { orvane: ' ^1.2.3 ' },
    server: './lib/server.mts',
    panel: { entry: 'panel.htm', title: 'x'.repeat(41) },
    mentions: false,
    network: ['API.example.com', 'https://api.example.com:443/', 'http://localhost:3000'],
  }
  expect(parse(more)).toMatchObject({
    manifest: {
      requiresApp: '^1.2.3',
      server: 'lib/server.mts',
      panel: { entry: 'panel.htm', title: 'x'.repeat(40) },
      mentions: { title: 'My deploys' },
      network: ['https://api.example.com', 'http://localhost:3000'],
    },
  })
})

// Each row breaks one rule of an otherwise good manifest. The same "mentions" that passes above is
// refused here, because there is no server.
test.each([
  [{ id: 'a' }, '"id" must be 2–40 lowercase letters, digits or dashes'],
  [{ id: '../x' }, '"id" must be 2–40 lowercase letters, digits or dashes'],
  [{ name: ' \n' }, '"name" is missing'],
  [{ version: 1 }, '"version" is missing'],
  [{ requires: { orvane: '~1.2.3' } }, '"requires.orvane" must look like ">=1.40.0", "^1.40.0" or "1.40.0"'],
  [{ server: '' }, '"server" must be a .js, .mjs, .cjs or .ts file inside the plugin folder'],
  [{ server: '../x.js' }, '"server" must be a .js, .mjs, .cjs or .ts file inside the plugin folder'],
  [{ panel: { entry: 'a.HTML' } }, '"panel.entry" must be an .html file inside the plugin folder'],
  [{ mentions: false }, '"mentions" needs a "server" to answer them'],
  [{ network: null }, '"network" must be a list of at most 16 origins'],
  [{ network: [{ a: 1 }] }, '"network" entry {"a":1} is not an https origin (or http on localhost)'],
])('%j is refused', (more, error) => {
  expect(parse(more)).toEqual({ error })
})

test('a file that is no JSON object is refused', () => {
  expect(parsePluginManifest('[]')).toEqual({ error: 'orvane-plugin.json is not a JSON object' })
  // JSON.parse doesn't accept a byte order mark. Its own message varies with the engine, so only
  // the frame around it is checked.
  expect(parsePluginManifest('\uFEFF{}')).toEqual({
    error: expect.stringMatching(/^orvane-plugin\.json is not valid JSON \(.+\)$/),
  })
})

test('a path stays inside the folder', () => {
  const refused = [
    'a/../x.js',
    '.hidden/x.js',
    'a//b.js',
    '/x.js',
    'x.js/',
    'a\\b.js',
    'a\0.js',
    '',
    './',
    'x'.repeat(301),
  ]
  // Collects what was wrongly let through, so a failure names the very paths.
  expect(refused.filter(path => pluginRelativePath(path) !== null)).toEqual([])
  expect(pluginRelativePath('./a/b.js')).toBe('a/b.js')
})

test('an origin is one address and no more', () => {
  const refused =
    'http://example.com wss://a.b https://a.b/v1 https://a.b?x=1 https://a.b#x https://me@a.b https://[::1] https://*.a.b https://a.b;script-src'
  expect(refused.split(' ').filter(entry => pluginNetworkOrigin(entry) !== null)).toEqual([])
  // 80 is the default port of http and drops out of the origin.
  expect(pluginNetworkOrigin('http://127.0.0.1:80')).toBe('http://127.0.0.1')
})

// Parts are compared as numbers, so 1.9.0 is below 1.10.0. A caret holds the first part, or the
// second while the first is 0: 0.3.1 fits ^0.3.0, and 0.4.0 doesn't. A beta counts as its release,
// and a version with only two parts fits nothing.
test.each([
  ['1.40.0', '^1.39.5', true],
  ['1.40.0-beta.2', '=1.40.0', true],
  ['1.40.0', '>= v1.40.0', true],
  ['1.40.0', '^2.0.0', false],
  ['2.0.0', '^1.40.0', false],
  ['1.9.0', '>=1.10.0', false],
  ['0.3.1', '^0.3.0', true],
  ['0.4.0', '^0.3.0', false],
  ['1.2', '>=0.1.0', false],
])('%s in %s: %s', (version, range, isInside) => {
  expect([isVersionRange(range), versionSatisfies(version, range)]).toEqual([true, isInside])
})

test('only a small file of the folder’s own is a manifest', async () => {
  const home = mkdtempSync(join(tmpdir(), 'manifest-'))
  const folder = join(home, 'plugin')
  const file = join(folder, 'orvane-plugin.json')
  // Builds the folder anew for each case, so that nothing of the one before is left in it.
  const put = (make: () => void) => {
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder)
    make()
    return readManifestIn(folder)
  }
  try {
    const manifest = JSON.stringify(LEAST)
    expect(await put(() => writeFileSync(file, manifest))).toMatchObject({ manifest: { id: 'deploys' } })
    // A link is fine as long as its target lies in the plugin's folder.
    const moved = () => {
      writeFileSync(join(folder, 'real.json'), manifest)
      symlinkSync('real.json', file)
    }
    expect(await put(moved)).toMatchObject({ manifest: { id: 'deploys' } })

    writeFileSync(join(home, 'secret'), 'my secret')
    // In turn: no file, a link out of the folder, a device that never ends, a pipe that would keep
    // a reader waiting, a folder, and a file that is one byte over 1 MiB.
    const refused = [
      () => {},
      () => symlinkSync(join(home, 'secret'), file),
      () => symlinkSync('/dev/zero', file),
      () => execFileSync('mkfifo', [file]),
      () => mkdirSync(file),
      () => {
        writeFileSync(file, manifest)
        // Fills the file up with zero bytes. The expected error is the one for a missing file and
        // not for bad JSON, so the size has to be checked before parsing.
        truncateSync(file, 1024 * 1024 + 1)
      },
    ]
    for (const make of refused)
      expect(await put(make)).toEqual({ error: 'No orvane-plugin.json in this folder' })
  } finally {
    // Runs after a failed expectation too, so no temporary folder stays behind.
    rmSync(home, { recursive: true })
  }
})

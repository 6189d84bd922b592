/*
 * Opens panels on a real folder in the temporary directory and fetches their addresses through
 * serve, as a window's frame would. Each test gets a new folder with one page, while a single
 * PluginPanels serves them all, so frames of earlier tests stay open in it. The tests cover what a
 * page may load and connect to, which files are refused, and that closing one plugin's frames
 * leaves another's alone.
 */
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { fromBrowserAddress } from '../../../platform/addresses'
import { PluginPanels } from './plugin-panels'

const panels = new PluginPanels('OURS')

let parent: string
let root: string
beforeEach(() => {
  // A panel's root must be free of links, and the temporary directory is itself behind one on some
  // systems, such as macOS.
  parent = realpathSync(mkdtempSync(join(tmpdir(), 'panels-')))
  root = join(parent, 'plugin')
  mkdirSync(join(root, 'panel'), { recursive: true })
  write('panel/my page.html', '<!doctype html><h1>')
})
afterEach(() => rmSync(parent, { recursive: true }))

const write = (path: string, content = '') => writeFileSync(join(root, path), content)

const open = (pluginId: string, network: string[] = []) =>
  fromBrowserAddress(panels.open({ pluginId, root, entry: 'panel/my page.html', network }))

async function get(address: string) {
  const { status, headers, body } = await panels.serve({ address, method: 'GET', headers: {} })
  return { status, headers, text: body instanceof Readable ? await text(body) : Buffer.from(body).toString() }
}

test('a panel gets our script, the files of its folder, and the origins that it named', async () => {
  const url = open('notes', ['https://api.example.com', 'http://localhost:8080'])
  // The host is 48 hexadecimal digits, and the space in the page's name is encoded as %20.
  expect(url).toMatch(/^orvane-plugin:\/\/[\da-f]{48}\/panel\/my%20page\.html$/)
  const page = await get(url)
  expect(page).toMatchObject({ status: 200, text: '<!doctype html><script>OURS</script><h1>' })
  expect(page.headers['Content-Type']).toBe('text/html; charset=utf-8')
  const policy = page.headers['Content-Security-Policy']!.split('; ')
  // The address of the plugin's folder itself, which is one level above the page's.
  const base = url.slice(0, url.indexOf('panel/'))
  const origins = 'https://api.example.com http://localhost:8080'
  expect(policy).toEqual(
    expect.arrayContaining([
      'sandbox allow-scripts allow-forms',
      `script-src 'unsafe-inline' 'wasm-unsafe-eval' ${base}`,
      `img-src data: blob: ${base} ${origins}`,
      `connect-src ${origins}`,
      "worker-src 'none'",
    ]),
  )
  const alone = await get(open('notes'))
  expect(alone.headers['Content-Security-Policy']).toContain("; connect-src 'none'; ")

  write('data.json', '{}')
  // A sandbox without allow-same-origin gives the page the origin "null", so its own fetch of the
  // file needs this header.
  expect(await get(`${base}data.json`)).toMatchObject({
    status: 200,
    text: '{}',
    headers: { 'Content-Type': 'application/json; charset=utf-8', 'Access-Control-Allow-Origin': 'null' },
  })
})

test('nothing else is in its reach', async () => {
  // Lies beside the plugin's folder and has a type that is served, so its place alone rules it
  // out.
  writeFileSync(join(parent, 'secret.json'), '{}')
  symlinkSync(join(parent, 'secret.json'), join(root, 'linked.json'))
  for (const path of ['server.ts', '.env.json', 'large.png']) write(path)
  // One byte over the limit of 32 MiB; truncating upwards sets the size without writing the
  // content.
  truncateSync(join(root, 'large.png'), 32 * 1024 * 1024 + 1)
  const base = open('notes').replace(/panel\/.*/, '')
  // The slash is encoded because a plain "../" would be resolved away before the address reached
  // the server.
  for (const path of ['server.ts', '.env.json', 'large.png', 'linked.json', '..%2fsecret.json'])
    expect(await get(base + path), path).toMatchObject({ status: 404, text: 'Not found' })
})

test('a plugin that ends takes its panels along, and no other', async () => {
  const [first, second, other] = [open('notes'), open('notes'), open('clock')]
  panels.forget('notes')
  const found = await Promise.all([first, second, other].map(get))
  expect(found.map(({ status }) => status)).toEqual([404, 404, 200])
})

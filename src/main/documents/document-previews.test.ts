/*
 * Checks against real files in a temporary home folder what a previewed page can reach and which
 * documents are refused. Tests write files below that folder, open a document to get its address,
 * then ask for that address or for ones beside it as a frame would. The opening helper throws on a
 * refusal, so the test of refusals calls the class itself. Folder and previews are made anew
 * before each test, so no opened address carries over.
 */
import { execFileSync } from 'node:child_process'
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
import { DocumentPreviews } from './document-previews'

let home: string
let previews: DocumentPreviews
beforeEach(() => {
  // The temporary folder may itself lie behind a link, as on macOS. Opened documents are resolved
  // to their real paths, so the home folder has to be one, too.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'documents-')))
  previews = new DocumentPreviews(home, 'OURS')
  for (const folder of ['reports/.git', 'reports/img', 'Downloads'])
    mkdirSync(join(home, folder), { recursive: true })
  write('reports/a b.html', '<!doctype html><h1>')
  write('secret.css')
})
afterEach(() => rmSync(home, { recursive: true }))

const write = (path: string, content = '') => writeFileSync(join(home, path), content)

async function open(path: string): Promise<string> {
  const opened = await previews.open(join(home, path))
  if (opened.status !== 'ok') throw new Error(opened.message)
  return opened.url
}

/**
 * Reads a streamed file to its end, which also lets the stream close its handle. Answers without a
 * stream, such as a 404 or one to HEAD, carry a buffer.
 */
async function get(address: string, method = 'GET') {
  const { status, headers, body } = await previews.serve({ address, method, headers: {} })
  return { status, headers, text: body instanceof Readable ? await text(body) : Buffer.from(body).toString() }
}

test('a document gets our script, its policy, and what lies beside it', async () => {
  write('reports/style.css', 'h1 {}')
  write('reports/img/logo.svg', '<svg/>')
  const url = await open('reports/a b.html')
  // The 48 hex digits are the 24 random bytes of the host. The space in the file name arrives as
  // %20.
  expect(url).toMatch(/^orvane-doc:\/\/[\da-f]{48}\/a%20b\.html$/)
  const base = url.replace('a%20b.html', '')
  const page = await get(url)
  // The script has to come after the doctype: anything but blanks or comments before it would put
  // the page into quirks mode.
  expect(page).toMatchObject({ status: 200, text: '<!doctype html><script>OURS</script><h1>' })
  expect(page.headers).toMatchObject({
    'Content-Type': 'text/html; charset=utf-8',
    'Cache-Control': 'no-store',
    'Content-Security-Policy': expect.stringContaining(`script-src 'unsafe-inline' ${base};`),
  })
  expect(page.headers['Content-Security-Policy']).not.toContain('allow-modals')
  // The address pattern stops at a question mark, so the query never becomes part of the file
  // name.
  expect(await get(`${base}style.css?v=1`)).toMatchObject({
    status: 200,
    text: 'h1 {}',
    headers: { 'Access-Control-Allow-Origin': 'null' },
  })
  expect(await get(`${base}img/logo.svg`)).toMatchObject({ status: 200, text: '<svg/>' })
  const head = await get(url, 'HEAD')
  // HEAD is answered before the beginning of the file is read, so no character set is known and no
  // Content-Type is set.
  expect([head.status, head.text, head.headers['Content-Type']]).toEqual([200, '', undefined])
})

test('nothing else is in its reach', async () => {
  write('reports/notes.md')
  write('reports/.hidden.css')
  write('reports/.git/a.css')
  write('reports/large.png')
  // Grows the empty file to 10,000,001 bytes without writing them, which takes it past the limit
  // for files beside a document.
  truncateSync(join(home, 'reports/large.png'), 10_000_001)
  symlinkSync(join(home, 'secret.css'), join(home, 'reports/linked.css'))
  // Nobody writes into this pipe, so a plain open for reading would wait forever. It is opened
  // without blocking and then turned away because it is not a regular file. The mkfifo command has
  // to exist where the test runs.
  execFileSync('mkfifo', [join(home, 'reports/pipe.css')])
  const url = await open('reports/a b.html')
  const base = url.replace('a%20b.html', '')
  // These go in as raw text, so no URL parser has resolved the dots beforehand. The link has a
  // harmless name and falls only at the second check, once its real path turns out to be
  // ../secret.css.
  const paths =
    '../secret.css ..%2fsecret.css notes.md .hidden.css .git/a.css large.png linked.css pipe.css gone.css %zz'
  for (const path of paths.split(' '))
    expect(await get(base + path), path).toMatchObject({ status: 404, text: 'Not found' })
  // Another host in front of a good path finds no folder and gets the same 404.
  expect(await get(url.replace(/\/\/[\da-f]{4}/, '//0000'))).toMatchObject({ status: 404 })
})

test('in a folder of things that have nothing to do with each other, a document is alone', async () => {
  write('Downloads/page.html', '<p>')
  write('Downloads/other.css')
  const url = await open('Downloads/page.html')
  // Files beside the page are closed here, but its own name still passes.
  expect(await get(url)).toMatchObject({ status: 200 })
  expect(await get(url.replace('page.html', 'other.css'))).toMatchObject({ status: 404 })
})

test.each([
  ['gone.html', 'not_found', 'File not found'],
  ['secret.css', 'not_html', 'Not an HTML document'],
  ['folder.html', 'not_a_file', 'Not a file'],
  ['large.html', 'too_large', expect.stringContaining('64 MB')],
  ['wide.html', 'bad_encoding', expect.stringContaining('encoding')],
])('%s is refused as %s', async (path, reason, message) => {
  // A folder named like a document passes the check of the name, so it is the check of the file
  // type that refuses it.
  mkdirSync(join(home, 'folder.html'))
  write('large.html')
  // One byte more than the 67,108,864 that are allowed.
  truncateSync(join(home, 'large.html'), 64 * 1024 * 1024 + 1)
  write('wide.html', '<meta charset=utf-16>')
  expect(await previews.open(join(home, path))).toEqual({ status: 'refused', reason, message })
})

test('of a thousand openings, the one that was used the longest ago ends with the next', async () => {
  const [first, second] = [await open('reports/a b.html'), await open('reports/a b.html')]
  // With the two above, this makes exactly 1000 openings, as many as are kept.
  for (let more = 2; more < 1000; more++) await open('reports/a b.html')
  // Being asked for moves the first to the end of the line, so the second is now the oldest and
  // goes when opening number 1001 needs room.
  expect(await get(first)).toMatchObject({ status: 200 })
  await open('reports/a b.html')
  expect(await get(first)).toMatchObject({ status: 200 })
  expect(await get(second)).toMatchObject({ status: 404 })
})

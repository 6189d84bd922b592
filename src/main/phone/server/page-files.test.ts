/*
 * Serves a 1,000,000-byte font through `PageFiles` on a real local server and watches, turn by
 * turn, how many bytes reach the socket. The file must arrive whole, yet never in one burst that
 * would keep other requests waiting.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PageFiles } from './page-files'

test('others get their turns while a large file is sent', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-phone-page-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'asset-manifest.json'), '{"phone.html":{"file":"assets/font.woff2"}}')
  const font = Buffer.alloc(1_000_000, 'Aa-0')
  writeFileSync(join(folder, 'assets/font.woff2'), font)
  const pages = new PageFiles(folder)
  let mostAtOnce = 0
  const server = createServer((request, response) => {
    const { socket } = request
    // Looks once per turn of the event loop until the response is finished, and keeps the largest
    // growth between two looks. Pieces of 65,536 bytes plus headers stay below 100,000; the whole
    // file at once would show as 1,000,000.
    const look = (before: number) => {
      mostAtOnce = Math.max(mostAtOnce, socket.bytesWritten - before)
      if (!response.writableFinished) setImmediate(look, socket.bytesWritten)
    }
    look(0)
    void pages.serve(request.url!, response)
  })
  onTestFinished(() => void server.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const answer = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/assets/font.woff2`)
  expect(Buffer.from(await answer.arrayBuffer()).equals(font)).toBe(true)
  expect(mostAtOnce).toBeLessThan(100_000)
})

/*
 * Tests openInDock against a small server on a local socket that records each request and gives
 * one fixed answer. The cases cover the line that is sent, the replies that count as unavailable,
 * and the places where dockLocation looks.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { dockLocation, openInDock } from './open-in-dock'

/** A dock that gives this answer; null closes the connection. */
async function startDock(answer: string | null) {
  const folder = mkdtempSync(join(tmpdir(), 'dock-'))
  const asked: string[] = []
  const server = createServer(socket => {
    // An error event without a listener would be thrown, and the client may drop the connection at
    // any time.
    socket.on('error', () => {})
    socket.on('data', data => {
      asked.push(data.toString())
      if (answer === null) socket.destroy()
      else socket.write(answer)
    })
  })
  const path = join(folder, 'dock.sock')
  // Connecting before the server listens would fail, so the path is returned only after that.
  await new Promise<void>(resolve => server.listen(path, resolve))
  onTestFinished(() => {
    server.close()
    rmSync(folder, { recursive: true, force: true })
  })
  return { path, asked }
}

test('offers a page to the dock with its session', async () => {
  const { path, asked } = await startDock('{"ok":true}\n')
  expect(await openInDock(path, '/a b/c.html', 's-1')).toBe('opened')
  expect(await openInDock(path, '/c.html', 'no id')).toBe('opened')
  // The space in the path is percent-encoded. "no id" contains a space too, which no session id
  // may, so it is left out and the page is still offered.
  expect(asked).toEqual([
    '{"cmd":"open","url":"file:///a%20b/c.html","activate":true,"sessionId":"s-1"}\n',
    '{"cmd":"open","url":"file:///c.html","activate":true}\n',
  ])
})

// In turn: a refusal, a line that isn't JSON, a closed connection, and 70,000 bytes where 65,536
// are allowed.
test.each([['{"ok":false}\n'], ['what?\n'], [null], ['x'.repeat(70_000)]])(
  'another program opens it when the dock does not',
  async answer => {
    expect(await openInDock((await startDock(answer)).path, '/c.html')).toBe('unavailable')
  },
)

test('looks for the dock only where it can be', async () => {
  expect(await openInDock(null, '/c.html')).toBe('unavailable')
  expect(await openInDock('/nowhere/dock.sock', '/c.html')).toBe('unavailable')
  expect(dockLocation({ PALLORY_SOCKET: '/d' }, 'linux', '/home')).toBe('/d')
  expect(dockLocation({}, 'linux', '/home')).toBeNull()
  expect(dockLocation({ ORVANE_TEST_USERDATA: '/t' }, 'darwin', '/home')).toBeNull()
  expect(dockLocation({}, 'darwin', '/home')).toBe('/home/Library/Application Support/Pallory/dock.sock')
})

/*
 * Checks over real local connections how JSON is sent and how bodies are read. `serve` puts one
 * fixed answer behind `send` for the tests of content, compression and lost access. The tests of
 * reading set up servers of their own, one of them fed through a bare socket so that the line can
 * break halfway.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { CutOff, readBody, readJson, send } from './exchange'

/**
 * Without `mayHave`, undefined is passed on and `send` falls back to its default, which allows
 * everything.
 */
async function serve(body: object, mayHave?: () => boolean) {
  const server = createServer((_, response) => void send(response, { status: 200, body }, mayHave))
  onTestFinished(() => void server.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test.each([
  ['nothing', {}],
  ['a little', { a: 'é"\n', none: undefined, list: [], deep: { b: [1, null] } }],
  [
    'many turns',
    { list: Array.from({ length: 5000 }, (_, index) => ({ index, text: 'ein Wörtchen '.repeat(9) })) },
  ],
  ['one long text', { text: '😀é\u2028"'.repeat(100_000), after: true }],
])('whoever reads it gets %s whole, compressed or not', async (_, body) => {
  const address = await serve(body)
  // Goes through JSON once, so that the undefined field `none` is missing here as it is in the
  // answer.
  const wanted = JSON.parse(JSON.stringify(body))
  for (const encoding of ['gzip', 'identity']) {
    const answer = await fetch(address, { headers: { 'accept-encoding': encoding } })
    // Counts characters where `send` counts bytes. The bodies above are all far from 8192, so both
    // come to the same result.
    const isLong = JSON.stringify(body).length > 8192
    expect(answer.headers.get('content-encoding')).toBe(isLong && encoding === 'gzip' ? 'gzip' : null)
    expect(await answer.json()).toEqual(wanted)
  }
})

test.each([
  [8191, null],
  [8192, 'gzip'],
])('an answer of %i bytes has the encoding %s', async (bytes, encoding) => {
  // The frame {"a":""} takes 8 bytes and fifty é take 100, so 108 are taken off: 8192 leaves 8084
  // for x. No encoding is asked for, so this relies on fetch offering gzip by itself.
  const answer = await fetch(await serve({ a: 'é'.repeat(50) + 'x'.repeat(bytes - 108) }))
  // Each é is two bytes but one character, hence 50 fewer; fetch has already unzipped the text.
  expect((await answer.text()).length).toBe(bytes - 50)
  expect(answer.headers.get('content-encoding')).toBe(encoding)
})

test('who lost access while it was written out gets none of it', async () => {
  const answer = await fetch(await serve({ secret: 'x' }, () => false))
  // The 200 given to `serve` is replaced along with the body.
  expect(answer.status).toBe(401)
  expect(await answer.json()).toMatchObject({ reason: 'revoked' })
})

test.each([
  [262_144, true],
  [262_145, false],
])('a body of %i bytes is read: %s', async (bytes, isRead) => {
  const server = createServer(async (request, response) => {
    const body = await readJson(request)
    await send(response, { status: 200, body: { isRead: body !== null } })
  })
  onTestFinished(() => void server.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // The frame is 8 bytes again, so the body has exactly the wanted length, at the default limit of
  // 256 KiB or one byte over.
  const body = JSON.stringify({ a: 'x'.repeat(bytes - 8) })
  // The rest of a body that is too long is still taken in, so the client can finish sending and
  // get its answer.
  expect(await (await fetch(address, { method: 'POST', body })).json()).toEqual({ isRead })
})

test('what a broken line has cut off counts as nothing, and not as too long', async () => {
  const server = createServer()
  onTestFinished(() => void server.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const phone = connect((server.address() as AddressInfo).port, '127.0.0.1')
  // Promises 50 bytes and sends 4: the headers are complete, so the server reports a request whose
  // body never ends.
  phone.write('POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 50\r\n\r\nhalf')
  const [request] = await once(server, 'request')
  // Must listen before the socket is destroyed, or it could miss the break. The limit of 100 rules
  // out that length is the reason.
  const body = readBody(request, 100)
  phone.destroy()
  await expect(body).rejects.toBeInstanceOf(CutOff)
})

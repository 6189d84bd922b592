import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { readJson, send } from './exchange'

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
  const wanted = JSON.parse(JSON.stringify(body))
  for (const encoding of ['gzip', 'identity']) {
    const answer = await fetch(address, { headers: { 'accept-encoding': encoding } })
    const isLong = JSON.stringify(body).length > 8192
    expect(answer.headers.get('content-encoding')).toBe(isLong && encoding === 'gzip' ? 'gzip' : null)
    expect(await answer.json()).toEqual(wanted)
  }
})

test.each([
  [8191, null],
  [8192, 'gzip'],
])('an answer of %i bytes has the encoding %s', async (bytes, encoding) => {
  const answer = await fetch(await serve({ a: 'é'.repeat(50) + 'x'.repeat(bytes - 108) }))
  expect((await answer.text()).length).toBe(bytes - 50)
  expect(answer.headers.get('content-encoding')).toBe(encoding)
})

test('who lost access while it was written out gets none of it', async () => {
  const answer = await fetch(await serve({ secret: 'x' }, () => false))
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
  const body = JSON.stringify({ a: 'x'.repeat(bytes - 8) })
  expect(await (await fetch(address, { method: 'POST', body })).json()).toEqual({ isRead })
})

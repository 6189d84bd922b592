/*
 * Runs the server on real ports and checks what surrounds the routes: who is let in, how broken or
 * oversized requests are refused, how callers are named, and what starting, stopping and changing
 * the token do to connections and the discovery file. `startApi` gives a server that already
 * listens along with `ask` to send requests; `createApi` gives one that has yet to be started with
 * `apply`. Raw sockets are used where a test needs to misbehave in ways `ask` doesn't offer.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, mkdirSync, openSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { dirname } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { SessionRecords } from '../../records/session-records'
import { buildRoutes } from '../routes/routes'
import { createApi, startApi } from '../test-api'

/**
 * Meant for `toMatchObject`, so an answer may hold more than this, such as the `reason` of broken
 * JSON.
 */
const refusal = (status: number, code: string, message: string) => ({
  status,
  body: { error: { code, message } },
})

test('nothing is done for a page in a browser, another host name or without the token, whatever is asked', async () => {
  const { service, store, port, token, ask } = await startApi()
  // Counts changes of the store. Status codes alone wouldn't show a request that was carried out
  // first and refused afterwards.
  const changed = vi.fn()
  store.on('changed', changed)
  const host = refusal(403, 'forbidden_host', 'Host not allowed')
  const origin = refusal(403, 'forbidden_origin', 'Origin not allowed')
  const unauthorized = refusal(401, 'unauthorized', 'Missing or wrong bearer token')
  // The paths come from the route table itself, so a new route is covered without being added
  // here. Each named part becomes `w`: `/v1/sessions/:id/input` is asked as
  // `/v1/sessions/w/input`.
  const paths = buildRoutes({ service, appVersion: '' }).map(
    ({ method, template }) => [method, template.replace(/:\w+/g, 'w')] as const,
  )
  // Makes sure that the list holds real routes; with an empty one the loop would prove next to
  // nothing.
  expect(paths).toContainEqual(['POST', '/v1/sessions'])
  for (const [method, path] of [...paths, ['POST', '/mcp'] as const]) {
    // One set of fields that serves many routes, so that a request let in by mistake would have
    // something to do and show up in `changed`.
    const fields = { name: 'x', title: 'x', text: 'x', workspaceId: 'w', folder: 'x' }
    const body = method === 'POST' ? fields : undefined
    expect(await ask(method, path, { headers: { host: `evil.test:${port}` }, body })).toMatchObject(host)
    expect(await ask(method, path, { headers: { origin: 'http://evil.test' }, body })).toMatchObject(origin)
    expect(await ask(method, path, { headers: { authorization: `Bearer ${token}x` }, body })).toMatchObject(
      unauthorized,
    )
  }
  expect(changed).not.toHaveBeenCalled()

  const health = (headers: Record<string, string | null>) => ask('GET', '/v1/health', { headers })
  // The host is compared letter by letter, so another port, capitals or the IPv6 form fail. The
  // token is left out as well, and the answer still names the host, which shows that it is judged
  // first.
  for (const name of [null, 'localhost', `127.0.0.1:${port + 1}`, `LOCALHOST:${port}`, `[::1]:${port}`]) {
    expect(await health({ host: name, authorization: null })).toMatchObject(host)
  }
  for (const name of ['null', `https://localhost:${port}`, 'http://localhost', `http://localhost:${port}/`]) {
    expect(await health({ origin: name })).toMatchObject(origin)
  }
  // A token without its scheme, with the wrong scheme, or one character short gets the same answer
  // as none at all.
  for (const value of [null, token, `Basic ${token}`, 'Bearer ', `Bearer ${token.slice(1)}`]) {
    const answer = await health({ authorization: value })
    expect(answer).toMatchObject(unauthorized)
    expect(answer.headers['www-authenticate']).toBe('Bearer')
  }
  const own = { host: `localhost:${port}`, origin: `http://localhost:${port}` }
  // The scheme may be in small letters, with several spaces after it and one behind the token,
  // which is trimmed before the comparison.
  expect(await health({ ...own, authorization: `bearer   ${token} ` })).toMatchObject({
    status: 200,
    body: { ok: true, app: 'Orvane', version: '1.2.3' },
  })
})

test('who has no token takes neither all connections nor the time of those that have it', async () => {
  const { port, token } = await startApi()
  const connection = async (text = '') => {
    // A socket that the server cuts off may emit `error`, which would end the test run if nobody
    // listened for it.
    const socket = connect({ port, host: '127.0.0.1' }).on('error', () => {})
    onTestFinished(() => void socket.destroy())
    // Returned as an object because `heard` keeps growing after the return, so the tests can look
    // at it again later.
    const seen = { socket, heard: '' }
    socket.on('data', data => {
      seen.heard += data
    })
    await once(socket, 'connect')
    socket.write(text)
    return seen
  }
  // `more` has to bring its own line ends. The last one closes the headers, and without that the
  // server would wait for more.
  const ask = (more = '') => `GET /v1/health HTTP/1.1\r\nHost: localhost:${port}\r\n${more}\r\n`
  const fromClient = ask(`Authorization: Bearer ${token}\r\n`)
  // The client shows its token before the crowd comes, so its connection is known by then as one
  // that has it.
  const client = await connection(fromClient)
  await eventually(() => expect(client.heard).toContain('"ok":true'))
  const strangers: Awaited<ReturnType<typeof connection>>[] = []
  // These connect and say nothing. The oldest of them is dropped in the end, while the client's
  // connection, older still, stays.
  for (let come = 0; come < 401; come++) strangers.push(await connection())
  await eventually(() => expect(strangers[0]!.socket.destroyed).toBe(true))
  client.socket.write(fromClient)
  // Two matches are the answer from before the crowd and a new one on the same socket, so the
  // connection was kept.
  await eventually(() => expect(client.heard.match(/"ok":true/g)).toHaveLength(2))

  // Three requests without a token, sent in one go on one connection, which the server then
  // closes.
  const hasty = await connection(ask().repeat(3))
  await eventually(() => expect(hasty.socket.destroyed).toBe(true))
  const long = await connection(ask('Content-Length: 50000000\r\n'))
  // Listens before the bytes are written, or the close could be missed. The value is the
  // `hadError` of the `close` event: true means that the connection broke off with an error and
  // wasn't ended in the usual way.
  const cutOff = new Promise(resolve => long.socket.on('close', resolve))
  long.socket.write(Buffer.alloc(50_000_000))
  expect(await cutOff).toBe(true)
})

test('requests that make no sense are refused in words', async () => {
  const { ask } = await startApi()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const post = (body: string, path = '/v1/session-folders') => ask('POST', path, { body })
  const badJson = refusal(400, 'bad_json', 'Body must be a JSON object')
  // Four of these are no object and one is cut short; valid JSON such as `7` gets the same refusal
  // as broken JSON.
  for (const body of ['[]', 'null', '7', '{', '"x"']) expect(await post(body)).toMatchObject(badJson)
  // A prompt with a quote in it is the usual cause.
  expect((await post(`{"name": "a"b"}`)).body.error.reason).toContain('position 12')
  // Blank space counts as no body at all, so it is the missing name that is reported and not the
  // JSON.
  expect(await post(' \n')).toMatchObject(refusal(400, 'bad_request', 'name is required'))
  // `%zz` has no hex digits, `%ff` is well formed but no UTF-8, and `%` is cut short.
  // `decodeURIComponent` throws on all three.
  for (const path of ['%zz', '%ff', '%']) {
    const message = 'A path segment has a broken %-escape'
    expect(await ask('GET', `/v1/sessions/${path}`)).toMatchObject(refusal(400, 'bad_path', message))
  }
  // Routes are matched against the path as it was sent, so an extra slash or an escaped letter,
  // `%73` for `s`, finds none. A URL parser would read `//[` as the start of a host and throw, yet
  // it has to end in the same plain 404.
  for (const path of [
    '/v1/sessions/',
    '//v1/sessions',
    '/v1//sessions',
    '/',
    '/v1/session%73',
    '//',
    '//[',
  ]) {
    expect(await ask('GET', path)).toMatchObject(refusal(404, 'no_route', `No route for GET ${path}`))
  }
  expect(await ask('PUT', '/v1/sessions')).toMatchObject({ status: 404 })
  // The escape is decoded after the match, so `a%2Fb` is one part of the path and the id becomes
  // `a/b`.
  expect(await ask('GET', '/v1/sessions/a%2Fb')).toMatchObject(
    refusal(404, 'not_found', 'No session with id a/b. It may have been closed.'),
  )
  expect(await ask('GET', '/mcp')).toMatchObject({ status: 405, body: '', headers: { allow: 'POST' } })

  // The frame takes 13 bytes: 9 up to the opening quote of the value, 2 for `é` and 2 for the end.
  // The rest is filled up with `x`, one byte each, to reach exactly `bytes`.
  const fill = (bytes: number) => `{"name":"é${'x'.repeat(bytes - 13)}"}`
  expect(Buffer.byteLength(fill(1024 * 1024))).toBe(1024 * 1024)
  expect(await post(fill(1024 * 1024))).toMatchObject({ status: 201 })
  const tooLarge = refusal(413, 'too_large', 'Request body is limited to 1 MB')
  // Just over the limit, and far over it, where the refusal has to reach a client that still has
  // much to send.
  for (const bytes of [1024 * 1024 + 2, 50 * 1024 * 1024]) {
    for (const path of ['/v1/session-folders', '/mcp']) {
      expect(await post(fill(bytes), path)).toMatchObject(tooLarge)
    }
  }
})

test('clients and calling sessions are noted by name, and odd names count for nothing', async () => {
  const { service, ask, relations } = await startApi()
  // Opened through the service and not by a request, to have a session that can act as the caller.
  const { session } = await service.work.openSession({ workspaceId: 'w', client: 'test' })
  const open = async (headers: Record<string, string | string[]>) => {
    const { body } = await ask('POST', '/v1/sessions', { headers, body: { workspaceId: 'w' } })
    return [body.session.controlledBy, body.session.openedBy]
  }
  const id = session.id
  expect(await open({ 'x-client-name': '<b>me</b> @home', 'x-caller-session': ` ${id} ` })).toEqual([
    'bmeb @home',
    id,
  ])
  // The calling session was noted as a relation too, from the caller to the session it opened.
  expect(relations.list()).toMatchObject([{ from: id, kind: 'opened' }])
  // Nothing is left of `<é>`, so the fallback `api` stands in. The slash makes the id break the
  // pattern, and the caller counts as not given.
  expect(await open({ 'x-client-name': '<é>', 'x-caller-session': `${id}/` })).toEqual(['api', null])
  // Of a header that was sent twice the first value counts.
  expect(await open({ 'x-client-name': ['a', 'b'], 'x-caller-session': [id, 'x'] })).toEqual(['a', id])
})

test('the commands of an agent name their session by its conversation', async () => {
  const { service, ask, store } = await startApi()
  const conversation = '0a1b2c3d-0000-4000-8000-000000000001'
  const { session } = await service.work.openSession({ workspaceId: 'w', client: 'test' })
  // Notes the conversation in the session's record, which is what the lookups below go by.
  new SessionRecords(store, () => {}).changeSession(session.id, own => {
    own.cliSessionId = conversation
  })
  // Sent in capitals though recorded in small letters, so the case must not matter.
  const named = { 'x-caller-session': conversation.toUpperCase() }
  const opened = await ask('POST', '/v1/sessions', { headers: named, body: { workspaceId: 'w' } })
  expect(opened.body.session.openedBy).toBe(session.id)
  expect((await ask('GET', `/v1/sessions/${conversation}`)).body.id).toBe(session.id)
  expect(
    (await ask('POST', '/v1/inbox', { body: { text: 'x', sessionId: conversation } })).body,
  ).toMatchObject({
    request: { sessionId: session.id },
  })

  // Calls a tool over `/mcp` and unpacks its answer, which is JSON text inside the first piece of
  // content. The header names a session `other`, so an `openedBy` with the right id must come from
  // `_meta`.
  const call = async (name: string, args: object, _meta?: object) => {
    const params = { name, arguments: args, _meta }
    const body = { jsonrpc: '2.0', id: 1, method: 'tools/call', params }
    const answer = await ask('POST', '/mcp', { headers: { 'x-caller-session': 'other' }, body })
    return JSON.parse(answer.body.result.content[0].text)
  }
  // The conversation may stand in `threadId`, or in `sessionId` when the `threadId` is one that no
  // session has.
  for (const meta of [{ threadId: conversation }, { threadId: 'of a sub-agent', sessionId: conversation }]) {
    expect(await call('open_session', { workspace_id: 'w' }, meta)).toMatchObject({
      session: { openedBy: session.id },
    })
  }
  // A `threadId` that isn't text is passed over, and the `other` of the header names no session
  // either, so nobody is noted.
  expect(await call('open_session', { workspace_id: 'w' }, { threadId: 7 })).toMatchObject({
    session: { openedBy: null },
  })
  expect(await call('rename_session', { session_id: conversation, name: 'Mine' })).toMatchObject({
    id: session.id,
  })
})

test('the discovery file holds address and token for its owner alone, as long as the server listens', async () => {
  const { server } = createApi()
  const { discoveryPath } = server.state()
  const read = () => JSON.parse(readFileSync(discoveryPath!, 'utf8'))
  mkdirSync(dirname(discoveryPath!))
  // An older file with wide rights lies there already, so the narrow rights checked below have to
  // come from the server's own writing.
  writeFileSync(discoveryPath!, '{"pid":1}', { mode: 0o666 })
  // Held open across the start: a file written over in place would show the new token through this
  // descriptor, while a replaced one still shows the old text.
  const standing = openSync(discoveryPath!, 'r')
  onTestFinished(() => closeSync(standing))

  // Port 0 lets the system pick a free one, so the addresses are checked against the port in the
  // answer.
  const { port, url, mcpUrl, token } = await server.apply({ enabled: true, port: 0 })
  expect(read()).toEqual({ url: `http://127.0.0.1:${port}`, mcpUrl: `${url}/mcp`, token, pid: process.pid })
  // The mask drops the bits for the kind of file and leaves the rights.
  expect(statSync(discoveryPath!).mode & 0o777).toBe(0o600)
  // Whoever had opened the file that others could read hasn't got the token.
  expect(readFileSync(standing, 'utf8')).toBe('{"pid":1}')
  expect(mcpUrl).toBe(`http://127.0.0.1:${port}/mcp`)
  // A new token has to reach the file at once, without a restart, or scripts would go on reading
  // the old one.
  const next = server.regenerateToken().token
  expect([read().token, next === token]).toEqual([next, false])

  const { headersScript } = server.state()
  const env = { ...process.env, ORVANE_SESSION_ID: 's-1' }
  // Runs the script as an agent's tool would, with the session id in its environment, and throws
  // when the script fails.
  const headers = () => execFileSync(headersScript, { env, encoding: 'utf8', stdio: 'pipe' })
  expect(JSON.parse(headers())).toEqual({ Authorization: `Bearer ${next}`, 'X-Caller-Session': 's-1' })

  // `spawnSync` returns once the process has ended, so this is the id of a process that is no
  // longer running.
  const { pid } = spawnSync('true')
  writeFileSync(discoveryPath!, JSON.stringify({ token, pid }, null, 2))
  // An Orvane that was killed left the file behind.
  expect(headers).toThrow()
  // The file now names another process, so turning the server off has to leave it alone: it takes
  // away its own file and no one else's.
  writeFileSync(discoveryPath!, '{"pid":1}')
  await server.apply({ enabled: false })
  expect(read()).toEqual({ pid: 1 })
  await server.apply({ enabled: true, port: 0 })
  // Nobody waits for it when Orvane quits.
  void server.stop()
  // `stop` wasn't awaited, so the file must be gone by the time the call returns.
  expect(read).toThrow('ENOENT')
})

test('who asks for the state hears that scripts cannot find the server', async () => {
  const { server } = createApi()
  const { discoveryPath } = server.state()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // A plain file in place of the folder makes writing the discovery file fail. The server still
  // runs and reports the error beside it.
  writeFileSync(dirname(discoveryPath!), 'a file where the folder should be')
  const error = `Scripts can't find it: ${discoveryPath} could not be written (file already exists).`
  expect(await server.apply({ enabled: true, port: 0 })).toMatchObject({ running: true, error })
  rmSync(dirname(discoveryPath!))
  // With the way clear again, the new token makes the server write the file once more, and success
  // takes the error out of the state.
  server.regenerateToken()
  expect(server.state()).not.toHaveProperty('error')
})

test('a new token counts at once, on open connections too', async () => {
  const { server, token, ask } = await startApi()
  expect(await ask('GET', '/v1/health')).toMatchObject({ status: 200 })
  const { token: next } = server.regenerateToken()
  // `ask` still sends the token from the start, which the running server now refuses.
  expect(await ask('GET', '/v1/health')).toMatchObject({ status: 401 })
  expect(next).toMatch(/^[\w-]{32}$/)
  expect(next).not.toBe(token)
  expect(await ask('GET', '/v1/health', { headers: { authorization: `Bearer ${next}` } })).toMatchObject({
    status: 200,
  })
})

test('turned off, the server ends what waits and frees its port, however fast it is switched', async () => {
  const { server, port, ask, openShell, host, mirror } = await startApi()
  const id = await openShell()
  // Prints a line every tenth of a second, so the session doesn't come to rest and the wait below
  // stays open.
  host.writeInput(id, 'while :; do echo x; sleep 0.1; done\r')
  await eventually(() => expect(mirror.screen(id)).toContain('x'))
  const waiting = ask('POST', `/v1/sessions/${id}/wait`, { body: {} })
  // The expectation is attached at once, since the request fails while other things are awaited
  // and would otherwise count as an unhandled rejection.
  const ended = expect(waiting).rejects.toThrow('socket hang up')
  // Gives the request time to reach the server and begin to wait before the switching starts.
  await new Promise(resolve => setTimeout(resolve, 300))

  // None of the four is awaited before the next is called. They still have to take effect in turn,
  // for the second start needs the port that the first one held.
  const changes = [true, false, true, false].map(enabled => server.apply({ enabled, port }))
  expect((await Promise.all(changes)).map(({ running }) => running)).toEqual([true, false, true, false])
  await ended
  const other = createServer()
  onTestFinished(() => void other.close())
  // Listening on the same port works only if the server has let go of it. `other` then keeps it
  // for the next check.
  await new Promise<void>((resolve, reject) => {
    other.once('error', reject).listen(port, '127.0.0.1', resolve)
  })
  const error = `Port ${port} is already in use. Pick another port.`
  const nowhere = { running: false, port: null, url: null, mcpUrl: null }
  expect(await server.apply({ enabled: true, port })).toMatchObject({ ...nowhere, error })
  // 70,000 lies above 65,535, the highest port there is, so listening fails for another reason
  // than a port in use.
  expect((await server.apply({ enabled: true, port: 70_000 })).error).toMatch(/^Could not start: /)
  expect(await server.apply({ enabled: false })).not.toHaveProperty('error')
  // One that was about to listen doesn't outlive the end.
  const started = server.apply({ enabled: true, port: 0 })
  // Comes while the start is still under way, so whichever finishes last must leave the server
  // stopped.
  await server.stop()
  await started
  expect(server.state()).toMatchObject(nowhere)
})

test('a start that finds its port taken makes a new token, for clients may have shown the old one there', async () => {
  const other = createServer()
  onTestFinished(() => void other.close())
  // Takes a port before the server is started, so that its first `apply` meets one in use.
  await new Promise<void>(resolve => other.listen(0, '127.0.0.1', resolve))
  const { port } = other.address() as AddressInfo
  const { server } = createApi()
  const { token: old } = server.state()
  // The start fails, but its state carries the new token, which a later start then uses.
  const { token } = await server.apply({ enabled: true, port })
  expect(token).not.toBe(old)
  // Nobody knew of a port that is tried later.
  expect((await server.apply({ enabled: true, port })).token).toBe(token)
})

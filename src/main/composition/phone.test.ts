/*
 * Tests phone access from outside, with real HTTP requests, WebSockets and terminals. Each test
 * calls `startPhone` for its own server, then lets phones in with `pair`: a `drive` phone may
 * change things, a `watch` phone may only look. What a phone did is checked on the other side, in
 * the store, on the terminal's screen or by what the agent heard. Terminals and agents answer in
 * their own time, so such checks are wrapped in `eventually`. Repeated requests with the same
 * `requestId` stand for a phone whose answer was lost.
 */
import { execFile } from 'node:child_process'
import { createECDH, createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { connect } from 'node:net'
import os, { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import headless from '@xterm/headless'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { PHONE_API } from '../../shared/phone/api'
import { screenMarks } from '../../shared/phone/screen-marks'
import { linesOf } from '../terminal/test-terminals'
import { startPhone } from './test-phone'

const OWNER = { 'tailscale-user-login': 'Ada@example.com', 'x-forwarded-for': '100.64.0.9' }

test('only the page is there for who was not let in, and nothing under another host’s name', async () => {
  const { send, port, pair, window } = await startPhone()
  const drive = await pair('drive')
  const paths = [
    ...Object.values(PHONE_API),
    `${PHONE_API.memo}/a`,
    `${PHONE_API.chat}/a/send`,
    '/',
    '/doc/a/b',
  ]
  // A valid cookie goes along with each of these requests, so the refusal can only come from the
  // host. It's the same 421 for pages, for API paths and for both methods.
  for (const path of paths) {
    for (const method of ['GET', 'POST']) {
      for (const host of [null, 'evil.test', `evil.test:${port}`]) {
        const refused = await send(method, path, { headers: { host, cookie: drive.cookie } })
        expect([refused.status, refused.body]).toEqual([421, { error: 'bad_host' }])
      }
    }
    // The pages and `me` answer people who aren't paired, as the page has to load and learn that
    // it needs a code. The checks below are for the rest of the API.
    if (!path.startsWith('/api/') || path === PHONE_API.me) continue
    expect([path, (await send('GET', path)).status]).toEqual([path, 401])
    // A request that came in over Tailscale's public funnel is refused even with a valid cookie.
    const outside = await send('GET', path, {
      headers: { cookie: drive.cookie, 'tailscale-funnel-request': '?1' },
    })
    expect([outside.status, outside.body]).toEqual([403, { error: 'funnel' }])
    // `null` is what browsers send for sandboxed frames. The last one has this computer's address
    // but another port, which makes it another origin.
    for (const origin of ['null', 'http://evil.test', 'http://127.0.0.1:1']) {
      const foreign = await send('POST', path, { headers: { cookie: drive.cookie, origin } })
      expect([foreign.status, foreign.body]).toEqual([403, { error: 'bad_origin' }])
    }
  }
  expect((await send('GET', PHONE_API.me)).body).toEqual({ access: 'none', reason: 'pairing_required' })
  // No cookie here: the owner's login is enough for full access, without any pairing.
  expect((await send('GET', PHONE_API.me, { headers: OWNER })).body).toMatchObject({
    access: 'full',
    role: 'drive',
    via: 'tailscale',
    login: 'Ada@example.com',
    push: { publicKey: expect.any(String) },
    quickReplies: ['continue', 'yes', 'no', 'retry'],
  })
  // Asked only for the state that it returns, as no pairing is under way. The paired phone isn't
  // listed because all its requests so far were refused.
  const labels = window.ask('cancelPhonePairing').connections.map(({ label, route }) => [label, route])
  expect(labels).toEqual([['Ada@example.com', 'tailscale']])

  // Pages on other ports could have added a cookie before the phone's own.
  const cookies = { cookie: `orvane_phone=${'0'.repeat(64)}; ${drive.cookie}` }
  expect((await send('GET', PHONE_API.me, { headers: cookies })).body).toMatchObject({ via: 'device' })
  // Every account of this computer would be the owner, and Tailscale has yet to tell us its address.
  const here = { ...Object.values(os.networkInterfaces())[0]![0]!, address: OWNER['x-forwarded-for'] }
  // Makes the forwarded address one of this computer's own, under which the same headers no longer
  // prove anything.
  vi.spyOn(os, 'networkInterfaces').mockReturnValue({ tailscale0: [here] })
  // The spy changes the module's default object. Code that imported `networkInterfaces` by name
  // sees the change only after this call.
  syncBuiltinESMExports()
  expect((await send('GET', PHONE_API.me, { headers: OWNER })).body).toMatchObject({ access: 'none' })
  vi.mocked(os.networkInterfaces).mockRestore()
  // Needed again after restoring, or named imports would keep the mock for the tests that follow.
  syncBuiltinESMExports()
})

test('serves its own page, compressed, and no file of the windows', async () => {
  const { folder, send } = await startPhone()
  const load = async (path: string) => {
    const { status, headers, text } = await send('GET', path, { headers: { 'accept-encoding': 'gzip' } })
    return { status, text: text.trim(), headers }
  }
  const page = await load('/?session=a')
  // The query is for the page's own script; the server gives the same page with or without it.
  expect([page.text, page.headers['content-encoding']]).toEqual(['<script>own()</script>', 'gzip'])
  // The hash covers exactly the text between the script tags. A single changed character there,
  // and the browser would no longer run it.
  expect(page.headers['content-security-policy']).toContain(
    `script-src 'self' 'sha256-${createHash('sha256').update('own()').digest('base64')}';`,
  )
  // Tailscale keeps its connections for 90 s. Sent over one that just ends here, a request would be lost.
  expect(Number(/timeout=(\d+)/.exec(String(page.headers['keep-alive']))?.[1])).toBeGreaterThan(90)
  expect((await load('/sw.js')).headers['service-worker-allowed']).toBe('/')
  expect((await load('/assets/chat-1.js')).headers['cache-control']).toContain('immutable')
  expect((await load('/assets/chat-1.css')).text).toBe('style')
  // Icons keep their name when their content changes, so a browser has to ask each time. Built
  // assets carry a changing part in the name and can be kept for good.
  expect((await load('/phone/icon-192.png')).headers['cache-control']).toBe('no-cache')
  // Scripts and pages that belong to the windows, paths that climb out with `..`, a bare folder
  // and the build's own manifest: all look like files that aren't there.
  for (const path of [
    '/assets/main-1.js',
    '/assets/../index.html',
    '/assets/../phone.html',
    '/assets/',
    '/asset-manifest.json',
    '/phone/Icon.png',
    '/phone/../index.html',
  ]) {
    expect([path, (await load(path)).status]).toEqual([path, 404])
  }
  expect((await send('POST', '/')).status).toBe(405)

  // Developers build it anew while it is served.
  const built = join(folder, 'resources/renderer')
  // The script is written before the manifest that names it, so that the manifest at no moment
  // points to a missing file.
  writeFileSync(join(built, 'assets/phone-2.js'), 'newer')
  writeFileSync(join(built, 'asset-manifest.json'), '{"phone.html":{"file":"assets/phone-2.js"}}')
  // Loads the page first, as a browser would. From then on the new script has to be found, without
  // a restart.
  await load('/')
  expect((await load('/assets/phone-2.js')).text).toBe('newer')
})

test('two phones pair; whoever guesses loses the code, and whoever asks again gets the same answer', async () => {
  const { send, pair, window } = await startPhone()
  const watch = await pair('watch', 'Pixel')
  expect((await watch.ask('GET', PHONE_API.me)).body).toMatchObject({ role: 'watch', deviceLabel: 'Pixel' })

  // One code for all requests that follow, so they show what happens to it once it's used.
  const { code } = window.ask('startPhonePairing', 'drive').pairing!
  const once = { code, label: 'Mine', requestId: 'a-long-id-of-the-phone' }
  const https = { 'x-forwarded-proto': 'https' }
  // The forwarded protocol says that the phone came over HTTPS, and that is why the cookie below
  // ends in `Secure`.
  const first = await send('POST', PHONE_API.pair, { body: once, headers: https })
  const again = await send('POST', PHONE_API.pair, { body: once, headers: https })
  expect(first.body).toEqual({ status: 'paired', role: 'drive' })
  const cookie = String(first.headers['set-cookie'])
  // Max-Age counts seconds: 34560000 / 86400 is 400 days.
  expect(cookie).toMatch(
    /^orvane_phone=[0-9a-f]{64}; Path=\/; HttpOnly; SameSite=Strict; Max-Age=34560000; Secure$/,
  )
  // The repeat gets the very same cookie, so a phone that missed the first answer is still let in,
  // as one device and not two.
  expect(again.headers['set-cookie']).toEqual(first.headers['set-cookie'])
  // The code is used up by now. Without an id, or with another one, the request counts as a new
  // phone.
  for (const requestId of [undefined, 'another-id-of-a-phone']) {
    const late = await send('POST', PHONE_API.pair, { body: { ...once, requestId } })
    expect([late.status, late.body]).toEqual([400, { status: 'rejected', reason: 'no_code' }])
  }

  window.ask('startPhonePairing', 'drive')
  // Five wrong tries, not all of them texts. The last can't even be turned into a text without an
  // error, and still has to count as a wrong code.
  for (const wrong of ['', null, 1, [], { toString: 1 }]) {
    expect((await send('POST', PHONE_API.pair, { body: { code: wrong } })).body.reason).toBe('wrong_code')
  }
  const state = await window.ask('getPhoneState')
  // The fifth try has ended the pairing, while the two phones that were paired before stay.
  expect([state.pairing, state.devices.map(({ label }) => label)]).toEqual([null, ['Pixel', 'Mine']])
  expect([state.phoneUrl, state.tailscale.owner]).toEqual(['https://mac.tail1.ts.net/', 'ada@example.com'])
})

test('lists sessions, and changes them for who may', async () => {
  const { pair, openShell, service, store, window, sessionFolders } = await startPhone()
  const [drive, watch] = [await pair('drive', 'Ada’s phone'), await pair('watch')]
  const [one, two] = [await openShell(), await openShell()]
  const post = (path: string, body: unknown, phone = drive) => phone.ask('POST', path, body)
  const rows = async () => (await watch.ask('GET', PHONE_API.sessions)).body.sessions
  expect((await rows()).map(({ state }: { state: string }) => state)).toEqual(['idle', 'idle'])

  // The bodies are all unusable, yet the answer is `view_only`: the role is checked before the
  // body is looked at.
  for (const [path, body] of [
    ['rename', 'bad json'],
    ['pin', {}],
    ['folder', {}],
    ['end', {}],
    ['memo', {}],
  ] as const) {
    expect((await post(`/api/phone/${path}/${one}`, body, watch)).body.error).toBe('view_only')
  }
  expect((await post(`${PHONE_API.rename}/${one}`, { name: ' \n' })).body.error).toBe('empty_name')
  // The space in front is cut off first, then the name is shortened from 200 characters to 80.
  expect((await post(`${PHONE_API.rename}/${one}`, { name: ` ${'n'.repeat(200)}` })).body).toEqual({
    name: 'n'.repeat(80),
  })
  // `%zz` can't be decoded. It has to be answered like an unknown session and not break the
  // request.
  expect((await post(`${PHONE_API.rename}/%zz`, { name: 'x' })).status).toBe(404)
  // The text 'true' isn't taken for the boolean.
  expect((await post(`${PHONE_API.pin}/${two}`, { pinned: 'true' })).status).toBe(400)
  expect((await post(`${PHONE_API.pin}/${two}`, { pinned: true })).body).toEqual({ pinned: true })
  const folder = sessionFolders.create('Filed')!
  const move = (folderId: unknown) => post(`${PHONE_API.folder}/${one}`, { folderId })
  // An empty id is malformed and gives a 400. 'Filed' is the folder's name, and a folder is found
  // by its id alone.
  expect([(await move('')).status, (await move('Filed')).body]).toEqual([400, { error: 'unknown_folder' }])
  expect((await move(folder.id)).body).toEqual({ sessionFolderId: folder.id })
  expect(await rows()).toMatchObject([
    { id: one, sessionFolderId: folder.id },
    { id: two, pinned: true },
  ])

  const related = (await watch.ask('GET', `${PHONE_API.related}/${one}`)).body
  expect(related).toEqual({ name: 'n'.repeat(80), below: [], above: [], beside: [], also: [] })
  // Paths that change something exist only for POST.
  expect((await drive.ask('GET', `${PHONE_API.rename}/${one}`)).body).toEqual({ error: 'not_found' })

  const requestId = 'end'
  // The second request comes when the session is gone. Its id brings back the first answer;
  // without one, below, the same request gives a 404.
  const ended = await post(`${PHONE_API.end}/${one}`, { requestId })
  expect([ended.body, (await post(`${PHONE_API.end}/${one}`, { requestId })).body]).toEqual(
    Array(2).fill({ status: 'ended' }),
  )
  expect((await post(`${PHONE_API.end}/${one}`, {})).status).toBe(404)
  const name = 'n'.repeat(80)
  // The window learns the name the session had and the label that the phone was paired with.
  expect(window.told).toContainEqual(['phoneEndedSession', { sessionId: one, name, by: 'Ada’s phone' }])
  // Nothing is left hidden, and of the two sessions only the second is still stored.
  expect([service.hiddenSessionIds(), store.get('workspaces')![0]!.sessions.length]).toEqual([[], 1])
})

test('a message whose answer was lost is sent once', async () => {
  const { pair, open, eventLog, window } = await startPhone()
  const [drive, watch] = [await pair('drive'), await pair('watch')]
  const agent = await open('claude')
  const chat = (action: string) => `${PHONE_API.chat}/${agent.id}/${action}`
  const events = watch.open(chat('events'))
  // Waits until the stream is open; a change before that would not be heard.
  await eventually(() => expect(events.heard).toContainEqual({ type: 'threads' }))

  const send = { text: 'Hello from the phone', requestId: 'r1' }
  expect((await watch.ask('POST', chat('send'), send)).body.error).toBe('view_only')
  // Both at once: the first is still being typed when the second comes.
  const answers = await Promise.all([1, 2].map(() => drive.ask('POST', chat('send'), send)))
  // Both get the result of the one message that is typed.
  expect(answers.map(({ body }) => body)).toEqual(Array(2).fill({ status: 'sent' }))
  // A third time, now that the first is long done.
  await drive.ask('POST', chat('send'), send)
  await eventually(async () =>
    expect((await watch.ask('GET', chat('conversation'))).body).toMatchObject({
      totalTurns: 2,
      working: false,
    }),
  )
  // A moment that has already passed: the phone's wish is too old to be carried out, whatever the
  // agent is doing.
  const stop = { until: Date.now() - 1 }
  expect((await drive.ask('POST', chat('interrupt'), stop)).body.error).toBe('late')
  // Three requests from the phone that may type, and one message at the agent.
  expect(agent.heard()).toEqual(['Hello from the phone'])
  await eventually(() =>
    expect(events.heard).toContainEqual({ type: 'changed', revision: expect.any(Number) }),
  )
  // The log holds the length and not the words: 'Hello from the phone' has 20 characters.
  expect(eventLog.events(agent.id)).toContainEqual(
    expect.objectContaining({ kind: 'phone-input', detail: 'chat message sent (20 chars)' }),
  )

  // A page that holds turns gets only what is new.
  const all = (await watch.ask('POST', chat('conversation'), { limit: 20, known: [] })).body
  // The message and its answer. Once their ids are given as known, the next request brings no
  // turns.
  expect(all.changed).toHaveLength(2)
  const { changed } = (await watch.ask('POST', chat('conversation'), { limit: 20, known: all.turnIds })).body
  expect(changed).toEqual([])

  // Requests that make no sense get a 400. Those that are well formed but find nothing to do get a
  // 200 with the reason, so a phone can tell a mistake from a state.
  for (const [action, body, status, reason] of [
    ['answer', {}, 400, 'bad_answer'],
    ['fork', { request: 'text' }, 400, 'failed'],
    ['send-queued-now', {}, 200, 'empty'],
    ['interrupt', {}, 200, 'not_working'],
    ['send', { text: 'For the one before', conversation: 'another' }, 200, 'conversation_changed'],
  ] as const) {
    expect(await drive.ask('POST', chat(action), body)).toMatchObject({
      status,
      body: { status: 'rejected', reason },
    })
  }
  expect((await drive.ask('POST', chat('discard-queued'), {})).body).toEqual({
    status: 'ok',
    discarded: false,
  })
  expect((await drive.ask('POST', chat('summary'), {})).status).toBe(404)
  expect((await drive.ask('PUT', chat('send'))).status).toBe(405)
  expect((await drive.ask('GET', `${PHONE_API.chat}/nobody/conversation`)).body).toEqual({
    error: 'unknown_session',
  })
  // What was typed is not typed again either when phones were off meanwhile.
  await window.ask('setPhoneEnabled', false)
  await window.ask('setPhoneEnabled', true)
  // The earlier result is no longer known after the restart. Typing again might double the
  // message, so the person is asked to look.
  expect((await drive.ask('POST', chat('send'), send)).body).toMatchObject({
    status: 'rejected',
    message: 'Look whether your message arrived before you send it again.',
  })
  expect(agent.heard()).toEqual(['Hello from the phone'])
  expect((await watch.ask('GET', `${chat('files')}?q=a`)).body).toEqual({ files: [] })
  // The phone's cookie is valid here too; the browser's own note that another site asks is enough
  // to refuse.
  const foreign = await watch.ask('GET', `${chat('mentions')}?q=a`, undefined, {
    'sec-fetch-site': 'cross-site',
  })
  expect(foreign.body).toEqual({ error: 'cross_site' })
})

test('files, pictures and documents of a chat open to phones that may type', async () => {
  const { pair, open, folder } = await startPhone()
  const [drive, watch] = [await pair('drive'), await pair('watch')]
  // The second argument is what the agent does: it takes one message, then names two files in its
  // answer. Only through that answer do they become part of the chat.
  const agent = await open(
    'claude',
    `hear(await agent.message())
    agent.answer('See report/notes.md and report/index.html')`,
  )
  const chat = (action: string) => `${PHONE_API.chat}/${agent.id}/${action}`
  mkdirSync(join(folder, 'report'))
  const write = (name: string, content: string) => {
    const path = join(folder, 'report', name)
    writeFileSync(path, content)
    return path
  }
  // The password line is there to be masked, and the `&amp;` in the next file to be decoded in the
  // title.
  const notes = write('notes.md', `# Notes\npassword=hunter2222\n`)
  const page = write('index.html', '<!doctype html><title>Plan &amp; cost</title><img src=a.png>')
  write('a.png', 'picture')
  // Lies in the same folder, but nothing in the chat names it.
  write('b.md', 'not open')

  const attached = await drive.ask('POST', `${chat('attach')}?name=a.png&requestId=x`, Buffer.from('png'))
  const again = await drive.ask('POST', `${chat('attach')}?name=a.png&requestId=x`, Buffer.from('png'))
  expect(attached.body).toEqual({ status: 'attached', path: expect.stringMatching(/\.png$/) })
  // The same path again, so a repeated upload leaves the phone with one attachment.
  expect(again.body).toEqual(attached.body)
  await drive.ask('POST', chat('send'), { text: `See @${attached.body.path}` })
  // The second turn is the agent's answer. Before it has been read, the files below aren't
  // mentioned yet.
  await eventually(async () => expect((await drive.ask('GET', chat('conversation'))).body.totalTurns).toBe(2))

  const image = `${chat('image')}?ref=${encodeURIComponent(`attachment:${attached.body.path}`)}`
  expect((await drive.ask('GET', image)).body.image).toBe(`data:image/png;base64,${btoa('png')}`)
  // A phone that only watches gets an empty result here and not an error.
  expect((await watch.ask('GET', image)).body).toEqual({ image: null })

  const file = (path: string) => `?${new URLSearchParams({ session: agent.id, path })}`
  const info = (await drive.ask('GET', PHONE_API.file + file(notes))).body
  // What is shown in the page has the value masked and counts how many were. The file itself is
  // untouched, as the download just below proves.
  expect(info).toMatchObject({
    kind: 'text',
    content: '# Notes\npassword=[REDACTED]\n',
    maskedValues: 1,
    language: 'md',
  })
  const raw = await drive.ask('GET', `${info.rawUrl}&download=1`)
  expect([raw.text, raw.headers['content-disposition']]).toEqual([
    readFileSync(notes, 'utf8'),
    "attachment; filename*=UTF-8''notes.md",
  ])
  expect((await watch.ask('GET', PHONE_API.file + file(notes))).body.reason).toBe('view_only')
  // A path outside the chat is refused for not being named, with the same answer whether or not
  // the file exists.
  expect((await drive.ask('GET', PHONE_API.file + file(join(homedir(), '.bash_profile')))).body).toEqual({
    status: 'refused',
    reason: 'not_mentioned',
    message: 'Not named in this chat',
  })

  const openDocument = (path: string, phone = drive) =>
    phone.ask('POST', PHONE_API.docOpen, { session: agent.id, path })
  const opened = (await openDocument(page)).body
  expect(opened).toMatchObject({
    title: 'Plan & cost',
    rel: 'index.html',
    target: { id: agent.id, agent: 'claude' },
  })
  expect((await openDocument(notes)).body.reason).toBe('not_html')
  expect((await openDocument(page, watch)).body.message).toContain('to open documents')
  // A frame has no cookie.
  const frame = await drive.ask('GET', opened.url, undefined, { cookie: '' })
  // The bridge script goes in right after the doctype, which has to stay first, and the rest of
  // the document is left as it was.
  expect(frame.text).toBe(
    '<!doctype html><script>bridge()</script><title>Plan &amp; cost</title><img src=a.png>',
  )
  // The semicolon after `allow-forms` matters: there is no `allow-same-origin`, so the document
  // can't act as the phone's own page.
  expect(frame.headers['content-security-policy']).toContain('sandbox allow-scripts allow-forms; default-src')
  const beside = opened.url.replace('index.html', '')
  expect((await drive.ask('GET', `${beside}a.png`)).text).toBe('picture')
  const head = await drive.ask('HEAD', opened.url)
  // No body, but the length that GET would have. Characters and bytes are the same number because
  // the text is plain ASCII.
  expect([head.text, Number(head.headers['content-length'])]).toEqual(['', frame.text.length])
  // Another file beside the page, an encoded way up into the data folder, and the folder itself.
  for (const path of ['b.md', '..%2fuser-data%2fa.png', '']) {
    expect((await drive.ask('GET', beside + path)).status).toBe(404)
  }
})

test('a terminal is shown from its snapshot on, and typed into once', async () => {
  const { pair, openShell, host, mirror } = await startPhone()
  const [drive, watch] = [await pair('drive'), await pair('watch')]
  const id = await openShell()
  const path = `${PHONE_API.terminal}?session=${id}`
  const [typing, watching] = [drive.open(path), watch.open(path)]
  await eventually(() =>
    expect(typing.heard[0]).toMatchObject({ type: 'snapshot', cols: 100, role: 'drive' }),
  )
  await eventually(() => expect(watching.heard[0]).toMatchObject({ type: 'snapshot', role: 'watch' }))
  // The command as typed reads `a$((1+1))b`, so `a2b` on the screen can only be its output and
  // never the echo of the keys.
  for (let times = 0; times < 2; times++)
    typing.say({ type: 'input', data: 'echo a$((1+1))b\r', requestId: 'r' })
  await eventually(() => expect(typing.heard.filter(({ type }) => type === 'typed')).toHaveLength(2))
  const shown = () => watching.heard.map(({ data }) => data).join('')
  await eventually(() => expect(shown()).toContain('a2b'))
  // Both inputs were answered with `typed`, but the line is there once: the second was recognised
  // by its id.
  expect(mirror.screen(id).filter(line => line === 'a2b')).toHaveLength(1)

  for (const [message, reason] of [
    ['[]', 'bad_message'],
    [{ type: 'ping' }, 'bad_message'],
    [{ cols: 100 }, 'resize_not_allowed'],
    [{ type: 'input', data: 'x'.repeat(16_001) }, 'too_large'],
  ] as const) {
    // One at a time, since only the newest message is compared. An error doesn't close the
    // connection, or the next one couldn't be sent.
    typing.say(message)
    await eventually(() => expect(typing.heard.at(-1)).toMatchObject({ type: 'error', reason }))
  }
  // An empty input is passed over in silence. That is why exactly one error is counted below, the
  // one for `exit`.
  watching.say({ type: 'input', data: '' })
  watching.say({ type: 'input', data: 'exit\r' })
  await eventually(() => expect(watching.heard.at(-1)).toMatchObject({ type: 'error', reason: 'view_only' }))
  expect(watching.heard.filter(({ type }) => type === 'error')).toHaveLength(1)
  host.resizeTerminal(id, 90, 20)
  await eventually(() => expect(watching.heard).toContainEqual({ type: 'size', cols: 90, rows: 20 }))

  typing.say({ type: 'input', data: 'exit\r' })
  // Code 1000 is the regular end of a WebSocket: phones can tell that the shell ended and the
  // connection wasn't lost.
  await eventually(() => expect([typing.state.closed, watching.state.closed]).toEqual([1000, 1000]))
  expect(watching.heard.at(-1)).toEqual({ type: 'exit' })
  // The terminal outlives its shell, until the next one starts.
  const late = drive.open(path)
  await eventually(() => expect(late.state.closed).toBe(1000))
  // No snapshot first, only the news that it's over.
  expect(late.heard).toEqual([{ type: 'exit' }])
  host.restartShell(id)
  const next = drive.open(path)
  await eventually(() => expect(next.heard[0]).toMatchObject({ type: 'snapshot' }))
})

test('a finger scrolls in the history of a program that fills the screen, and types nothing into a shell', async () => {
  const { pair, openShell, host, mirror } = await startPhone()
  const [drive, watch] = [await pair('drive'), await pair('watch')]
  const id = await openShell()
  const path = `${PHONE_API.terminal}?session=${id}`
  const [finger, onlooker] = [drive.open(path), watch.open(path)]
  for (const { heard } of [finger, onlooker]) {
    await eventually(() => expect(heard[0]).toMatchObject({ type: 'snapshot' }))
  }
  // Switches to the alternate screen and turns on mouse reports in the SGR format, then shows what
  // arrives. One report has 12 bytes, so after two of them `head` still waits for a 25th, and the
  // program's screen stays up while it is checked.
  const program = String.raw`printf '\e[?1049h\e[?1000h\e[?1006h'; echo up; stty -icanon; head -c 25 | cat -v; printf '\e[?1049l\e[?1000l'`
  // Comes while the shell is in front, which asked for no mouse reports. Nothing may be typed into
  // it, or the command on the next line would be spoiled.
  finger.say({ type: 'wheel', rows: -2 })
  host.writeInput(id, `clear; ${program}\r`)
  await eventually(() => expect(mirror.screen(id)).toContain('up'))
  // From the phone that only watches. Had it counted, reports with 65, the wheel turned down,
  // would show up.
  onlooker.say({ type: 'wheel', rows: 3 })
  finger.say({ type: 'wheel', rows: -2 })
  // Two rows up make two reports with 64, the wheel turned up. They are placed at column 51, just
  // past the middle of 100 columns.
  await eventually(() => expect(mirror.screen(id).join('')).toContain('^[[<64;51;16M^[[<64;51;16M'))
  expect(mirror.screen(id).join('')).not.toContain('<65')
  // Scrolling that has no effect isn't an error, for either phone.
  for (const { heard } of [finger, onlooker]) expect(heard.some(({ type }) => type === 'error')).toBe(false)
})

test('what a phone types goes only to whom its screen shows', async () => {
  const { pair, open, openShell, mirror, host } = await startPhone()
  const phone = await pair('drive')
  const agent = await open(
    'claude',
    `hear(await agent.message())
    told()
    hear(await agent.choose('permission', { command: 'git push --force' }))
    hear(await agent.message())`,
  )
  const shell = await openShell()
  const connect = async (id: string) => {
    const view = phone.open(`${PHONE_API.terminal}?session=${id}`)
    await eventually(() => expect(view.heard[0]).toMatchObject({ type: 'snapshot' }))
    // Gives each message an id of its own, such as `…-1` and `…-2`, unless the test passes one to
    // repeat it.
    let asked = 0
    /** Answers what became of it. */
    const say = async (message: object, requestId = `${id}-${++asked}`) => {
      const isAnswer = (one: Record<string, unknown>) => one['requestId'] === requestId
      // Ids are used twice on purpose, so an answer to the earlier message may already be there.
      // Only one more than before is the new answer.
      const before = view.heard.filter(isAnswer).length
      view.say({ requestId, ...message })
      await eventually(() => expect(view.heard.filter(isAnswer).length).toBe(before + 1))
      // A refusal carries words and is returned as those; success has none, so its type `typed` is
      // returned.
      const { type, message: words } = view.heard.findLast(isAnswer)!
      return words ?? type
    }
    // By default the phone has just seen the present screen and allows three seconds. `fields`
    // comes last, so a test can put in an old screen or a time that has passed.
    const type = (data: string, fields: object = {}, requestId?: string) =>
      say({ type: 'input', data, until: Date.now() + 3000, seen: shown(id), ...fields }, requestId)
    return { say, type }
  }
  const shown = (id: string) => screenMarks(mirror.screen(id))
  const enter = true

  const toAgent = await connect(agent.id)
  // The marks of the screen before the agent asks anything, kept to play a phone that lags behind.
  const calm = shown(agent.id)
  expect(await toAgent.type('Go on', { enter }, 'line')).toBe('typed')
  await eventually(() => expect(agent.heard()).toEqual(['Go on']))
  agent.tell()
  await eventually(() => expect(mirror.screen(agent.id).join()).toContain('git push --force'))
  // The screen of the phone still has the input box.
  expect(await toAgent.type('\r', { seen: calm })).toContain('Not typed.')
  // A bare digit would choose an option in the question, so an outdated screen holds it back as
  // well.
  expect(await toAgent.type('1', { seen: calm })).toContain('Not typed.')
  // Here the screen is right and only the time has run out.
  expect(await toAgent.type('\r', { until: Date.now() - 1 })).toContain('Not typed.')
  expect(await toAgent.type('\x1b[B')).toBe('typed')
  // The arrow key has moved the selection, so the marks are taken again before Enter.
  expect(await toAgent.type('\r', { seen: shown(agent.id) })).toBe('typed')
  await eventually(() => expect(agent.heard()).toHaveLength(2))
  const talking = shown(agent.id)
  // Ends the agent, after which the shell takes the keys in the same terminal.
  host.writeInput(agent.id, '\x03\x03')
  await eventually(async () => expect((await host.frontProgram(agent.id))?.reader).toBe('shell'))
  await eventually(() => expect(mirror.inputLine(agent.id).before).toMatch(/\$ $/))
  // Meant for the agent but, with the agent gone, it would run as a command. The prompt below has
  // to be still empty.
  expect(await toAgent.type('touch wrong', { enter, seen: talking })).toContain('Not typed.')
  expect(mirror.inputLine(agent.id).before).toMatch(/\$ $/)

  const toShell = await connect(shell)
  // The first `read` takes one key without Enter, the second a whole line. At the end both answers
  // are printed together.
  const ask = 'read -n1 -p "Delete? " a; read -p "All of it? " b; echo "[$a$b]"'
  expect(await toShell.type(`bash -c '${ask}'`, { enter })).toBe('typed')
  await eventually(() => expect(mirror.inputLine(shell).before).toBe('Delete? '))
  // The text is an answer by itself, and its Enter would be one to the next question.
  expect(await toShell.type('y', { enter })).toContain('before Enter')
  // The `y` was typed and answered the first question; its Enter was held back. So `no` goes to
  // the second, and the output is `[yno]`.
  expect(await toShell.type('no', { enter })).toBe('typed')
  await eventually(() => expect(mirror.screen(shell)).toContain('[yno]'))

  // Whoever asks for a line settles that it isn't typed any more.
  expect(await toShell.say({ type: 'ask' }, 'lost')).toContain('Not typed.')
  // Asking for `lost` has settled it as not typed, so the line that arrives afterwards under that
  // id is turned away.
  expect(await toShell.type('echo late', { enter }, 'lost')).toContain('Not typed.')
  // This id was really typed at the start, and asking still says so.
  expect(await toAgent.say({ type: 'ask' }, 'line')).toBe('typed')
  expect(mirror.screen(shell).join()).not.toContain('late')
})

test('whatever a phone holds ends with its access, and the others notice nothing', async () => {
  const { pair, open, openShell, window, chats, send, folder } = await startPhone()
  const [lost, kept] = [await pair('drive', 'lost'), await pair('drive', 'kept')]
  const shell = await openShell()
  // After the second message the agent works for a minute, which keeps whatever the phones send in
  // the queue.
  const agent = await open(
    'claude',
    `hear(await agent.message())
    agent.answer('See out/big.bin')
    hear(await agent.message())
    await agent.work(60_000)`,
  )
  const chat = (action: string) => `${PHONE_API.chat}/${agent.id}/${action}`
  mkdirSync(join(folder, 'out'))
  const big = join(folder, 'out/big.bin')
  // Large enough that neither download can be over before the access is taken away.
  writeFileSync(big, Buffer.alloc(60 * 1024 * 1024))
  await chats.send(agent.id, 'Where?')
  await agent.shows({ working: false, totalTurns: 2 })
  await chats.send(agent.id, 'Work')
  await agent.shows({ working: true })
  for (const phone of [lost, kept]) {
    expect(
      (await phone.ask('POST', chat('send'), { text: phone === lost ? 'mine' : 'other' })).body.status,
    ).toBe('queued')
  }
  const file = `${PHONE_API.fileRaw}?${new URLSearchParams({ session: agent.id, path: big })}`
  const downloads = [lost, kept].map(phone => phone.download(file))
  // Each phone holds a terminal and a chat's events besides its download and its queued message.
  const holds = [lost, kept].map(phone => [
    phone.open(`${PHONE_API.terminal}?session=${shell}`),
    phone.open(chat('events')),
  ])
  // All of it must have begun, otherwise the test would only show that nothing new can start.
  await eventually(() => expect(holds.flat().every(({ heard }) => heard.length > 0)).toBe(true))
  await eventually(() => expect(downloads.every(({ hasBegun }) => hasBegun)).toBe(true))

  const { devices } = await window.ask('getPhoneState')
  window.ask('revokePhoneDevice', devices.find(({ label }) => label === 'lost')!.id)
  // Both of the removed phone's connections end with 4401, which tells its page that the access is
  // gone.
  await eventually(() => expect(holds[0]!.map(({ state }) => state.closed)).toEqual([4401, 4401]))
  for (const download of downloads) download.resume()
  // Both are read on only now. The removed phone's file stays incomplete, the other one arrives
  // whole.
  await eventually(() => expect(downloads.map(({ isWhole }) => isWhole)).toEqual([false, true]))
  const { queued } = await chats.getConversation(agent.id)
  expect(downloads[1]!.size).toBe(60 * 1024 * 1024)
  // The removed phone's message leaves the queue before the agent sees it; the other phone's
  // stays.
  expect(queued.map(({ text }) => text)).toEqual(['other'])
  expect((await lost.ask('GET', PHONE_API.sessions)).status).toBe(401)
  expect((await kept.ask('GET', PHONE_API.sessions)).status).toBe(200)
  expect(holds[1]!.map(({ state }) => state.closed)).toEqual([null, null])

  const off = await window.ask('setPhoneEnabled', false)
  expect(off).toMatchObject({ running: false, port: null, localUrl: null, connected: 0 })
  // 1006 is what a WebSocket reports when the connection ends without a closing message.
  await eventually(() => expect(holds[1]!.map(({ state }) => state.closed)).toEqual([1006, 1006]))
  // The remaining phone's message goes too, once phones are turned off altogether.
  expect((await chats.getConversation(agent.id)).queued).toEqual([])
  // A connection that was kept from the last request may only now turn out to have ended.
  await eventually(() => expect(send('GET', '/')).rejects.toThrow('ECONNREFUSED'))
})

test('a terminal that prints without end reaches phones that come and go, each line once and in order', async () => {
  const { pair, openShell, host } = await startPhone()
  const phone = await pair('watch')
  const id = await openShell()
  host.writeInput(id, 'i=0; while :; do echo line $((i++)); done\r')
  const views = []
  // Each phone joins while the output is already running, so each has another point where its
  // snapshot ends and the live output begins. The earlier ones stay connected.
  for (let come = 0; come < 3; come++) {
    const view = phone.open(`${PHONE_API.terminal}?session=${id}`)
    await eventually(() => expect(view.heard.length).toBeGreaterThan(20))
    views.push(view)
  }
  for (const { heard } of views) {
    const { cols, rows, data } = heard[0] as { cols: number; rows: number; data: string }
    // Replays what the phone got in a terminal of the same size. The long scrollback keeps early
    // lines from being pushed out before they are counted.
    const terminal = new headless.Terminal({ cols, rows, scrollback: 100_000, allowProposedApi: true })
    terminal.write(data)
    const output = heard.slice(1).map(message => message['data'])
    // Writing is asynchronous; the callback comes when everything has been taken in.
    await new Promise<void>(resolve => terminal.write(output.join(''), resolve))
    // Keeps only whole lines of this form, so the typed command and a line cut at the top are left
    // out.
    const numbers = linesOf(terminal).flatMap(line => (/^line \d+$/.test(line) ? Number(line.slice(5)) : []))
    // A phone may join at any number. If the first is 40, the next ones have to be 41, 42 and so
    // on: a gap or a repeat at the seam would show.
    const [first = 0] = numbers
    // The last line may still be on its way.
    expect(numbers.slice(0, -1)).toEqual(numbers.slice(0, -1).map((_, index) => first + index))
    // Makes sure that there was something to compare, as an empty list would pass the check above.
    expect(numbers.length).toBeGreaterThan(100)
  }
})

test('phones are turned off at once, also those that answer nothing', async () => {
  const { pair, openShell, window, port } = await startPhone()
  const phone = await pair('drive')
  const view = phone.open(`${PHONE_API.terminal}?session=${await openShell()}`)
  await eventually(() => expect(view.heard).toHaveLength(1))
  // The phone stops reading, so it won't answer when the server wants to close the connection.
  view.pause()
  // With `allowHalfOpen` this side stays open after the server has ended its own, so here too no
  // answer comes.
  const stranger = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
  onTestFinished(() => void stranger.destroy())
  stranger.write(
    `GET ${PHONE_API.terminal} HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`,
  )
  const [refusal] = await once(stranger, 'data')
  expect(String(refusal)).toMatch(/^HTTP\/1.1 401 Unauthorized\r\n/)
  // Not awaited, so phones are turned off while the removal may still be under way.
  window.ask('revokeAllPhoneDevices')
  const begun = performance.now()
  expect((await window.ask('setPhoneEnabled', false)).running).toBe(false)
  // A generous limit for slow machines; waiting for either of the two silent connections would
  // exceed it.
  expect(performance.now() - begun).toBeLessThan(5000)
})

test('strangers can’t take the connections of phones, nor have anything read that they send', async () => {
  const { pair, port } = await startPhone()
  const { cookie } = await pair('drive')
  const connection = async (text = '') => {
    const socket = connect({ port, host: '127.0.0.1' })
    onTestFinished(() => void socket.destroy())
    const seen = { socket, heard: '', hasEnded: false }
    socket.on('data', data => {
      seen.heard += data
    })
    // An error is expected when the server cuts a connection. Without a listener it would bring
    // down the test run.
    socket
      .on('error', () => {})
      .on('close', () => {
        seen.hasEnded = true
      })
    await once(socket, 'connect')
    socket.write(text)
    return seen
  }
  // Each header in `more` has to bring its own line end; the empty line that closes the request is
  // added here.
  const ask = (path: string, more = '') => `GET ${path} HTTP/1.1\r\nHost: localhost\r\n${more}\r\n`
  const fromPhone = ask(PHONE_API.me, `Cookie: ${cookie}\r\n`)

  const phone = await connection(fromPhone)
  const shared = await connection(fromPhone)
  // One answer on each connection. The `s` flag lets the pattern reach across the lines between
  // them.
  await eventually(() => expect(phone.heard + shared.heard).toMatch(/"full".+"full"/s))
  // What somebody else asks for over the same connection is nothing of the phone's, who may ask there next.
  shared.socket.write(ask(PHONE_API.sessions))
  // Access is decided for each request by its own cookie, and not once for the connection.
  await eventually(() => expect(shared.heard).toContain('pairing_required'))
  const strangers: Awaited<ReturnType<typeof connection>>[] = []
  // Connections that never ask for anything. The oldest of them have to make way, while those that
  // a phone has used and the newest one stay.
  for (let come = 0; come < 401; come++) strangers.push(await connection())
  await eventually(() => expect([strangers[0]!.hasEnded, strangers[1]!.hasEnded]).toEqual([true, true]))
  expect([phone, shared, strangers.at(-1)!].map(({ hasEnded }) => hasEnded)).toEqual([false, false, false])
  // The phone's connection isn't just open, it still answers.
  phone.socket.write(fromPhone)
  await eventually(() => expect(phone.heard.match(/"full"/g)).toHaveLength(2))

  // Three requests in one go, without waiting for the first answer, end the connection.
  const hasty = await connection(ask('/').repeat(3))
  await eventually(() => expect(hasty.hasEnded).toBe(true))
  // Announces 50 MB on paths of every kind, whether or not they take a body, and starts to send
  // them.
  const cutOff = [PHONE_API.pair, PHONE_API.sessions, PHONE_API.me, '/', '/doc/a/b'].map(async path => {
    const { socket } = await connection(
      `POST ${path} HTTP/1.1\r\nHost: localhost\r\nContent-Length: 50000000\r\n\r\n`,
    )
    socket.write(Buffer.alloc(50_000_000))
    // `close` passes on whether the socket ended with an error. The `true` expected below
    // therefore means that it was cut off and not closed after everything was read.
    return new Promise(resolve => socket.on('close', resolve))
  })
  expect(await Promise.all(cutOff)).toEqual(Array(5).fill(true))
})

test('an agent that asks alerts the phone, which answers it there', async () => {
  const { pair, open, alerts, store } = await startPhone()
  const phone = await pair('drive')
  // Web Push wants a public key on this curve and a secret of 16 bytes, so the subscription has to
  // have the right form to be accepted.
  const p256dh = createECDH('prime256v1').generateKeys('base64url')
  const keys = { p256dh, auth: Buffer.alloc(16).toString('base64url') }
  const subscribe = (endpoint: string) =>
    phone.ask('POST', PHONE_API.pushSubscribe, { subscription: { endpoint, keys } })
  // Refused for the address alone, which isn't HTTPS; the keys are the same as in the next one.
  expect((await subscribe('http://push.test/a')).body).toEqual({ error: 'bad_subscription' })
  expect((await subscribe('https://push.test/a')).body).toEqual({ status: 'subscribed' })

  // The command contains a token, so that its masking can be checked in what the phone is shown.
  const agent = await open(
    'claude',
    `hear(await agent.message())
    hear(await agent.choose('permission', { command: 'curl -H "token=abcdefgh123"' }))`,
  )
  const path = (action: string) => `${PHONE_API.chat}/${agent.id}/${action}`
  await phone.ask('POST', path('send'), { text: 'Go' })
  // Each alert is one line of JSON in this file, in the order sent.
  const sent = () =>
    readFileSync(alerts, 'utf8')
      .trim()
      .split('\n')
      .map(line => JSON.parse(line))
  await eventually(() => expect(sent()).toHaveLength(1))
  const { name } = store.get('workspaces')![0]!.sessions[0]!
  expect(sent()[0].payload).toMatchObject({
    title: `${name} needs you`,
    url: `/?session=${agent.id}&view=chat`,
  })

  const { prompt } = (await phone.ask('GET', path('conversation'))).body
  expect(JSON.stringify(prompt)).toContain('[REDACTED]')
  // The signature ties the answer to the question that the phone has read, so it can't be taken
  // for the next one.
  const answer = { signature: prompt.signature, optionIndex: 0 }
  // Both at once with the same id: each is told `answered`, and the agent gets a single choice
  // after its first message.
  const answers = [1, 2].map(() => phone.ask('POST', path('answer'), { answer, requestId: 'yes' }))
  expect((await Promise.all(answers)).map(({ body }) => body)).toEqual(Array(2).fill({ status: 'answered' }))
  await eventually(() => expect(agent.heard()).toHaveLength(2))

  const { endpoint } = sent()[0]
  expect((await phone.ask('POST', PHONE_API.pushUnsubscribe, { endpoint })).body).toEqual({
    status: 'unsubscribed',
  })
  // With the only subscription gone, a test alert has nobody to go to.
  expect((await phone.ask('POST', PHONE_API.pushTest, {})).body.status).toBe('none')
})

test('memos are written once and reach the window, and what isn’t there says so', async () => {
  const { pair, openShell, store, events } = await startPhone()
  const phone = await pair('drive')
  const memo = `${PHONE_API.memo}/${await openShell()}`
  const { pages, revision } = (await phone.ask('GET', memo)).body
  expect(pages).toEqual([''])
  // The revision says which state of the memo the phone has changed.
  const write = { pages: ['one', 'two'], revision, requestId: 'w' }
  const saved = await phone.ask('POST', memo, write)
  // Without the id, the second one would find another memo than the phone had read.
  expect((await phone.ask('POST', memo, write)).body).toEqual(saved.body)
  // A new id with the old revision: the first write has already changed the memo, so this one must
  // not overwrite it.
  expect((await phone.ask('POST', memo, { ...write, requestId: 'x' })).body.status).toBe('memo_changed')
  // The first page is stored as `memo` and the others in `memoPages`, although the phone gets and
  // sends one list.
  expect(store.get('workspaces')![0]!.sessions[0]).toMatchObject({ memo: 'one', memoPages: ['two'] })
  expect(events).toContainEqual(expect.objectContaining({ type: 'updated', memoWritten: true }))
  // One byte more than 2 MiB.
  expect((await phone.ask('POST', memo, 'x'.repeat(2 * 1024 * 1024 + 1))).status).toBe(413)

  expect((await phone.ask('GET', PHONE_API.usage)).body).toEqual({ app: {}, ostrel: null })
  expect((await phone.ask('GET', PHONE_API.dock)).body).toEqual({ error: 'dock_not_installed' })
  expect((await phone.ask('GET', PHONE_API.docOpen)).status).toBe(405)
})

// Only root can start a program as another account, so the test is skipped elsewhere.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'another account on this computer can’t pass for the owner or a browser that was paired here, nor use up a code',
  async () => {
    const { port, pair, window } = await startPhone()
    // Browsers bring it to every port of this computer.
    const { cookie } = await pair('drive')
    const ask = async (
      uid: number,
      headers: Record<string, string>,
      path: string = PHONE_API.me,
      more = {},
    ) => {
      // The request has to be made by a process of the other account, so it's written out as a
      // script and run by a second Node.
      const code = `fetch('http://127.0.0.1:${port}${path}', ${JSON.stringify({ headers, ...more })})
        .then(answer => answer.text()).then(text => process.stdout.write(text))`
      // The working folder is `/` because the other account may not be able to enter the present
      // one.
      return JSON.parse((await promisify(execFile)(process.execPath, ['-e', code], { uid, cwd: '/' })).stdout)
    }
    const refused = { access: 'none', reason: 'pairing_required' }
    // The same headers from two accounts: they count when root sends them, and for account 65534
    // they are as good as absent.
    expect(await ask(0, OWNER)).toMatchObject({ access: 'full', via: 'tailscale' })
    expect(await ask(65_534, OWNER)).toEqual(refused)
    expect(await ask(0, { cookie })).toMatchObject({ access: 'full', via: 'device' })
    expect(await ask(65_534, { cookie })).toEqual(refused)
    // Over Tailscale, every account of this computer could bring it.
    expect(await ask(0, { cookie, 'x-forwarded-for': '100.64.0.1' })).toEqual(refused)

    const { pairing } = window.ask('startPhonePairing', 'drive')
    const guess = { method: 'POST', body: '{"code":""}' }
    // More tries than the five that end a pairing elsewhere in these tests. Here they end it only
    // for the account that guessed.
    const guesses = Array.from({ length: 6 }, () => ask(65_534, {}, PHONE_API.pair, guess))
    expect((await Promise.all(guesses)).map(({ reason }) => reason)).toContain('no_code')
    // The code that the window shows is unchanged, so the owner's phone can still use it.
    expect((await window.ask('getPhoneState')).pairing).toEqual(pairing)
  },
)

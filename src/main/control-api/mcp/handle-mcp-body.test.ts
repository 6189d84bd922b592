/*
 * Sends JSON-RPC messages over HTTP to an API that each test starts for itself, and checks what a
 * client of the tools gets back. Most tests go through the /mcp route, so parsing, tool lookup,
 * argument checks and the wording of failures are covered together. Tests that need a terminal
 * open a real shell and type into it, which is why some of them poll until the session has reached
 * the expected state. The layout of a screen is checked by calling formatScreen directly.
 */
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { startApi } from '../test-api'
import { formatScreen } from './format-screen'
import { TOOLS } from './tools/tools'

/**
 * A request without params loses that key when it is turned into JSON, so the handler sees it as
 * missing, not as null.
 */
const rpc = (id: unknown, method: string, params?: unknown) => ({ jsonrpc: '2.0', id, method, params })
const note = (method: string, params?: unknown) => ({ jsonrpc: '2.0', method, params })
const result = (id: unknown, result: unknown) => ({ jsonrpc: '2.0', id, result })
const error = (id: unknown, code: number, message: string) => ({
  jsonrpc: '2.0',
  id,
  error: { code, message },
})

/**
 * An id that can't be read is answered as null, since the handler replaces a missing id with null
 * in errors.
 */
const invalid = (id: unknown) => error(id, -32600, 'Invalid JSON-RPC request')
const speaks = (protocolVersion: string) =>
  expect.objectContaining({ result: expect.objectContaining({ protocolVersion }) })
/**
 * Used in a message without an id below: had it run, a folder named New would exist.
 */
const create = { name: 'create_session_folder', arguments: { name: 'New' } }

// An answer of undefined stands for status 202 with an empty body. That covers a batch of
// notifications, an empty batch and an unknown method without an id. An id of null still counts as
// a request and gets its answer; only a missing id makes a notification. In a mixed batch just the
// messages with an id are answered, in their order.
test.each([
  ['x', error(null, -32700, 'Parse error')],
  [[note('ping'), note('tools/call', create)], undefined],
  [[], undefined],
  [note('unknown'), undefined],
  [
    [rpc(1, 'ping'), note('ping'), rpc(2, 'ping')],
    [result(1, {}), result(2, {})],
  ],
  [rpc(null, 'ping'), result(null, {})],
  [{ jsonrpc: '1.0', id: 3, method: 'ping' }, invalid(3)],
  [{ jsonrpc: '2.0', method: 5 }, invalid(null)],
  [[5], [invalid(null)]],
  [null, invalid(null)],
  [rpc(1, 'resources/list'), error(1, -32601, 'Method not found: resources/list')],
  [rpc(1, 'initialize', { protocolVersion: '2025-03-26' }), speaks('2025-03-26')],
  [rpc(1, 'initialize', { protocolVersion: '2020-01-01' }), speaks('2025-11-25')],
  [rpc(1, 'initialize', { protocolVersion: 7 }), speaks('2025-11-25')],
  [rpc(1, 'initialize'), speaks('2025-11-25')],
])('answers %j', async (body, answer) => {
  const { ask, sessionFolders } = await startApi()
  // The body null is written out as text so that the JSON value null arrives. The row 'x' relies
  // on text being sent without quotes: as a quoted JSON string it would parse and be answered with
  // -32600 instead of -32700.
  const sent = await ask('POST', '/mcp', { body: body === null ? 'null' : body })
  expect(sent).toMatchObject(answer === undefined ? { status: 202, body: '' } : { status: 200, body: answer })
  // Holds for each row, and matters for the notification that names create_session_folder.
  expect(sessionFolders.list()).toEqual([])
})

test('a tool that is called wrongly does nothing, and one that fails says why', async () => {
  const { ask, openShell, mirror, service } = await startApi()
  const session_id = await openShell()
  const call = async (name: unknown, args?: unknown) => {
    const { body } = await ask('POST', '/mcp', { body: rpc(1, 'tools/call', { name, arguments: args }) })
    // Wrong calls come back as a JSON-RPC error, while a tool that ran and failed comes back as a
    // result with isError. Both pass through here, so the expected shape tells them apart.
    return body.error ?? body.result
  }
  const wrong = (message: string) => ({ code: -32602, message })
  const unnamed = wrong('tools/call needs name and an arguments object')
  expect(await call(7)).toEqual(unnamed)
  expect(await call('list_templates', [])).toEqual(unnamed)
  // A name that plain objects inherit must not be found as a tool.
  expect(await call('toString')).toEqual(wrong('Unknown tool: toString'))
  // Taken before the wrong calls, so that the comparison after the loop shows whether any
  // send_input row typed its "x" despite the bad argument beside it.
  const before = mirror.screen(session_id)
  for (const [name, args, message] of [
    ['read_output', { session_id: 5 }, 'session_id must be a string'],
    ['read_output', {}, 'session_id is required'],
    ['read_output', { session_id, mode: 'all' }, 'mode must be "screen" or "tail"'],
    ['send_input', { session_id, text: 'x', wait_seconds: '5' }, 'wait_seconds must be a number'],
    ['send_input', { session_id, text: 'x', keys: [1] }, 'keys must be an array of strings'],
    ['send_input', { session_id, text: 'x', submit: 'no' }, 'submit must be a boolean'],
    ['checklist_list', { status: 'mine' }, 'status must be "open", "done" or "all"'],
    ['set_session_labels', { session_id }, 'Give role, tags or both.'],
    ['move_session_to_folder', { session_id }, 'folder must be a folder id or name, or null'],
  ] as const) {
    expect(await call(name, args), name).toEqual(wrong(message))
  }
  expect(mirror.screen(session_id)).toEqual(before)
  expect(service.descriptions.getSession(session_id).controlledBy).toBe('test')

  // A Refusal reads "code: message" and is a normal result, so the agent sees the reason as the
  // tool's output.
  const failed = (text: string) => ({ content: [{ type: 'text', text }], isError: true })
  const gone = 'not_found: No session with id gone. It may have been closed.'
  expect(await call('close_session', { session_id: 'gone' })).toEqual(failed(gone))
  const badRole = 'bad_role: role must be one of lead, work, talk, watch, or null to clear it.'
  expect(await call('list_sessions', { role: 'boss' })).toEqual(failed(badRole))
  expect(await call('add_host', { name: 'x' })).toEqual(
    failed('unavailable: Editing hosts is not available in this build.'),
  )
  // The fields are called as the tool has them.
  expect(await call('open_session', {})).toEqual(failed('bad_request: Pass path (a folder) or workspace_id.'))
  const isKey = expect.stringContaining('control characters. Those are keys')
  expect((await call('send_input', { session_id, text: '\x03' })).content[0].text).toEqual(isKey)
  const templates = { content: [{ type: 'text', text: '[]' }] }
  // Arguments of null count as none, unlike the array above, which is refused.
  expect(await call('list_templates', null)).toEqual(templates)
})

test('typing answers what became of the text, and the screen if somebody waits for it', async () => {
  const { ask, openShell, host } = await startApi()
  const session_id = await openShell()
  const call = async (name: string, args: object) => {
    const params = { name, arguments: { session_id, ...args } }
    return (await ask('POST', '/mcp', { body: rpc(1, 'tools/call', params) })).body.result.content[0].text
  }
  // A negative wait means no wait, so the answer is JSON about the session and not a screen. The
  // shell works out $((1)), so "one1" can only come from the command's output: the typed text
  // reads "one$((1))".
  const sent = JSON.parse(await call('send_input', { text: 'echo one$((1))', wait_seconds: -1 }))
  expect(sent).toMatchObject({ sent: true, session: { id: session_id } })
  expect(sent.session).not.toHaveProperty('submitted')
  const lines = (await call('send_input', { text: 'echo two$((2))', wait_seconds: 10 })).split('\n')
  expect(lines[0]).toBe(`session ${session_id} (AI Terminal) · state: idle · awaitingInput: false`)
  // The pattern ends right after the seconds, so a wait that timed out would fail here.
  expect(lines[1]).toMatch(/^waited \d+(\.\d)?s$/)
  // The screen holds the output of both commands, though the first call didn't wait for its own.
  expect(lines.slice(2)).toEqual(
    expect.arrayContaining([expect.stringMatching(/^--- screen \(\d+ lines, 100x30\) ---$/), 'one1', 'two2']),
  )
  // Prints a line about every 0.1 seconds so that the session stays busy.
  host.writeInput(session_id, 'while sleep 0.1; do echo x; done\r')
  // The loop needs a moment to start. Until then the shell may still count as idle and the call
  // would report no timeout, so it is asked again.
  await eventually(async () =>
    expect(await call('wait_for_idle', { timeout_seconds: 0 })).toContain(
      '\nwaited 0s · TIMED OUT (still busy)\n',
    ),
  )
})

test('a client that waits for long hears that its answer is on the way', async () => {
  const { openShell, host, mcpUrl, token } = await startApi()
  const session_id = await openShell()
  host.writeInput(session_id, 'while sleep 0.1; do echo x; done\r')
  // Just the interval functions are faked. Timeouts run in real time, so the 3 seconds of the tool
  // call still pass and the timer count below covers intervals alone.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const params = { name: 'wait_for_idle', arguments: { session_id, timeout_seconds: 3 } }
  const asked = fetch(mcpUrl, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify(rpc(1, 'tools/call', params)),
  })
  // The interval starts once the server has the request. Advancing the clock earlier would fire
  // nothing.
  await eventually(() => expect(vi.getTimerCount()).toBe(1))
  vi.advanceTimersByTime(60_000)
  const answer = await asked
  const text = await answer.text()
  // One faked minute puts two spaces before the JSON, which a parser skips as whitespace. The
  // timer count of 0 shows that the interval was cleared once the answer was complete.
  expect([answer.status, text.slice(0, 3), vi.getTimerCount()]).toEqual([200, '  {', 0])
  expect(JSON.parse(text).result.content[0].text).toContain('TIMED OUT')
  vi.useRealTimers()
})

test('a screen says what is odd about it', async () => {
  const { service, openShell } = await startApi()
  // A fixed id and name make the first line predictable.
  const session = { ...service.descriptions.getSession(await openShell()), id: 'id', name: 'N' }
  const output = {
    session,
    mode: 'tail' as const,
    cols: null,
    rows: null,
    lines: ['a', ''],
    suggestion: null,
  }
  const first = `session id (N) · state: ${session.state} · awaitingInput: false`
  // Unknown cols and rows leave the size out, and the empty last line survives as the final line
  // break.
  expect(formatScreen(output)).toBe(`${first}\n--- tail (2 lines) ---\na\n`)
  // With timedOut false the wait is reported without the note on timing out.
  const odd = {
    ...output,
    session: { ...session, screenPartial: true },
    ...{ timedOut: false, waitedMs: 1250, sleptMs: 61_400, suggestion: 'run it' },
  }
  expect(formatScreen(odd).split('\n')).toEqual([
    first,
    'waited 1.3s · the machine slept 61s of that',
    'screen copy started mid-session: output printed before that is missing',
    '--- tail (2 lines) ---',
    'a',
    '',
    '--- input box shows a suggestion (dim text, not typed by anyone): run it ---',
  ])
})

test('agents are told of every tool with its arguments', async () => {
  const { ask } = await startApi()
  const { body } = await ask('POST', '/mcp', { body: rpc(1, 'tools/list') })
  const tools = new Map<string, { properties: object; required?: string[] }>(
    body.result.tools.map((tool: { name: string; inputSchema: never }) => [tool.name, tool.inputSchema]),
  )
  expect([...tools.keys()]).toEqual(TOOLS.map(({ name }) => name))
  // A tool without required fields has no required key at all, not an empty list.
  expect(tools.get('list_hosts')).toEqual({ type: 'object', properties: {} })
  // Null has to be in the type and in the enum, or a client that checks the schema would refuse
  // the value that clears the role.
  expect(tools.get('set_session_labels')).toMatchObject({
    properties: {
      role: { type: ['string', 'null'], enum: ['lead', 'work', 'talk', 'watch', null] },
      tags: { type: 'array', items: { type: 'string' } },
    },
    required: ['session_id'],
  })
  // The names come without the star that marks them as required where the tool is declared.
  expect(tools.get('checklist_check')).toMatchObject({
    properties: { item: { type: ['integer', 'string'] } },
    required: ['checklist', 'item'],
  })
})

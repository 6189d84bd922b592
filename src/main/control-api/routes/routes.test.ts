import { expect, test, vi } from 'vitest'
import type { StatusService } from '../../monitor/status-service'
import { startApi } from '../test-api'
import type { Crons } from './cron-routes'

test('fields of a wrong kind are refused before anything is done', async () => {
  const { ask, openShell, mirror } = await startApi()
  const id = await openShell()
  // Kept for the comparison after the loop: a refused `input` that still typed its `x` would
  // change the screen.
  const before = mirror.screen(id)
  // Gives undefined when the answer carries no error, which is how the accepted requests below are
  // told apart.
  const message = async (...request: Parameters<typeof ask>) => (await ask(...request)).body.error?.message
  expect(await message('GET', '/v1/sessions?scope=mine')).toBe('scope must be "ai" or "all"')
  expect(await message('GET', '/v1/sessions?role=boss')).toMatch(/^role must be one of/)
  // An empty `role` counts as no filter, whereas `boss` goes to the label check and is refused.
  expect(await message('GET', '/v1/sessions?role=')).toBeUndefined()
  expect(await message('GET', `/v1/sessions/${id}/output?lines=abc`)).toBe('lines must be a number')
  expect(await message('GET', `/v1/sessions/${id}/output?lines=&mode=tail`)).toBeUndefined()
  for (const [path, body, text] of [
    ['input', { text: 'x', keys: [1] }, 'keys must be an array of strings'],
    ['input', { text: 1 }, 'text must be a string'],
    ['input', { text: 'x', force: 'yes' }, 'force must be a boolean'],
    ['wait', { timeoutMs: true }, 'timeoutMs must be a number'],
    ['rename', {}, 'name is required'],
    ['labels', {}, 'Give role, tags or both.'],
    ['session-folder', {}, 'folder must be a folder id or name, or null to take the session out.'],
    ['fork', { scope: 'half' }, 'scope must be "whole" or "excerpt".'],
  ] as const) {
    expect(await message('POST', `/v1/sessions/${id}/${path}`, { body }), path).toBe(text)
  }
  expect(mirror.screen(id)).toEqual(before)
  // A number may come as text with spaces around it. Zero leaves no time to wait, so the answer is
  // `timedOut`.
  const wait = { body: { timeoutMs: ' 0 ' } }
  expect((await ask('POST', `/v1/sessions/${id}/wait`, wait)).body).toMatchObject({ timedOut: true })
})

test('answers tell whether something was made', async () => {
  const { ask, openShell } = await startApi()
  const [a, b] = [await openShell(), await openShell()]
  const status = async (method: string, path: string, body?: unknown) =>
    (await ask(method, path, { body })).status
  const makings = [
    ['/v1/session-folders', { name: 'New' }],
    [`/v1/sessions/${a}/relations`, { child: b }],
    ['/v1/checklists', { title: 'New' }],
  ] as const
  // The same request goes out twice, one after the other: the first makes the thing and gets 201,
  // the second finds it there and gets 200.
  for (const [path, body] of makings) {
    expect([await status('POST', path, body), await status('POST', path, body)], path).toEqual([201, 200])
  }
  const ok = { status: 200, body: { ok: true } }
  expect(await ask('POST', `/v1/sessions/${a}/release`)).toMatchObject(ok)
  // This is the checklist titled `New` from the loop above, so it has to come after it.
  expect(await ask('DELETE', '/v1/checklists/new')).toMatchObject(ok)
  // Without `handTo` no relations are passed on, although `b` was put under `a` above. Closing `a`
  // leaves `b` open, as the next list shows.
  expect((await ask('DELETE', `/v1/sessions/${a}`)).body).toEqual({ ok: true, handedOver: 0 })
  expect((await ask('GET', '/v1/sessions')).body).toMatchObject([{ id: b }])
})

test('a pair that the person made stands in the way of a request, which is a conflict', async () => {
  const { ask, openShell, relations } = await startApi()
  const [a, b] = [await openShell(), await openShell()]
  // Added straight to the relations and not through a request, so it counts as the person's own
  // pair.
  relations.add(a, b)
  expect(await ask('DELETE', `/v1/sessions/${a}/relations/${b}`)).toMatchObject({
    status: 409,
    body: { error: { code: 'added_by_user' } },
  })
})

test('scheduled prompts are made in the name of the client, which can’t pass for a window', async () => {
  const jobs = new Map<string, { id: string; name: unknown; createdBy?: string }>()
  const crons: Crons = {
    state: () => ({ crons: [...jobs.values()], runs: [] }),
    get: reference => jobs.get(reference),
    create: ({ name }, createdBy) => {
      if (!name) return { ok: false, message: 'name is required' }
      // The id is the number of jobs so far. The two refused requests below store nothing, so `x`
      // gets 0 and `y` gets 1; had `runNow: 'true'` got as far as this, `y` would be 2.
      const cron = { id: `${jobs.size}`, name, createdBy }
      jobs.set(cron.id, cron)
      return { ok: true, cron }
    },
    update: vi.fn((id: string) => ({ ok: true as const, cron: jobs.get(id)! })),
    remove: id => jobs.delete(id),
    runs: () => [],
    runNow: async id => ({ cron: id }),
  }
  const { ask } = await startApi({ crons })
  const create = (body: object, client = 'app') =>
    ask('POST', '/v1/crons', { body, headers: { 'x-client-name': client } })
  expect(await create({})).toMatchObject({ status: 400, body: { error: { message: 'name is required' } } })
  expect(await create({ name: 'x', runNow: 'true' })).toMatchObject({ status: 400 })
  // The client called itself `app`, yet the job is noted under `api`.
  expect(await create({ name: 'x' })).toMatchObject({ status: 201, body: { cron: { createdBy: 'api' } } })
  expect((await create({ name: 'y', runNow: true }, 'me')).body).toEqual({
    cron: { id: '1', name: 'y', createdBy: 'me' },
    run: { cron: '1' },
  })
  await ask('POST', '/v1/crons/1/pause')
  // Pausing has no method of its own in `Crons`; it is an update that turns `enabled` off.
  expect(crons.update).toHaveBeenLastCalledWith('1', { enabled: false })
  expect((await ask('DELETE', '/v1/crons/1')).body).toEqual({ removed: true })
  expect(await ask('POST', '/v1/crons/1/run')).toMatchObject({
    status: 404,
    body: { error: { code: 'cron_not_found', message: 'No autocron job "1".' } },
  })
})

test('queues answer as the status command does, and what is missing says so', async () => {
  // `report` is replaced further down, so one running API answers first for a missing command and
  // then for one that failed.
  const queues: StatusService = {
    report: async () => ({ configured: false }),
    act: async (source, item, action) =>
      item === 'x'
        ? { ok: false, code: 'action_not_offered', message: 'Not now.' }
        : { ok: true, source, item, action, output: '', durationMs: 1 },
  }
  const { ask } = await startApi({ queues })
  const error = (code: string) => ({ body: { error: { code } } })
  expect(await ask('GET', '/v1/queues')).toMatchObject({ status: 404, ...error('not_configured') })
  expect(await ask('POST', '/v1/queues/a/x/b')).toMatchObject({ status: 409, ...error('action_not_offered') })
  expect((await ask('POST', '/v1/queues/a/y/b')).body).toMatchObject({ ok: true, item: 'y' })
  queues.report = async () => ({ configured: true, ok: false, error: 'exit 1', durationMs: 1 })
  expect(await ask('GET', '/v1/queues')).toMatchObject({ status: 502, ...error('status_command_failed') })
  // No `crons` were given to `startApi`, so the routes answer that there are none.
  expect(await ask('GET', '/v1/crons')).toMatchObject({ status: 404, ...error('not_found') })
  expect(await ask('GET', '/v1/loops')).toMatchObject({ status: 503, ...error('unavailable') })
  expect((await ask('GET', '/v1/hosts')).body).toEqual({ hosts: [] })
})

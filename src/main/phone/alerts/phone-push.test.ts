/*
 * Runs PhonePush over a temporary folder with a clock that the tests move by hand. By default the
 * environment names a log file, so alerts land there and are read back instead of going over the
 * network; one test passes an empty environment and stubs `fetch` to take the real way out. Each
 * `open` reads the same files again, so a second one shows what was stored. The log lasts for a
 * whole test, so alerts of several instances add up in it.
 */
import { createECDH } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ScreenState } from '../../../shared/session-screen-status'
import { PhonePush } from './phone-push'
import { PushKeys } from './push-keys'

let folder: string
let now: number
let isInUse: boolean
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'push-'))
  now = 0
  isInUse = false
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Vitest runs a function that `beforeEach` returns after the test, so the stubbed `fetch` and
  // the folder never reach the next one.
  return () => {
    vi.unstubAllGlobals()
    rmSync(folder, { recursive: true })
  }
})

/**
 * A real point on the curve, 65 bytes long: `subscribe` checks the length, and the encryption in
 * the test with `fetch` needs a valid key.
 */
const p256dh = createECDH('prime256v1').generateKeys('base64url')
const auth = Buffer.alloc(16, 1).toString('base64url')
/**
 * `more` stands for fields that a browser may add. They must not be stored.
 */
const subscription = (name = 'a') => ({
  endpoint: `https://push.test/${name}`,
  keys: { p256dh, auth },
  more: 1,
})

const open = (
  env: NodeJS.ProcessEnv = { ORVANE_TEST_USERDATA: '1', ORVANE_PHONE_PUSH_LOG: join(folder, 'log') },
) =>
  new PhonePush({
    keys: new PushKeys(join(folder, 'vapid.json')),
    subscriptionsPath: join(folder, 'push.json'),
    contact: () => 'https://maker.test',
    macInUse: () => isInUse,
    // `gone` is a session that nobody knows and `shell` one without an agent; neither may cause
    // alerts.
    session: id => (id === 'gone' ? null : { name: 'Refunds', agent: id === 'shell' ? null : 'claude' }),
    now: () => now,
    env,
  })

/** Plays states of one session, each with how long it lasts, and answers the alerts that were sent. */
async function alertsFor(states: [ScreenState, number][], id = 's', question?: string) {
  // The clock moves after each state, so a number is how long that state lasts before the next one
  // is told.
  const push = open()
  push.subscribe(subscription(), 'device:d')
  for (const [state, ms] of states) {
    push.onStatus([{ sessionId: id, state, ...(state === 'waiting' && question && { question }) }])
    now += ms
  }
  return sentBy(push)
}

/** All alerts so far. Those of sessions are on their way before the tests are. */
async function sentBy(push: PhonePush): Promise<Record<string, string>[]> {
  // Nothing waits for a session's alert. Two test alerts, which take the same asynchronous path
  // later, give it time to reach the log; they are filtered out by their tag.
  await push.test()
  await push.test()
  return readLog()
    .map(({ payload }) => payload)
    .filter(({ tag }) => tag !== 'orvane-test')
}

function readLog(): { endpoint: string; payload: Record<string, string> }[] {
  try {
    return readFileSync(join(folder, 'log'), 'utf8')
      .split('\n')
      .filter(Boolean)
      .map(line => JSON.parse(line))
  } catch {
    // Before the first alert there is no log.
    return []
  }
}

// The times sit on the limits. Work of 4999 ms is too short and 5000 ms is enough; a finish 1000 +
// 58,999 = 59,999 ms after a question is dropped, and one at 60,000 ms goes out.
test.each<[string, [ScreenState, number][], string[]]>([
  ['a question', [['waiting', 1]], ['Refunds needs you']],
  [
    'a turn that was short',
    [
      ['working', 4999],
      ['idle', 0],
    ],
    [],
  ],
  [
    'a turn that took time',
    [
      ['working', 5000],
      ['done', 1],
      ['idle', 0],
    ],
    ['Refunds finished'],
  ],
  [
    'a turn that failed',
    [
      ['working', 5000],
      ['error', 0],
    ],
    ['Refunds finished'],
  ],
  [
    'an answered question',
    [
      ['waiting', 90_000],
      ['idle', 0],
    ],
    ['Refunds needs you'],
  ],
  [
    'two within a minute',
    [
      ['waiting', 1000],
      ['working', 58_999],
      ['idle', 0],
    ],
    ['Refunds needs you'],
  ],
  [
    'two in more than a minute',
    [
      ['waiting', 1000],
      ['working', 59_000],
      ['idle', 0],
    ],
    ['Refunds needs you', 'Refunds finished'],
  ],
])('alerts for %s', async (_, states, titles) => {
  expect((await alertsFor(states)).map(({ title }) => title)).toEqual(titles)
})

test('an alert leads to its session and holds a short question', async () => {
  const [alert] = await alertsFor([['waiting', 1]], 'a/b', `May I\n ${'x'.repeat(300)}`)
  // The line break and spaces become one space, and the body has 140 characters: 6 for `May I `,
  // 133 of the x, and the ellipsis.
  expect(alert).toEqual({
    title: 'Refunds needs you',
    body: `May I ${'x'.repeat(133)}…`,
    url: '/?session=a%2Fb&view=chat',
    tag: 'session-a/b',
  })
  // Still one, the alert from above: none of these three sessions adds any.
  expect(await alertsFor([['waiting', 1]], 'shell')).toHaveLength(1)
  expect(await alertsFor([['waiting', 1]], 'gone')).toHaveLength(1)
  isInUse = true
  expect(await alertsFor([['waiting', 1]], 'other')).toHaveLength(1)
})

test('what an agent did while phones were off is no news', async () => {
  const push = open()
  push.subscribe(subscription(), 'device:d')
  push.onStatus([{ sessionId: 's', state: 'working' }])
  now += 100_000
  // Without this, the work would have lasted 101,000 ms and count as a finished turn. Forgotten
  // here, it starts anew and lasts only 1000 ms.
  push.begin([])
  push.onStatus([{ sessionId: 's', state: 'working' }])
  now += 1000
  push.onStatus([{ sessionId: 's', state: 'idle' }])
  expect(await sentBy(push)).toEqual([])
})

test('takes only subscriptions that a browser makes, one for each', () => {
  const push = open()
  const { keys } = subscription()
  // In turn: nothing at all, no encryption, an address that is too long, a secret of 15 bytes
  // instead of 16, and a character outside the URL alphabet.
  for (const wrong of [
    null,
    { ...subscription(), endpoint: 'http://push.test/a' },
    { ...subscription(), endpoint: `https://push.test/${'a'.repeat(2048)}` },
    { ...subscription(), keys: { ...keys, auth: keys.auth.slice(2) } },
    { ...subscription(), keys: { ...keys, p256dh: keys.p256dh.replace(/.$/, '+') } },
  ]) {
    expect(push.subscribe(wrong, 'device:d')).toBe(false)
  }
  // The 51st pushes out `0`. Subscribing `7` again replaces it under its new owner, so the count
  // stays at 50.
  for (let index = 0; index < 51; index++) push.subscribe(subscription(String(index)), 'device:d')
  push.subscribe(subscription('7'), 'tailscale:ada')
  expect(push.count()).toBe(50)
  push.unsubscribe('https://push.test/50')
  expect(open().count()).toBe(49)
  push.forgetOwner(owner => owner.startsWith('device:'))
  expect(JSON.parse(readFileSync(join(folder, 'push.json'), 'utf8')).subscriptions).toEqual([
    { ...subscription('7'), more: undefined, owner: 'tailscale:ada', createdAt: 0 },
  ])
})

test('tries every push service, and forgets phones that one no longer knows', async () => {
  const push = open({})
  expect(await push.test()).toMatchObject({ status: 'none' })
  // `down` has no status here, so the stub throws for it as `fetch` does without a network.
  const answers: Record<string, number> = { taken: 201, gone: 410, lost: 404, broken: 500 }
  for (const name of [...Object.keys(answers), 'down']) push.subscribe(subscription(name), 'device:d')
  const sent = vi.fn(async (url: string, _options: RequestInit) => {
    const status = answers[url.split('/').at(-1)!]
    if (!status) throw new TypeError('fetch failed')
    return new Response(null, { status })
  })
  vi.stubGlobal('fetch', sent)
  expect(await push.test()).toEqual({ status: 'sent', devices: 1 })
  const { method, headers, redirect, body } = sent.mock.calls[0]![1]
  expect([method, redirect, Object.fromEntries(headers as [string, string][])]).toEqual([
    'POST',
    'error',
    expect.objectContaining({
      TTL: '3600',
      'Content-Encoding': 'aes128gcm',
      Authorization: expect.stringContaining(push.publicKey()),
    }),
  ])
  expect(String(body)).not.toContain('Test alert')
  // Of five, `gone` and `lost` are dropped; `broken` and `down` stay, since their trouble may
  // pass.
  expect(push.count()).toBe(3)
  answers['taken'] = 500
  expect(await push.test()).toMatchObject({
    status: 'failed',
    message: 'Every push service refused the alert.',
  })
})

test('the keys are made once, and damaged ones never replaced', async () => {
  const key = open().publicKey()
  expect(open().publicKey()).toBe(key)
  const file = join(folder, 'vapid.json')
  writeFileSync(file, '{"publicKey":"x"}')
  const push = open()
  // Subscribing needs no keys, so damaged ones show only when they are read.
  push.subscribe(subscription(), 'device:d')
  expect(() => push.publicKey()).toThrow('malformed')
  expect(await push.test()).toEqual({ status: 'failed', message: push.keysProblem() })
  expect(readFileSync(file, 'utf8')).toBe('{"publicKey":"x"}')
})

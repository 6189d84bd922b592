/*
 * Checks that a context is built whatever the host's functions do: throw, reject, answer with the
 * wrong type or not exist. Each test overrides a few options of one small web host and compares
 * the parts they touch. The last one covers the plain records that route parameters are turned
 * into.
 */
import { expect, test } from 'vitest'
import { createWebStorage } from '../storage'
import { buildContext, type ContextOptions } from './context'
import { toPlainRecord } from './values'

/**
 * Typed as `never`, so it can stand in for a getter of any type.
 */
const fails = (): never => {
  throw new Error('a host’s own fault')
}
const build = (options: Partial<ContextOptions> = {}) =>
  buildContext({ app: 'shop', platform: 'web', sessionId: 's', storage: createWebStorage(), ...options })

test('a report is made whatever the host can’t say', async () => {
  const providers = { getUser: fails, getCurrentScreen: fails, getUrl: fails, getDiagnostics: fails }
  const context = await build({ ...providers, getWebContext: fails, getTimezone: fails })
  expect(context).toMatchObject({
    screen: null,
    url: null,
    user: { id: expect.stringMatching(/^guest_[\da-f-]{36}$/), isGuest: true },
    web: { viewport: { width: null, height: null, devicePixelRatio: null }, userAgent: null },
    diagnostics: null,
    native: null,
  })
  // With no user and a storage that fails, there is no guest id to give either.
  expect(await build({ storage: { get: fails, set: fails, remove: fails } })).toMatchObject({ user: null })
})

// An empty id, or a promise that rejects, leads to a guest. The name 7 is no text and is left out,
// while the rest of that user stays.
test.each([
  [
    'signed in',
    () => ({ id: 'u1', email: 'kim@shop.test', name: 7 }),
    { id: 'u1', email: 'kim@shop.test', isGuest: false },
  ],
  ['in a moment', async () => ({ id: 'u1' }), { id: 'u1', email: null, isGuest: false }],
  ['without an id', () => ({ id: '' }), expect.objectContaining({ isGuest: true })],
  ['never', async () => fails(), expect.objectContaining({ isGuest: true })],
])('knows the user: %s', async (_, getUser, expected) => {
  expect((await build({ getUser: getUser as ContextOptions['getUser'] })).user).toEqual(expected)
})

test('a native host says what it knows of its screens and of the device', async () => {
  const native = await build({
    platform: 'native',
    getCurrentScreen: () => 'Orders',
    screenSourceMap: { Orders: 'src/orders.tsx' },
    // NaN becomes null, just as the two numbers that aren't given do.
    getDisplay: () => ({ width: 390, height: Number.NaN }),
    // A function can't be put into a report, so only `id` is left.
    getRouteParams: () => ({ id: 7, back: () => {} }),
    getWebContext: fails,
  })
  expect(native).toMatchObject({
    web: null,
    native: {
      screenPath: 'src/orders.tsx',
      navPath: ['Orders'],
      routeParams: { id: 7 },
      appInfo: { version: null },
      display: { width: 390, height: null, pixelRatio: null, fontScale: null },
    },
  })
  // Without a single native provider there is no native part at all, rather than one full of
  // nulls.
  expect((await build({ platform: 'native' })).native).toBeNull()
})

// Missing routes become an empty list, but logs that aren't a list make the whole snapshot null.
test.each([
  [null, null],
  [
    { network: [], logs: [] },
    { network: [], logs: [], routes: [] },
  ],
  [{ network: [], logs: 'none' }, null],
])('takes diagnostics %j for %j', async (answer, diagnostics) => {
  expect((await build({ getDiagnostics: () => answer as never })).diagnostics).toEqual(diagnostics)
})

test('makes plain records of what may go round in circles', () => {
  const item = { at: new Date(0), run: () => {} }
  // `again` isn't a circle, only the same object a second time, and is marked like one.
  const circle: Record<string, unknown> = { item, again: item }
  circle['self'] = circle
  expect(toPlainRecord(circle)).toEqual({
    item: { at: '1970-01-01T00:00:00.000Z' },
    again: '[Circular]',
    self: '[Circular]',
  })
  // JSON has no form for a bigint, and one such field makes the whole record null.
  expect([toPlainRecord([1]), toPlainRecord(null), toPlainRecord('a'), toPlainRecord({ a: 1n })]).toEqual([
    null,
    null,
    null,
    null,
  ])
})

/*
 * Plays the browser's events by hand to test two guards: the listening that keeps the first
 * window's address occupied, and the filter that lets only the app's own page be heard. No browser
 * runs, but the ports are real.
 */
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import { expect, test } from 'vitest'
import { eventually } from '../../test/eventually'
import type { DevtoolsSession } from './devtools-pipe'
import { FirstWindow } from './first-window'
import { PageChannel } from './page-channel'

/** The browser's end, which tells what the test says. */
function playBrowser() {
  // Holds one listener per event name; a second for the same name would replace the first.
  const listeners = new Map<string, (event: object) => void>()
  const session = {
    on: (name: string, listener: (event: object) => void) => {
      listeners.set(name, listener)
      return () => listeners.delete(name)
    },
    send: async () => ({}),
  }
  const tell = (name: string, event: object) => listeners.get(name)?.(event)
  return { session: session as unknown as DevtoolsSession, tell }
}

test('nobody else can serve a page to the first window before it has its own', async () => {
  const window = (await FirstWindow.prepare())!
  const port = Number(new URL(window.address).port)
  // Tells whether somebody else could listen there now: true if the port was free, false if
  // listening failed.
  const takePlace = async (host: string) => {
    const server = createServer().listen(port, host)
    const taken = await once(server, 'listening').then(
      () => true,
      () => false,
    )
    server.close()
    return taken
  }
  const { session, tell } = playBrowser()
  // Listeners are in place as soon as this returns, so the events told below can't be missed.
  const opened = window.openedIn(session)
  // A stranger who connects and leaves must not end the listening.
  const passer = connect(port, '127.0.0.1')
  await once(passer, 'connect')
  passer.destroy()
  tell('Target.targetCreated', { targetInfo: { targetId: 'w', url: window.address } })
  expect(await opened).toMatchObject({ targetId: 'w' })
  expect(await takePlace('127.0.0.1')).toBe(false)
  expect(await takePlace('::1')).toBe(false)
  tell('Target.targetInfoChanged', { targetInfo: { targetId: 'w', url: 'https://app.test/' } })
  // Servers close a little after the event, so this is tried repeatedly.
  await eventually(async () => expect(await takePlace('127.0.0.1')).toBe(true))
})

test('only the window’s own page is heard', async () => {
  const heard: unknown[] = []
  const listener = { message: (message: unknown) => heard.push(message), streamGap() {}, openOutside() {} }
  const { session, tell } = playBrowser()
  await new PageChannel(listener, {} as never, 'https://app.test').attach(session, 'frame', '')
  const enter = (id: number, origin: string) =>
    tell('Runtime.executionContextCreated', {
      context: { id, origin, auxData: { isDefault: true, frameId: 'frame' } },
    })
  const say = (executionContextId: number, payload: string) =>
    tell('Runtime.bindingCalled', { name: '__orvaneSend', executionContextId, payload })
  enter(1, 'http://orvane.localhost:4000')
  say(1, '["request"]')
  enter(2, 'https://app.test')
  // Context 1 has the right frame but another origin, so it stays unheard even after context 2 has
  // come.
  say(1, '["request"]')
  say(2, '["notice"]')
  expect(heard).toEqual([['notice']])
})

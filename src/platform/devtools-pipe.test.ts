/*
 * Runs DevtoolsSession and DevtoolsPipe over in-memory streams in place of a browser's pipe. What
 * a test writes to the input counts as the browser's words, each message ended by a NUL; what the
 * pipe sends lands in the output. Command ids count up from 1 for each pipe, so the tests can
 * write answers by hand.
 */
import { PassThrough } from 'node:stream'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { DevtoolsPipe, DevtoolsSession } from './devtools-pipe'

test('A listener that fails takes no other message with it', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const input = new PassThrough()
  const browser = new DevtoolsSession(new DevtoolsPipe(new PassThrough(), input, () => {}))
  browser.on('Target.targetDestroyed', () => {
    throw new Error('No')
  })
  const heard: string[] = []
  browser.on('Target.detachedFromTarget', ({ sessionId }) => heard.push(sessionId))
  const answer = browser.send('Browser.getVersion')

  const event = (method: string, params: object) => `${JSON.stringify({ method, params })}\0`
  const detached = event('Target.detachedFromTarget', { sessionId: 'ä' })
  const bytes = Buffer.from(
    `${event('Target.targetDestroyed', {})}${detached}{"id":1,"result":{"product":"x"}}\0${detached}`,
  )
  // The last message comes in two pieces.
  input.write(bytes.subarray(0, -8))
  // These eight bytes are :"ä"}} and the NUL, with ä taking two. The first write thus ends inside
  // a message, and read() has to keep that piece until now.
  input.write(bytes.subarray(-8))
  expect(await answer).toEqual({ product: 'x' })
  await eventually(() => expect(heard).toEqual(['ä', 'ä']))
  expect(log).toHaveBeenCalledOnce()
})

test('Who listens to a page is let go with it, and who waits for its answer hears that it is gone', async () => {
  const input = new PassThrough()
  const browser = new DevtoolsSession(new DevtoolsPipe(new PassThrough(), input, () => {}))
  const heard: string[] = []
  for (const id of ['one', 'other']) browser.of(id).on('Page.loadEventFired', () => heard.push(id))
  const tell = (message: object) => input.write(`${JSON.stringify(message)}\0`)
  const load = () => {
    for (const sessionId of ['one', 'other']) tell({ method: 'Page.loadEventFired', params: {}, sessionId })
  }
  load()
  const answer = browser.of('one').send('Runtime.evaluate', { expression: '0' })
  const other = browser.of('other').send('Runtime.evaluate', { expression: '0' })
  // Sent by the browser itself, so the lost session is named in params only. forget() then rejects
  // command 1 and drops the listeners of that session, while command 2 stays pending.
  tell({ method: 'Target.detachedFromTarget', params: { sessionId: 'one' } })
  load()
  await expect(answer).rejects.toThrow('Runtime.evaluate: the page is gone')
  tell({ id: 2, result: {} })
  expect(await other).toEqual({})
  expect(heard).toEqual(['one', 'other', 'other'])
})

test('A body that is packed already becomes the last parameter of its message', async () => {
  const output = new PassThrough()
  const browser = new DevtoolsSession(new DevtoolsPipe(output, new PassThrough(), () => {}), 'page')
  // The header value holds a quote and a brace, so a cut in the wrong place would show: send()
  // takes just the two closing braces off before it appends the body.
  const params = { requestId: '7', responseCode: 200, responseHeaders: [{ name: 'x', value: '"}' }] }
  void browser.fulfil(params, Buffer.from('YSBib2R5'))
  void browser.send('Page.enable')
  output.end()
  const messages = (await text(output)).split('\0')
  // Each message ends in a NUL, so split leaves an empty string behind the last.
  expect(messages.pop()).toBe('')
  expect(messages.map(message => JSON.parse(message))).toEqual([
    {
      id: 1,
      method: 'Fetch.fulfillRequest',
      sessionId: 'page',
      params: { ...params, body: 'YSBib2R5' },
    },
    { id: 2, method: 'Page.enable', sessionId: 'page', params: {} },
  ])
})

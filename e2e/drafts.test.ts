import { afterAll, beforeAll, expect, test } from 'vitest'
import { eventually } from '../test/eventually'
import { Writer } from './written-places'

/** Whoever writes something finds it again, whatever ends meanwhile. */

let writer: Writer

beforeAll(async () => {
  writer = new Writer()
  await writer.start()
  await writer.prepare()
})
afterAll(() => writer.end())

test('what is being written anywhere is there again after the browser and Orvane were killed', async () => {
  const places = Object.entries(writer.places)
  const leave = () => writer.page.mouse.click(640, 5)
  for (const [name, open] of places) {
    await open()
    await writer.page.keyboard.type(`half a ${name}`)
    await leave()
  }
  let more = ''
  for (const kill of ['killBrowser', 'killApplication'] as const) {
    // Only what was written within the last second may be lost.
    await new Promise(resolve => setTimeout(resolve, 1000))
    await writer[kill]()
    for (const [name, open] of places) {
      const field = await open()
      expect([kill, await field.evaluate(field => field.value)]).toEqual([kill, `half a ${name}${more}`])
      // At the end, where the person stopped.
      await writer.page.keyboard.type(', and on')
      await leave()
    }
    more = ', and on'
  }

  // What is sent or cancelled, or belongs to something that is deleted, is gone for good.
  const kept = () => writer.page.evaluate(async () => Object.keys(await api.getDrafts()).sort())
  await writer.places.chat()
  await writer.page.keyboard.press('Enter')
  await writer.places['first message of a thread']()
  await writer.press('dialog ::-p-text(Cancel)')
  await writer.page.evaluate(() => api.removeChecklist('c'))
  await writer.app.until(async () => (await kept()).length === 3, 'the end of three drafts')
  const left = await kept()
  expect(left).toEqual([expect.stringMatching(/^chat:/), 'inbox:r', 'job:new'])
  await writer.killApplication()
  // The last one may have been killed on its way out of the file. Only what belongs to nothing goes by itself then.
  await eventually(async () => expect(await kept()).toEqual(left))
})

import { afterAll, beforeAll, expect, test } from 'vitest'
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
  for (const kill of ['killBrowser', 'killApplication'] as const) {
    await writer[kill]()
    for (const [name, open] of places) {
      const field = await open()
      expect([kill, await field.evaluate(field => field.value)]).toEqual([kill, `half a ${name}`])
      await leave()
    }
  }
})

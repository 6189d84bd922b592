/*
 * Checks that text typed while two terminals are opening ends up in the right one, using a stubbed
 * page whose focus the test moves by hand.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { testSession } from '../../model/test-window'
import { onTerminalInput } from '../../terminal/page-events'
import { typeAheadInto, typedAhead } from './type-ahead'

afterEach(() => void vi.unstubAllGlobals())

test('of two new terminals, each gets what was typed for it', async () => {
  vi.stubGlobal('CSS', { escape: (id: string) => id })
  vi.stubGlobal('window', new EventTarget())
  let focusedId = ''
  const page = Object.assign(new EventTarget(), {
    closest: (selector: string) => selector.includes(`"${focusedId}"`),
  })
  vi.stubGlobal('document', page)
  const focus = async (id: string) => {
    // Gives `typeAheadInto` time to get its session and listen for the focus first.
    await new Promise(resolve => setTimeout(resolve))
    focusedId = id
    page.dispatchEvent(new Event('focusin'))
  }
  const type = (text: string) => [...text].every(key => typedAhead({ key } as KeyboardEvent))
  const input = { a: '', b: '' }
  for (const id of ['a', 'b'] as const) {
    onTerminalInput(id, text => {
      input[id] += text
    })
  }

  const first = typeAheadInto(Promise.resolve(testSession('a')))
  expect(type('ls')).toBe(true)
  // From here on a new list collects the keys, while the first call keeps its own.
  const second = typeAheadInto(Promise.resolve(testSession('b')))
  expect(type('c')).toBe(true)
  await focus('a')
  // The end of the first call leaves the newer list in place.
  expect(type('d')).toBe(true)
  await focus('b')
  await Promise.all([first, second])
  expect(input).toEqual({ a: 'ls', b: 'cd' })
  expect(type('x')).toBe(false)
})

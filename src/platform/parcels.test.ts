/*
 * Plays the page's part against `Parcels`: it collects the announced parcels in turn, one of them
 * while messages are still being added, and joins the pieces again.
 */
import { expect, test } from 'vitest'
import { MORE_FOLLOWS } from './message-text'
import { Parcels } from './parcels'

test('what a page collects is whole and in order, however long and whenever it comes', () => {
  const announced: { address: string; dealt(): void }[] = []
  const parcels = new Parcels((address, dealt) => announced.push({ address, dealt }))
  // The `x` shifts every surrogate pair by one, so whether PIECE_LENGTH is even or odd, a first
  // cut falls inside a character in one of the two.
  const texts = ['short', '🙂'.repeat(200_000), `x${'🙂'.repeat(200_000)}`, 'last']
  const taken: number[] = []
  let received = ''
  const collectNext = () => {
    const { address, dealt } = announced.shift()!
    // Bytes on the way: half a character would be lost.
    received += `${Buffer.from(parcels.collect(address)!).toString()}\n`
    expect(parcels.collect(address)).toBeNull()
    dealt()
  }

  texts.forEach((text, index) => {
    parcels.add(text, () => taken.push(index))
    if (index === 1) collectNext()
  })
  expect(parcels.isOpen).toBe(true)
  while (announced.length > 0) collectNext()
  expect(parcels.isOpen).toBe(false)

  // A marked line continues in the next, even across parcels, so marker and line break go
  // together.
  const messages = received
    .trimEnd()
    .replaceAll(new RegExp(`^\\${MORE_FOLLOWS}(.*)\n`, 'gm'), '$1')
    .split('\n')
  expect(messages.map(message => message.length)).toEqual(texts.map(text => text.length))
  expect(messages).toEqual(texts)
  expect(taken).toEqual([0, 1, 2, 3])
})

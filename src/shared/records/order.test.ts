import { expect, test } from 'vitest'
import { inGivenOrder } from './order'

test.each([
  ['some named', ['c', 'a'], 'cabd'],
  ['none named', [], 'abcd'],
  ['an unknown and a repeated id', ['x', 'd', 'b', 'd'], 'dbac'],
])('%s', (_, ids, order) => {
  const items = [...'abcd'].map(id => ({ id }))
  expect(
    inGivenOrder(items, ids)
      .map(item => item.id)
      .join(''),
  ).toBe(order)
})

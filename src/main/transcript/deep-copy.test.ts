/*
 * Checks that both copy functions return equal data that shares no object with its source, and
 * that the linked one keeps a part reached in two ways as one object.
 */
import { expect, test } from 'vitest'
import { copyLinked, copyTree } from './deep-copy'

test('a copy holds the same data and shares no object with its source', () => {
  const source = {
    turns: [{ parts: [{ text: 'a' }], ts: null }],
    open: new Map([['id', { n: 1 }]]),
    seen: new Set(['x']),
  }
  // Both rounds use the same source, so the first must leave it unchanged for the second.
  for (const copyOf of [copyTree, copyLinked]) {
    const copied = copyOf(source)
    expect(copied).toEqual(source)
    copied.turns[0]!.parts[0]!.text = 'b'
    copied.open.get('id')!.n = 2
    copied.seen.add('y')
    expect(source).toEqual({
      turns: [{ parts: [{ text: 'a' }], ts: null }],
      open: new Map([['id', { n: 1 }]]),
      seen: new Set(['x']),
    })
  }
})

test('links between the parts of a state lead to the copied parts', () => {
  const part = { output: '' }
  const copied = copyLinked({ open: new Map([['call', part]]), turns: [{ parts: [part] }] })
  // Written through the map and read through the turn: with `copyTree` these would be two objects,
  // and the turn would still hold ''.
  copied.open.get('call')!.output = 'done'
  expect(copied.turns[0]!.parts[0]).toEqual({ output: 'done' })
  expect(part.output).toBe('')
})

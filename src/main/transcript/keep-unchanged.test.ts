/*
 * Checks that `keepUnchanged` hands back the older objects wherever turns and parts are equal by
 * value, so that identity alone tells what changed, while the result still reads like the newer
 * list.
 */
import { expect, test } from 'vitest'
import { keepUnchanged } from '../../shared/conversation/keep-unchanged'
import type { ConversationTurn } from '../../shared/conversation/turns'
import { copyTree } from './deep-copy'

const turn = (...texts: string[]): ConversationTurn => ({
  role: 'assistant',
  ts: null,
  parts: texts.map(text => ({ kind: 'text', text })),
})

test('what did not change stays the same object, down to the parts of a turn that grew', () => {
  const older = [turn('a'), turn('b', 'c')]
  expect(keepUnchanged(older, copyTree(older))).toBe(older)

  // The second turn differs in one part, gains another and gets a `recap`, yet its equal first
  // part must stay the older object.
  const grown = [turn('a'), { ...turn('b', 'C', 'd'), recap: 'r' }, turn('e')]
  const kept = keepUnchanged(older, grown, copyTree)
  expect(kept).toEqual(grown)
  expect(kept[0]).toBe(older[0])
  expect(kept[1]!.parts[0]).toBe(older[1]!.parts[0])
  // Nothing of the newer list is handed on as it is.
  expect(kept[1]!.parts[1]).not.toBe(grown[1]!.parts[1])
  expect(kept[2]).not.toBe(grown[2])
  expect(keepUnchanged(older, [turn('a')])).toEqual([turn('a')])
  // A field that the newer turn lacks must not survive from the older one.
  expect(keepUnchanged([{ ...turn('a'), recap: 'r' }], [turn('a')])).toEqual([turn('a')])
})

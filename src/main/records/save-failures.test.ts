/*
 * Takes one `SaveFailures` through a sequence of outcomes for two kinds; each step builds on the
 * state left by those before, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { SaveFailures } from './save-failures'

const full = Object.assign(new Error('ENOSPC: no space left'), { code: 'ENOSPC' })

test('a failure is told once, and again after everything could be saved', () => {
  const tell = vi.fn()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const failures = new SaveFailures(tell)
  // Answers the total of notices so far, so an unchanged number means that this call told nothing.
  const heard = (kind: string, error: Error | null) => {
    failures.heard(kind, error)
    return tell.mock.calls.length
  }
  expect(heard('records', null)).toBe(0)
  expect(heard('histories', full)).toBe(1)
  expect(heard('records', full)).toBe(1)
  // Histories still fail here, so the next failure of records is logged again but not told.
  expect(heard('records', null)).toBe(1)
  expect(heard('records', full)).toBe(1)
  heard('records', null)
  heard('histories', null)
  expect(heard('records', new Error('read-only'))).toBe(2)
  expect(log.mock.calls.map(([text]) => text.split(' ')[2])).toEqual([
    'histories',
    'records',
    'records',
    'records',
  ])
  expect(tell.mock.calls.map(([{ title, detail }]) => [title, detail])).toEqual([
    ['The Disk Is Full', expect.stringContaining('Free some space')],
    ['Saving Failed', expect.stringContaining('read-only')],
  ])
})

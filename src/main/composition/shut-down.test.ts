/*
 * Checks that a step which throws, is slow or never settles keeps neither the other steps nor the
 * whole shutdown from ending.
 */
import { expect, test, vi } from 'vitest'
import { stopAll } from './shut-down'

test('what fails or hangs keeps nothing else from ending', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const ended: string[] = []
  const slow = async () => {
    await new Promise(resolve => setTimeout(resolve, 20))
    ended.push('slow')
  }
  const failing = () => {
    throw new Error('broken')
  }
  await stopAll([{ stop: failing }, { stop: slow }, { stop: () => void ended.push('quick') }])
  expect(ended).toEqual(['quick', 'slow'])
  expect(log).toHaveBeenCalledOnce()
  // Returning at all is the check here: this stop never settles.
  await stopAll([{ stop: () => new Promise(() => {}) }], 10)
  log.mockRestore()
})

import { expect, test, vi } from 'vitest'
import { Dialogs } from './dialogs'
import type { WindowLayer } from './windows'

test('a question that no window can show counts as cancelled, and the next one is tried again', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const openForDialog = vi.fn(async () => {
    throw new Error('The browser opened no window')
  })
  const dialogs = new Dialogs({ all: () => [], openForDialog } as unknown as WindowLayer, '', '/home')
  const question = { message: 'Quit?', buttons: ['Stay', 'Quit', 'Cancel'] }
  expect(await dialogs.messageBox(question)).toBe(2)
  expect(await dialogs.messageBox(question)).toBe(2)
  expect(openForDialog).toHaveBeenCalledTimes(2)
  expect(dialogs.open).toEqual([])
  log.mockRestore()
})

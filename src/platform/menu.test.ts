/*
 * Hands accelerators to an ApplicationMenu with stubbed windows and dialogs, and counts which
 * actions ran.
 */
import { expect, test, vi } from 'vitest'
import type { Dialogs } from './dialogs'
import { ApplicationMenu } from './menu'
import type { WindowLayer } from './windows'

test('keys that a page leaves alone reach the items of the menu', () => {
  const quit = vi.fn()
  const hide = vi.fn()
  const close = vi.fn()
  const windows = { focused: () => null, all: () => [{ hide }] } as unknown as WindowLayer
  const application = { name: 'Orvane', version: '1', isMac: true, quit }
  const menu = new ApplicationMenu(windows, {} as Dialogs, application)
  menu.set([
    { label: 'Orvane', items: [{ role: 'hide' }, { type: 'separator' }, { role: 'quit' }] },
    { label: 'Window', items: [{ label: 'Close Window', accelerator: 'CmdOrCtrl+W', click: close }] },
  ])
  // W is found by its item's own accelerator, H and Q by those that the standard roles bring. R
  // belongs to no item, so nothing runs.
  for (const key of ['W', 'H', 'Q', 'R']) menu.pressed(`CmdOrCtrl+${key}`)
  expect([close, hide, quit].map(called => called.mock.calls.length)).toEqual([1, 1, 1])
})

import { expect, test } from 'vitest'
import type { WindowLayer } from '../platform/windows'
import { WindowMessages } from './window-messages'

test('no start succeeds while pages could send what nobody handles', () => {
  const messages = new WindowMessages({} as WindowLayer)
  messages.handle('getWorkspaces', () => [])
  const fail = () => messages.checkComplete()
  expect(fail).toThrow(/getSettings.*setHeaderCompact/)
  expect(fail).not.toThrow('getWorkspaces')
})

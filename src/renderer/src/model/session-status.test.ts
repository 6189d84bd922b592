/*
 * Checks that seeing a session turns its status to idle, and that an id without an entry gives
 * back the very same object instead of a changed copy.
 */
import { expect, test } from 'vitest'
import type { AgentStatusUpdate } from '../../../shared/agent-status'
import { withStatusSeen, withStatusUpdates } from './session-status'

const update = (status: AgentStatusUpdate['status'], source: AgentStatusUpdate['source']) => ({
  terminalId: 'a',
  status,
  source,
  at: 0,
})

test('showing a session answers its status; one without a status gets none', () => {
  const statuses = withStatusUpdates({}, [update('ready', 'hook')])
  expect(withStatusSeen(statuses, 'a')['a']?.status).toBe('idle')
  expect(withStatusSeen(statuses, 'b')).toBe(statuses)
})

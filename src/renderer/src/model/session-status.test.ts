import { expect, test } from 'vitest'
import type { AgentStatusUpdate } from '../../../shared/agent-status'
import { withObservedStatus, withStatusSeen, withStatusUpdates } from './session-status'

const update = (status: AgentStatusUpdate['status'], source: AgentStatusUpdate['source']) => ({
  terminalId: 'a',
  status,
  source,
  at: 0,
})

test('of two updates the later counts, and what is known of the agent stays', () => {
  const known = withObservedStatus({}, 'a', 'ready', false)
  const statuses = withStatusUpdates(known, [update('running', 'osc'), update('idle', 'osc')])
  expect(statuses['a']).toMatchObject({ status: 'idle', source: 'osc', isClaudeCode: false })
})

test('hooks outrank what a screen looks like', () => {
  const statuses = withStatusUpdates({}, [update('running', 'hook')])
  expect(withObservedStatus(statuses, 'a', 'ready', false)['a']).toMatchObject({
    status: 'running',
    source: 'hook',
    isClaudeCode: false,
  })
})

test('showing a session answers its status; one without a status gets none', () => {
  const statuses = withStatusUpdates({}, [update('ready', 'hook')])
  expect(withStatusSeen(statuses, 'a')['a']?.status).toBe('idle')
  expect(withStatusSeen(statuses, 'b')).toBe(statuses)
})

import type { TaskReport } from '../../../shared/conversation/turns'
import { addNotice, type ClaudeParseState } from './state'
import { subagentTitle, taskNotification } from './task-notification'
import { reportedResult } from './task-result'

/** Takes a text that is a task notification; false for any other, which is still to be read. */
export function takeNotification(state: ClaudeParseState, text: unknown, ts: string | null): boolean {
  const notification = typeof text === 'string' ? taskNotification(text) : null
  if (!notification) return false
  const key = `${notification.taskId}\0${notification.toolUseId ?? ''}`
  // Background shells have a list of their own.
  if (!notification.agent || state.noticed.has(key)) return true
  state.noticed.add(key)
  const report: TaskReport = {
    id: notification.taskId,
    title: subagentTitle(notification),
    agent: null,
    model: null,
    status: notification.status,
    duration_ms: null,
    turns: null,
    tool_calls: null,
    tokens: null,
    ...reportedResult(notification.result),
  }
  addNotice(state, ts, { kind: 'task_result', tasks: [report] })
  return true
}

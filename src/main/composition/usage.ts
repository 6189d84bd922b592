/*
 * Connects a usage tracker to what feeds it and to those who listen. Status line payloads come in
 * over the hook bridge; snapshots and alerts go out as broadcasts, alerts also as desktop
 * notifications where those are supported.
 */
import { join } from 'node:path'
import type { DesktopNotification } from '../../platform/notifications'
import type { UsageAlert } from '../../shared/usage'
import { codexHome } from '../agent-programs/codex/rollouts'
import { storedSettings } from '../records/store'
import { registerUsageRequests } from '../usage/requests'
import { UsageTracker } from '../usage/usage-tracker'
import type { Services } from './services'

/** How much of the agents' limits is used. */
export function composeUsage({
  app,
  desktop,
  store,
  messages,
  hooks,
}: Pick<Services, 'app' | 'desktop' | 'store' | 'messages' | 'hooks'>): UsageTracker {
  // A function, so the folder is worked out from the environment at the time of asking.
  const codexSessions = () => join(codexHome(process.env, app.paths.home), 'sessions')
  const tracker = new UsageTracker(codexSessions, () => storedSettings(store).usageAlerts)
  hooks.bridge.on('claude-statusline', payload => tracker.ingestClaudeStatusLine(payload))
  tracker.on('update', snapshot => messages.broadcast('usageUpdate', snapshot))
  tracker.on('threshold', alert => {
    messages.broadcast('usageThreshold', alert)
    if (desktop.notifications.isSupported) desktop.notifications.show(alertNotification(alert))
  })
  registerUsageRequests(messages, tracker, store)
  return tracker
}

const RESET_FORMAT = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const

function alertNotification({
  tool,
  label,
  usedPercent,
  threshold,
  resetsAt,
}: UsageAlert): DesktopNotification {
  // Any tool but 'claude' is called Codex, and below any label but '5h' reads as weekly.
  const name = tool === 'claude' ? 'Claude Code' : 'Codex'
  const limit = label === '5h' ? '5-hour' : 'weekly'
  // `resetsAt` counts seconds while `Date` takes milliseconds, hence the factor of 1000. Null or 0
  // leaves the whole part out.
  const reset = resetsAt ? ` · resets ${new Date(resetsAt * 1000).toLocaleString([], RESET_FORMAT)}` : ''
  return {
    title: `${name} usage at ${Math.round(usedPercent)}%`,
    body: `${limit} limit passed your ${threshold}% alert${reset}`,
  }
}

import type { DiagnosticsSnapshot } from '../../../../tellwick/diagnostics/collector'
import { buildReport, type FeedbackReport, type ReportParts } from '../../../../tellwick/report/report'
import type { KitStorage } from '../../../../tellwick/storage'
import { webContextProviders } from '../../../../tellwick/web-widget'
import type { FeedbackTerminalContext } from '../../../shared/feedback/terminal-context'
import {
  type TerminalTarget,
  terminalExtra,
  withTerminalEvents,
} from '../../../shared/feedback/terminal-facts'
import { maskSecretLines } from '../../../shared/mask-secrets'

interface ReportSources {
  /** Of this visit. */
  sessionId: string
  storage: KitStorage
  url: string
  diagnostics: DiagnosticsSnapshot
  target: TerminalTarget | null
  context: FeedbackTerminalContext | null
  extra: Record<string, unknown>
}

const APP_NAME = 'orvane-app'

/** A report with all that its reader needs. No text in it holds a secret that stood on the screen. */
export function makeReport(parts: ReportParts, sources: ReportSources): Promise<FeedbackReport> {
  const { sessionId, storage, url, diagnostics, target, context, extra } = sources
  const { screenshot, ...texts } = parts
  return buildReport(
    { ...withoutSecrets(texts), screenshot },
    {
      app: APP_NAME,
      platform: 'web',
      sessionId,
      storage,
      ...webContextProviders(),
      getUrl: () => url,
      getDiagnostics: () =>
        withoutSecrets({ ...diagnostics, logs: withTerminalEvents(diagnostics.logs, context) }),
      extra: { ...extra, ...terminalExtra(target, context) },
    },
  )
}

/** Whatever texts it holds, at any depth. */
export function withoutSecrets<Value>(value: Value): Value {
  const cleaned = (): unknown => {
    if (typeof value === 'string') return maskSecretLines(value.split('\n')).lines.join('\n')
    if (Array.isArray(value)) return value.map(withoutSecrets)
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, withoutSecrets(inner)]))
  }
  return cleaned() as Value
}

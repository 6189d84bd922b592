import { useEffect, useState } from 'react'
import { collectDiagnostics } from '../../../../tellwick/diagnostics/collector'
import { createCorvelAdapter, type SendRequest } from '../../../../tellwick/ingest/adapter'
import { FeedbackQueue } from '../../../../tellwick/queue/feedback-queue'
import type { ReportParts } from '../../../../tellwick/report/report'
import { uuidv4 } from '../../../../tellwick/report/uuid'
import { Tellwick } from '../../../../tellwick/tellwick'
import { withTimeout } from '../../../../tellwick/timeout'
import { FEEDBACK_RELAY_ORIGIN } from '../../../shared/feedback/relay'
import { makeReport } from './make-report'
import { createReportStorage, SCREENSHOT_LIMIT } from './report-storage'
import { takePicture } from './take-picture'
import { resolveTerminalTarget, sessionOfNode } from './terminal-target'
import { useButtonRoom } from './use-button-room'

/** The window has one page to the kit, whatever it shows. */
const APP_ROUTE = '/'
const CONTEXT_TIMEOUT_MS = 2000

/** The feedback kit in the main window. */
export default function FeedbackWidget() {
  const [mount] = useState(() => new DesktopMount())
  useEffect(() => mount.start(), [mount])
  useButtonRoom()
  return (
    <Tellwick
      queue={mount.queue}
      createReport={mount.createReport}
      capture={takePicture}
      screenshotLimit={SCREENSHOT_LIMIT}
      path={APP_ROUTE}
      isDevelopment={window.api.feedback!.isDevelopment}
    />
  )
}

/** What the kit needs of this window, for as long as it is shown. */
class DesktopMount {
  private readonly storage = createReportStorage()
  private readonly sessionId = uuidv4()
  readonly queue = new FeedbackQueue({
    storage: this.storage,
    adapter: createCorvelAdapter(window.api.feedback!.endpoint, relayFetch),
  })
  private diagnostics: ReturnType<typeof collectDiagnostics> | null = null
  private lastFocused: string | null = null
  private appVersion = 'unknown'

  start(): () => void {
    const diagnostics = collectDiagnostics({
      isExcluded: () => false,
      route: APP_ROUTE,
      routeStorage: sessionStorage,
    })
    this.diagnostics = diagnostics
    const noteFocus = ({ target }: FocusEvent) => {
      this.lastFocused = sessionOfNode(target) ?? this.lastFocused
    }
    document.addEventListener('focusin', noteFocus)
    void window.api.getAppVersion().then(version => {
      this.appVersion = version
    })
    return () => {
      document.removeEventListener('focusin', noteFocus)
      diagnostics.stop()
    }
  }

  createReport = async (parts: ReportParts) => {
    const target = resolveTerminalTarget(parts.element?.boundingBox ?? null, this.lastFocused)
    const { sessionId, storage, appVersion } = this
    const context = await withTimeout(
      window.api.feedbackTerminalContext(target?.sessionId ?? null),
      CONTEXT_TIMEOUT_MS,
    ).catch(() => null)
    return makeReport(parts, {
      sessionId,
      storage,
      url: `${FEEDBACK_RELAY_ORIGIN}/`,
      diagnostics: this.diagnostics!.snapshot(),
      target,
      context,
      extra: { appVersion, window: 'main' },
    })
  }
}

/** The service is reached through the main process, which knows the token. */
const relayFetch: SendRequest = async (url, options) => {
  const { status, headers, body, error } = await window.api.feedbackRelay({ url, ...options })
  if (error) throw new Error(error)
  return { status, body, header: name => headers[name.toLowerCase()] ?? null }
}

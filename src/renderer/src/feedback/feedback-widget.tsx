import { useEffect, useState } from 'react'
import { sharedDiagnostics } from '../../../../tellwick/diagnostics/collector'
import { createCorvelAdapter, type SendRequest } from '../../../../tellwick/ingest/adapter'
import { FeedbackQueue } from '../../../../tellwick/queue/feedback-queue'
import type { ReportParts } from '../../../../tellwick/report/report'
import { uuidv4 } from '../../../../tellwick/report/uuid'
import { createRouteWatcher } from '../../../../tellwick/route-watcher'
import { Tellwick } from '../../../../tellwick/tellwick'
import { withTimeout } from '../../../../tellwick/timeout'
import { webDiagnosticsOptions } from '../../../../tellwick/web-widget'
import { FEEDBACK_RELAY_ORIGIN } from '../../../shared/feedback/relay'
import { makeReport } from './make-report'
import { relayAnswer, relayRequest } from './relay-requests'
import { createReportStorage, SCREENSHOT_LIMIT } from './report-storage'
import { takePicture } from './take-picture'
import { resolveTerminalTarget, sessionOfNode } from './terminal-target'
import { useButtonRoom } from './use-button-room'

/** The window has one page to the kit, whatever it shows. */
const APP_ROUTE = '/'
const getPathname = () => APP_ROUTE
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
      screenshotLimitBytes={SCREENSHOT_LIMIT}
      getPathname={getPathname}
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
    adapter: createCorvelAdapter({ endpoint: window.api.feedback!.endpoint, fetch: relayFetch }),
  })
  private lastFocused: string | null = null
  private appVersion = 'unknown'

  start(): () => void {
    const watchRoutes = createRouteWatcher({ location: { pathname: APP_ROUTE } })
    sharedDiagnostics.install(webDiagnosticsOptions({ watchRoutes }))
    const noteFocus = ({ target }: FocusEvent) => {
      this.lastFocused = sessionOfNode(target) ?? this.lastFocused
    }
    document.addEventListener('focusin', noteFocus)
    void window.api.getAppVersion().then(version => {
      this.appVersion = version
    })
    return () => {
      document.removeEventListener('focusin', noteFocus)
      sharedDiagnostics.uninstall()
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
      diagnostics: sharedDiagnostics.snapshot(),
      target,
      context,
      extra: { appVersion, window: 'main' },
    })
  }
}

const relayFetch: SendRequest = async (url, options) =>
  relayAnswer(await window.api.feedbackRelay(relayRequest(url, options)))

import { useEffect, useLayoutEffect, useState } from 'react'
import { collectDiagnostics } from '../../../../../tellwick/diagnostics/collector'
import { createCorvelAdapter, type SendRequest } from '../../../../../tellwick/ingest/adapter'
import { captureWebScreenshot } from '../../../../../tellwick/picture/web-screenshot'
import { FeedbackQueue } from '../../../../../tellwick/queue/feedback-queue'
import type { ReportParts } from '../../../../../tellwick/report/report'
import { uuidv4 } from '../../../../../tellwick/report/uuid'
import { Tellwick } from '../../../../../tellwick/tellwick'
import { FEEDBACK_RELAY_ORIGIN, type FeedbackRelayResponse } from '../../../../shared/feedback/relay'
import type { FeedbackTerminalContext } from '../../../../shared/feedback/terminal-context'
import { PHONE_API } from '../../../../shared/phone/api'
import { makeReport } from '../../feedback/make-report'
import { createReportStorage, SCREENSHOT_LIMIT } from '../../feedback/report-storage'
import { useButtonRoom } from '../../feedback/use-button-room'
import { jsonPost, read } from '../requests/client'
import type { PhoneFeedbackView } from './phone-feedback'

/** The phone has one page to the kit, whatever it shows. */
const APP_ROUTE = '/phone'
const CONTEXT_TIMEOUT_MS = 2000
/** The Mac gives up after 30 seconds, and says so. */
const RELAY_TIMEOUT_MS = 40_000

interface PhoneFeedbackWidgetProps extends PhoneFeedbackView {
  endpoint: string
}

/** The feedback kit on the phone's page. */
export default function PhoneFeedbackWidget({ endpoint, ...view }: PhoneFeedbackWidgetProps) {
  const [mount] = useState(() => new PhoneMount(endpoint, view))
  useLayoutEffect(() => {
    mount.view = view
  })
  useEffect(() => mount.start(), [mount])
  useButtonRoom()
  return (
    <Tellwick
      queue={mount.queue}
      createReport={mount.createReport}
      capture={captureWebScreenshot}
      screenshotLimit={SCREENSHOT_LIMIT}
      path={APP_ROUTE}
      isDevelopment={false}
    />
  )
}

/** What the kit needs of this page, for as long as it is shown. */
class PhoneMount {
  private readonly storage = createReportStorage()
  private readonly sessionId = uuidv4()
  private diagnostics: ReturnType<typeof collectDiagnostics> | null = null
  readonly queue: FeedbackQueue<ReturnType<typeof createCorvelAdapter>>

  constructor(
    endpoint: string,
    /** A report is about what is shown when it is written. */
    public view: PhoneFeedbackView,
  ) {
    const adapter = createCorvelAdapter(endpoint, relayFetch)
    this.queue = new FeedbackQueue({ storage: this.storage, adapter })
  }

  start(): () => void {
    const diagnostics = collectDiagnostics({
      isExcluded: url => url.includes('/api/phone/feedback/'),
      route: APP_ROUTE,
      routeStorage: sessionStorage,
    })
    this.diagnostics = diagnostics
    return () => diagnostics.stop()
  }

  createReport = async (parts: ReportParts) => {
    const { view, storage, sessionId } = this
    return makeReport(parts, {
      sessionId,
      storage,
      url: `${FEEDBACK_RELAY_ORIGIN}/phone?screen=${view.sessionId === null ? 'list' : 'session'}`,
      diagnostics: this.diagnostics!.snapshot(),
      target: view.sessionId === null ? null : { sessionId: view.sessionId, source: 'viewing' },
      context: await loadContext(view.sessionId),
      extra: phoneFeedbackExtra(view),
    })
  }
}

function phoneFeedbackExtra({ me, sessionId, lens }: PhoneFeedbackView) {
  return {
    surface: 'phone',
    appVersion: me.feedback?.appVersion ?? 'unknown',
    phoneDevice: (me.via === 'device' && me.deviceLabel) || null,
    phoneVia: me.via,
    phoneSessionId: sessionId,
    phoneView: lens,
  }
}

/** What the Mac knows of the session's terminal; null when it doesn't say so soon. */
function loadContext(sessionId: string | null): Promise<FeedbackTerminalContext | null> {
  const query = sessionId === null ? '' : `?${new URLSearchParams({ session: sessionId })}`
  return read<FeedbackTerminalContext>(`${PHONE_API.feedbackTerminal}${query}`, ['appEvents'], {
    signal: AbortSignal.timeout(CONTEXT_TIMEOUT_MS),
  }).catch(() => null)
}

/** The service is reached through the Mac, which knows the token. */
const relayFetch: SendRequest = async (url, options) => {
  const { status, headers, body, error } = await read<FeedbackRelayResponse>(
    PHONE_API.feedbackRelay,
    ['status'],
    { ...jsonPost({ url, ...options }), signal: AbortSignal.timeout(RELAY_TIMEOUT_MS) },
  )
  if (error) throw new Error(error)
  return { status, body, header: name => headers[name.toLowerCase()] ?? null }
}

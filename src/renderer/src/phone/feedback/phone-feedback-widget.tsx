/*
 * Puts the feedback kit on the phone's page and gives it a queue, a way to make reports and a way
 * to send them. One PhoneMount lives as long as the widget and holds the queue, the storage and
 * the session id, while the component keeps its view up to date. Making a report reads that view
 * and asks the Mac for the terminal's context. Sending takes another path: the queue's adapter
 * calls relayFetch, which posts the request to the Mac to be relayed.
 */
import { useEffect, useLayoutEffect, useState } from 'react'
import { sharedDiagnostics } from '../../../../../tellwick/diagnostics/collector'
import { createCorvelAdapter, type SendRequest } from '../../../../../tellwick/ingest/adapter'
import { captureWebScreenshot } from '../../../../../tellwick/picture/web-screenshot'
import { FeedbackQueue } from '../../../../../tellwick/queue/feedback-queue'
import type { ReportParts } from '../../../../../tellwick/report/report'
import { uuidv4 } from '../../../../../tellwick/report/uuid'
import { createRouteWatcher } from '../../../../../tellwick/route-watcher'
import { Tellwick } from '../../../../../tellwick/tellwick'
import { webDiagnosticsOptions } from '../../../../../tellwick/web-widget'
import { FEEDBACK_RELAY_ORIGIN, type FeedbackRelayResponse } from '../../../../shared/feedback/relay'
import type { FeedbackTerminalContext } from '../../../../shared/feedback/terminal-context'
import { PHONE_API } from '../../../../shared/phone/api'
import { makeReport } from '../../feedback/make-report'
import { relayAnswer, relayRequest } from '../../feedback/relay-requests'
import { createReportStorage, SCREENSHOT_LIMIT } from '../../feedback/report-storage'
import { useButtonRoom } from '../../feedback/use-button-room'
import { useClosedByBack } from '../../ui/layers/keyboard'
import { pressEscape } from '../app/back-button'
import { jsonPost, read } from '../requests/client'
import type { PhoneFeedbackView } from './phone-feedback'

/** The phone has one page to the kit, whatever it shows. */
const APP_ROUTE = '/phone'
const getPathname = () => APP_ROUTE
const CONTEXT_TIMEOUT_MS = 2000
/** The Mac gives up after 30 seconds, and says so. */
const RELAY_TIMEOUT_MS = 40_000

interface PhoneFeedbackWidgetProps extends PhoneFeedbackView {
  endpoint: string
}

/** The feedback kit on the phone's page. */
export default function PhoneFeedbackWidget({ endpoint, ...view }: PhoneFeedbackWidgetProps) {
  // The initializer runs once for the mounted widget, so the queue and the session id survive
  // every new render. The endpoint is taken here and built into the adapter, whereas the view is
  // renewed below.
  const [mount] = useState(() => new PhoneMount(endpoint, view))
  // Without a dependency list this runs after every commit, before the browser paints. A report
  // begun on a new screen therefore finds that screen's view.
  useLayoutEffect(() => {
    mount.view = view
  })
  // What start returns becomes the effect's cleanup, so the shared diagnostics are uninstalled
  // when the widget goes.
  useEffect(() => mount.start(), [mount])
  useButtonRoom()
  // The kit holds its form itself and tells through onFormChange when this changes. The copy here
  // is what the back handling below goes by.
  const [isWriting, setIsWriting] = useState(false)
  useClosedByBack(pressEscape, isWriting)
  return (
    <Tellwick
      queue={mount.queue}
      createReport={mount.createReport}
      capture={captureWebScreenshot}
      screenshotLimitBytes={SCREENSHOT_LIMIT}
      getPathname={getPathname}
      isDevelopment={false}
      onFormChange={setIsWriting}
    />
  )
}

/** What the kit needs of this page, for as long as it is shown. */
class PhoneMount {
  private readonly storage = createReportStorage()
  private readonly sessionId = uuidv4()
  readonly queue: FeedbackQueue

  constructor(
    endpoint: string,
    /** A report is about what is shown when it is written. */
    public view: PhoneFeedbackView,
  ) {
    const adapter = createCorvelAdapter({ endpoint, fetch: relayFetch })
    this.queue = new FeedbackQueue({ storage: this.storage, adapter })
  }

  start(): () => void {
    // The watcher gets a fixed location in place of the window's, in keeping with getPathname,
    // which answers the same route.
    const watchRoutes = createRouteWatcher({ location: { pathname: APP_ROUTE } })
    // A plain search within the address, so it matches with or without an origin before the path
    // or a query after it.
    const excludeMatcher = ({ url }: { url: string }) => url.includes('/api/phone/feedback/')
    sharedDiagnostics.install(webDiagnosticsOptions({ watchRoutes, excludeMatcher }))
    return () => sharedDiagnostics.uninstall()
  }

  /**
   * An arrow property, because it is handed to the kit as a bare function and would lose its
   * "this" as a method. The view is taken once before the wait, so one report can't mix two
   * screens. The diagnostics are also captured before loadContext is awaited, so they hold nothing
   * from the up to two seconds that this may take.
   */
  createReport = async (parts: ReportParts) => {
    const { view, storage, sessionId } = this
    return makeReport(parts, {
      sessionId,
      storage,
      url: `${FEEDBACK_RELAY_ORIGIN}/phone?screen=${view.sessionId === null ? 'list' : 'session'}`,
      diagnostics: sharedDiagnostics.snapshot(),
      target: view.sessionId === null ? null : { sessionId: view.sessionId, source: 'viewing' },
      context: await loadContext(view.sessionId),
      extra: phoneFeedbackExtra(view),
    })
  }
}

/**
 * The device's label is given only when the phone came in as a device. An empty label becomes null
 * as well, through the "||".
 */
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
  // On the list there is no session and the query stays empty. For a session "a b" it becomes
  // "?session=a+b", since URLSearchParams does the encoding.
  const query = sessionId === null ? '' : `?${new URLSearchParams({ session: sessionId })}`
  return read<FeedbackTerminalContext>(`${PHONE_API.feedbackTerminal}${query}`, ['appEvents'], {
    signal: AbortSignal.timeout(CONTEXT_TIMEOUT_MS),
  }).catch(() => null)
}

/**
 * Stands in for fetch in the adapter: the request travels as JSON to the Mac, and its answer is
 * turned back into what the adapter expects. The time limit here is longer than the Mac's own, so
 * the Mac's word about a failure can arrive before the phone gives up.
 */
const relayFetch: SendRequest = async (url, options) =>
  relayAnswer(
    await read<FeedbackRelayResponse>(PHONE_API.feedbackRelay, ['status'], {
      ...jsonPost(relayRequest(url, options)),
      signal: AbortSignal.timeout(RELAY_TIMEOUT_MS),
    }),
  )

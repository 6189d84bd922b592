import type { InstallOptions } from './diagnostics/collector'
import type { RouteStorage } from './diagnostics/route-trail'
import type { Hint } from './hints/catalog'
import { HintProvider } from './hints/provider'
import { rankHints } from './hints/ranking'
import type { ElementDescription } from './picking/describe-element'
import {
  ElementPickingController,
  ownPathname,
  type PickingOptions,
} from './picking/element-picking-controller'
import { MarkerStore } from './picking/markers'
import { reencodeWebScreenshot } from './picture/reencode'
import type { Capture } from './picture/within-limit'
import type { FeedbackAdapter, SubmitOutcome } from './queue/feedback-queue'
import type { ContextOptions, WebContext } from './report/context'
import type { OpenReport } from './report/report-modal-controller'
import { stripQueryHash, webRouteWatcher } from './route-watcher'
import { createWebStorage } from './storage'
import { WidgetController, type WidgetOptions } from './widget-controller'

export interface WebWidgetOptions extends Omit<PickingOptions, 'onPick' | 'rankHintsFor' | 'watchRoutes'> {
  /** "modal": what is picked opens the form, instead of a popup beside it. */
  pickTarget?: 'popup' | 'modal'
  /** Suggestions in place of the service's. */
  hints?: readonly Hint[]
  hintProvider?: HintProvider
}

export interface WebWidget {
  widget: WidgetController
  picking: ElementPickingController
  store: MarkerStore
  /** Null when nobody could say where reports go. */
  fetchConnection: Required<FeedbackAdapter>['fetchConnection'] | null
  dispose(): void
}

/** In a popup, there is less room for suggestions. */
const POPUP_HINT_DISPLAY_MAX = 3

/** What draws a page is large, and few pages are ever reported. */
const captureWebScreenshot: Capture = async () =>
  (await import('./picture/web-screenshot')).captureWebScreenshot()

/** All that the kit does on a page, without what it draws. */
export function createWebWidget(options: WebWidgetOptions): WebWidget {
  const { queue, store = new MarkerStore(), pickTarget, getPathname = ownPathname } = options
  const { capture = captureWebScreenshot, reencode = reencodeWebScreenshot } = options
  const provider = resolveHintProvider(options)
  void provider?.load().then(() => provider.refresh())
  const rankFor = (element: ElementDescription | null, most = Infinity) => {
    const catalog = provider?.catalog()
    if (!catalog) return []
    const input = { platform: 'web', path: stripQueryHash(getPathname()), element } as const
    return rankHints(catalog.hints, input, Math.min(catalog.maxDisplay, most))
  }
  const shared = { ...options, store, capture, reencode }
  const picking = new ElementPickingController({
    ...shared,
    rankHintsFor: element => rankFor(element, POPUP_HINT_DISPLAY_MAX),
    ...(pickTarget === 'modal' && {
      onPick: (element, pin) => void widget.openReport({ element, pin }),
    }),
  })
  const widget: WidgetController = new WebWidgetController(picking, rankFor, {
    ...shared,
    platform: 'web',
    initialPicking: store.isPickingActive(),
    onPickingChange: active => (active ? picking.start() : picking.stop()),
  })
  picking.restore()
  const { adapter } = queue
  return {
    widget,
    picking,
    store,
    fetchConnection: adapter.fetchConnection ? () => adapter.fetchConnection!() : null,
    dispose() {
      picking.dispose()
      widget.dispose()
    },
  }
}

type RankFor = (element: ElementDescription | null) => readonly Hint[]

/** The form suggests what fits, and what it says of an element leaves a marker there. */
class WebWidgetController extends WidgetController {
  constructor(
    private readonly picking: ElementPickingController,
    private readonly rankFor: RankFor,
    options: WidgetOptions,
  ) {
    super(options)
  }

  override openReport(report: OpenReport = {}): Promise<void> {
    this.modal.setHints(this.rankFor(report.element ?? null))
    return super.openReport(report)
  }

  override async submitReport(): Promise<SubmitOutcome | null> {
    const outcome = await super.submitReport()
    const report = this.modal.getLastReport()
    // What was refused still stands in the form.
    if (report?.element && (outcome?.delivered || outcome?.queued)) {
      this.picking.noteSubmitted(report, outcome.delivered)
    }
    return outcome
  }
}

/** Null where nobody has suggestions. */
function resolveHintProvider({ queue, hints, hintProvider }: WebWidgetOptions): HintProvider | null {
  if (hintProvider) return hintProvider
  if (hints) return new HintProvider({ staticHints: hints, cacheKey: 'static' })
  const { adapter } = queue
  if (!adapter.fetchHints) return null
  const source = { fetchHints: (etag: string | null) => adapter.fetchHints!(etag) }
  return new HintProvider({
    source,
    storage: createWebStorage(),
    ...(adapter.hintsCacheKey && { cacheKey: adapter.hintsCacheKey }),
  })
}

/** What a page knows of itself, for its reports. */
export const webContextProviders = (): Required<Pick<ContextOptions, 'getUrl' | 'getWebContext'>> => ({
  getUrl: () => globalThis.location?.href || null,
  getWebContext: (): WebContext | null =>
    globalThis.location
      ? {
          userAgent: navigator.userAgent,
          viewport: { width: innerWidth, height: innerHeight, devicePixelRatio },
        }
      : null,
})

/** How a page is watched for its reports. */
export const webDiagnosticsOptions = (overrides: InstallOptions = {}): InstallOptions => ({
  watchRoutes: webRouteWatcher,
  routeStorage: webRouteStorage(),
  ...overrides,
})

const PROBE_KEY = 'tellwick:probe'

/** The trail of routes ends with the page's tab. Null where nothing can be kept so long. */
export function webRouteStorage(): RouteStorage | null {
  try {
    sessionStorage.getItem(PROBE_KEY)
    return sessionStorage
  } catch {
    return null
  }
}

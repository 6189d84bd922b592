import { HintProvider } from './hints/provider'
import { rankHints } from './hints/ranking'
import type { CorvelAdapter } from './ingest/adapter'
import type { ElementDescription } from './picking/describe-element'
import { ElementPickingController } from './picking/element-picking-controller'
import { MarkerStore } from './picking/markers'
import { type Capture, SCREENSHOT_MAX_BASE64_BYTES } from './picture/within-limit'
import type { FeedbackQueue } from './queue/feedback-queue'
import type { CreateReport } from './report/report'
import { ReportModalController } from './report/report-modal-controller'
import { createWebStorage } from './storage'

export interface WebWidgetOptions {
  queue: FeedbackQueue<CorvelAdapter>
  createReport: CreateReport
  /** Takes a picture of the page, without the kit. */
  capture: Capture
  /** The longest text of a picture. */
  screenshotLimit?: number
  /** The page's, for its markers and suggestions. */
  path: string
}

export interface WebWidget {
  modal: ReportModalController
  picking: ElementPickingController
  dispose(): void
}

/** In a popup, there is less room for suggestions. */
const POPUP_HINT_DISPLAY_MAX = 3

/** All that the kit does on a page, without what it draws. */
export function createWebWidget(
  { queue, path, screenshotLimit = SCREENSHOT_MAX_BASE64_BYTES, ...options }: WebWidgetOptions,
  announce: (message: string) => void,
): WebWidget {
  const provider = new HintProvider(queue.adapter, createWebStorage(), queue.adapter.hintsCacheKey)
  const hintsFor = (element: ElementDescription | null, most = Infinity) => {
    const catalog = provider.catalog()
    return catalog ? rankHints(catalog.hints, { path, element }, Math.min(catalog.maxDisplay, most)) : []
  }
  const shared = { ...options, queue, screenshotLimit }
  const modal = new ReportModalController({ ...shared, announce, hints: () => hintsFor(null) })
  const picking = new ElementPickingController({
    ...shared,
    path,
    store: new MarkerStore(),
    hintsFor: element => hintsFor(element, POPUP_HINT_DISPLAY_MAX),
  })
  queue.start()
  void provider.load().then(() => provider.refresh())
  return {
    modal,
    picking,
    dispose() {
      queue.stop()
      picking.dispose()
      modal.dispose()
    },
  }
}

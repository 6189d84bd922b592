/** All that needs no browser. */

export { DiagnosticsCollector, type DiagnosticsSnapshot, sharedDiagnostics } from './diagnostics/collector'
export type { Hint } from './hints/catalog'
export { HintProvider } from './hints/provider'
export { rankHints } from './hints/ranking'
export { type CorvelAdapterOptions, createCorvelAdapter, type SendRequest } from './ingest/adapter'
export type { ElementDescription } from './picking/describe-element'
export type { Capture, PictureOptions, Reencode } from './picture/within-limit'
export {
  type FeedbackAdapter,
  FeedbackQueue,
  type SubmitOutcome,
  type SubmitResult,
} from './queue/feedback-queue'
export type { ContextOptions, ReportContext } from './report/context'
export {
  buildReport,
  type CreateReport,
  type FeedbackReport,
  type Point,
  type ReportParts,
  type Screenshot,
} from './report/report'
export type { ReportModalState } from './report/report-modal-controller'
export { uuidv4 } from './report/uuid'
export { createRouteWatcher, type RouteWatcher } from './route-watcher'
export type { KitStorage } from './storage'
export { WidgetController, type WidgetOptions, type WidgetState } from './widget-controller'

import { COMPONENTS } from '../picking/describe-element'
import { parseSourceAttr, SOURCE_ATTR } from '../picking/source-attribute'
import type { FeedbackReport } from '../report/report'

/** A report as the service reads it. What only native applications know stays null. */
export function buildCorvelEnvelope(report: FeedbackReport) {
  const { clientSubmissionId, createdAt, priority, comment, pin, element, screenshot, context } = report
  const { url, web, diagnostics } = context
  return {
    clientSubmissionId,
    clientType: 'web',
    event: 'report.create',
    timestamp: Date.parse(createdAt) || 0,
    url: url ?? '',
    priority,
    report: {
      // The service wants at least one character.
      comment: comment.trim() || '(코멘트 없음)',
      pin: pin && { x: toPercent(pin.x), y: toPercent(pin.y) },
      sourceFile: null,
      element: element && {
        tag: element.tag,
        path: element.selector,
        text: element.text,
        cssClasses: element.className,
        reactComponents: element.attributes[COMPONENTS] ?? null,
        boundingBox: element.boundingBox,
      },
      web: { url, route: null, ...web },
      screenshotBase64: screenshot?.base64 ?? null,
      screenshotContentType: screenshot?.contentType ?? null,
      network: diagnostics?.network ?? [],
      logs: diagnostics?.logs ?? [],
      context: buildCorvelContext(report),
    },
  }
}

function buildCorvelContext({ kind, element, hintIds, context }: FeedbackReport) {
  const { app, sessionId, clientTimestamp, timezone, user, diagnostics, extra } = context
  const source = parseSourceAttr(element?.attributes[SOURCE_ATTR])
  const hasMarks = element && (element.id !== null || Object.keys(element.attributes).length > 0)
  return {
    kind,
    app,
    platform: 'web',
    sessionId,
    clientTimestamp,
    timezone,
    user: user && { id: user.id, name: null, email: null, role: null, isGuest: user.isGuest },
    source: source && { screenId: null, sourceFile: source.file, sourceLine: source.line },
    element: hasMarks ? { id: element.id, attributes: element.attributes } : null,
    hintIds,
    native: null,
    routes: diagnostics?.routes ?? [],
    extra,
  }
}

const toPercent = (fraction: number) => Math.round(fraction * 100_000) / 1000

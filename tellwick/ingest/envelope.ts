/*
 * Lays a report out as the plain object that the adapter serialises and posts. What is sent falls
 * in two: the fields that the envelope names itself, and a nested context for the rest, whose
 * source is settled separately. Nothing here changes the report or throws away the whole of it for
 * one missing part; gaps become null, empty lists or a fallback text.
 */
import { COMPONENTS } from '../picking/describe-element'
import { type SourceLocation, sourceFromElement } from '../picking/source-attribute'
import type { FeedbackReport } from '../report/report'

/** A report as the service reads it. */
export function buildCorvelEnvelope(report: FeedbackReport) {
  const { clientSubmissionId, createdAt, priority, comment, pin, element, screenshot, context } = report
  const { platform, screen, url, web, diagnostics } = context
  const isNative = platform === 'native'
  return {
    clientSubmissionId,
    clientType: isNative ? 'app' : 'web',
    event: 'report.create',
    timestamp: Date.parse(createdAt) || 0,
    url: url ?? (isNative ? `app://${screen ?? 'unknown'}` : ''),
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
      web: isNative
        ? null
        : { url, route: screen, viewport: web?.viewport ?? null, userAgent: web?.userAgent ?? null },
      screenshotBase64: screenshot?.base64 ?? null,
      screenshotContentType: screenshot?.contentType ?? null,
      network: diagnostics?.network ?? [],
      logs: diagnostics?.logs ?? [],
      context: buildCorvelContext(report),
    },
  }
}

function buildCorvelContext(report: FeedbackReport) {
  const { kind, element, hintIds, context } = report
  const { app, platform, sessionId, clientTimestamp, timezone, user, native, diagnostics, extra } = context
  // An element with neither id nor attributes would add nothing here, so it becomes null.
  const hasMarks = element && (element.id !== null || Object.keys(element.attributes).length > 0)
  return {
    kind,
    app,
    platform,
    sessionId,
    clientTimestamp,
    timezone,
    user: user && { name: null, role: null, ...user },
    source: sourceOf(report),
    element: hasMarks ? { id: element.id, attributes: element.attributes } : null,
    hintIds,
    native,
    routes: diagnostics?.routes ?? [],
    extra,
  }
}

/** What was picked knows its own source, or nobody does. */
function sourceOf({ element, context }: FeedbackReport): SourceLocation | null {
  // With an element, the context's source is withheld, so that a pick without a source isn't
  // credited to the whole screen.
  const source = sourceFromElement(element, element ? null : context.source)
  return source.screenId || source.sourceFile ? source : null
}

/**
 * Keeps three decimals of a percentage: 0.123456 becomes 12345.6, rounds to 12346, and ends as
 * 12.346.
 */
const toPercent = (fraction: number) => Math.round(fraction * 100_000) / 1000

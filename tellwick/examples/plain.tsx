/*
 * Shows the widget without capture, opened in report mode, with an adapter written by hand. The
 * queue passes a report to `submit`, which posts only the comment.
 */
import { createRoot } from 'react-dom/client'
import {
  buildReport,
  createWebStorage,
  FeedbackQueue,
  type FeedbackReport,
  type ReportParts,
  Tellwick,
} from 'tellwick'

/** A page with a service of its own, which wants words only. */

const storage = createWebStorage()
const submit = async ({ clientSubmissionId: id, comment }: FeedbackReport) => {
  const { ok } = await fetch('/words', { method: 'POST', body: comment })
  // Every answer outside of 200 to 299 may be tried again: a 500 gives ok false and retryable
  // true.
  return { ok, id, retryable: !ok, retryAfterMs: null }
}
const queue = new FeedbackQueue({ storage, adapter: { submit } })
const createReport = (parts: ReportParts) =>
  buildReport(parts, { app: 'plain', platform: 'web', sessionId: 'one', storage })

createRoot(document.querySelector('#root')!).render(
  <Tellwick queue={queue} createReport={createReport} capture={null} defaultMode="report" />,
)

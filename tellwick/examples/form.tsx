/*
 * Shows the feedback form on a page with a heading and a video, where picking opens a modal. The
 * queue and the report builder share one storage and are made once, outside of the component, so
 * rendering again does not replace them.
 */
import { createRoot } from 'react-dom/client'
import {
  buildReport,
  createCorvelAdapter,
  createWebStorage,
  FeedbackQueue,
  type ReportParts,
  Tellwick,
  uuidv4,
  webContextProviders,
} from 'tellwick'

/** What is picked opens the whole form. */

const storage = createWebStorage()
/**
 * Made once per page load, so reports from the same load carry the same id.
 */
const sessionId = uuidv4()
const queue = new FeedbackQueue({ storage, adapter: createCorvelAdapter() })
const getUser = () => ({ id: 'u1', name: 'Kim' })
const createReport = (parts: ReportParts) =>
  buildReport(parts, { app: 'form', platform: 'web', sessionId, storage, getUser, ...webContextProviders() })

const Form = () => (
  <main style={{ font: '16px sans-serif', padding: 40 }}>
    <h1>Prices</h1>
    <video
      muted
      poster="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='60' height='60'%3E%3Crect width='60' height='60' fill='red'/%3E%3C/svg%3E"
    />
    <Tellwick queue={queue} createReport={createReport} pickTarget="modal" />
  </main>
)

createRoot(document.querySelector('#root')!).render(<Form />)

/*
 * Shows the widget beside a shop page and adds the collected diagnostics to its reports. The
 * shared collector is installed before anything is rendered, so it already listens when the
 * components start.
 */
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import {
  buildReport,
  createCorvelAdapter,
  createWebStorage,
  FeedbackQueue,
  type ReportParts,
  sharedDiagnostics,
  Tellwick,
  uuidv4,
  webContextProviders,
  webDiagnosticsOptions,
} from 'tellwick'

/** A page whose paths each have their own markers. */

sharedDiagnostics.install(webDiagnosticsOptions())

const storage = createWebStorage()
const sessionId = uuidv4()
const queue = new FeedbackQueue({ storage, adapter: createCorvelAdapter() })
const createReport = (parts: ReportParts) =>
  buildReport(parts, {
    app: 'shop',
    platform: 'web',
    sessionId,
    storage,
    ...webContextProviders(),
    // Stands after the spread, so it wins over an entry of the same name there. The snapshot is
    // taken when this is called.
    getDiagnostics: () => sharedDiagnostics.snapshot(),
  })

/**
 * The button changes the path by pushState, without loading the page, so the queue and session id
 * stay the same.
 */
const Shop = () => (
  <StrictMode>
    <main style={{ padding: 100 }}>
      <h1>Shop</h1>
      <button type="button" onClick={() => history.pushState(null, '', '/orders?page=2')}>
        Orders
      </button>
    </main>
    <Tellwick queue={queue} createReport={createReport} />
  </StrictMode>
)

createRoot(document.querySelector('#root')!).render(<Shop />)

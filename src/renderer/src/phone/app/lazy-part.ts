import { type ComponentType, lazy } from 'react'
import { getMe } from '../requests/client'
import { repeatUntilAnswered } from '../requests/repeating'

const RELOADED_KEY = 'phone-reloaded-at'
const RELOADED_LATELY_MS = 30_000

/** A part of the page that comes when it is needed. */
export const lazyPart = <Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) =>
  lazy(() => load().catch(loadPageAnew))

/** The connection was gone, or Orvane was updated since this page came: its parts have other names then. */
async function loadPageAnew(error: unknown): Promise<never> {
  await repeatUntilAnswered(getMe, { until: Infinity })
  const wasLately = Date.now() - Number(sessionStorage.getItem(RELOADED_KEY)) < RELOADED_LATELY_MS
  if (wasLately) throw error
  sessionStorage.setItem(RELOADED_KEY, String(Date.now()))
  location.reload()
  return new Promise(() => {})
}

import type { DevtoolsSession } from './devtools-pipe'

/**
 * Lets us decide whether a window closes when the person uses its own button. The browser asks the page then, as it does
 * before the page makes room for another, and we answer in the page's place.
 */
export function answerCloseRequests(page: DevtoolsSession, frameId: string, mayClose: () => boolean): void {
  let isNavigating = false
  const navigates = (event: { frameId: string }) => {
    if (event.frameId === frameId) isNavigating = true
  }
  page.on('Page.frameRequestedNavigation', navigates)
  page.on('Page.frameStartedNavigating', navigates)
  page.on('Page.frameStoppedLoading', () => {
    isNavigating = false
  })
  page.on('Page.domContentEventFired', () => {
    // Only pages that somebody has used are asked. One that is gone by now has nothing to ask.
    page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
  })
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return
    const accept = isNavigating || mayClose()
    isNavigating = false
    page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
  })
}

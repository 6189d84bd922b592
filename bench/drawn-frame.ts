import type { Page } from 'puppeteer-core'

declare global {
  /** The time from an action until its frame has been drawn. */
  var timeUntilDrawn: (act: () => void) => Promise<number>
}

/** Brings `timeUntilDrawn` into a page. */
export async function addFrameTimer(page: Page): Promise<void> {
  await page.evaluate(() => {
    globalThis.timeUntilDrawn = async act => {
      const start = performance.now()
      act()
      await new Promise<void>(resolve => {
        requestAnimationFrame(() => {
          const afterFrame = new MessageChannel()
          afterFrame.port1.onmessage = () => resolve()
          afterFrame.port2.postMessage(null)
        })
      })
      return performance.now() - start
    }
  })
}

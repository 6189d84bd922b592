import { fileURLToPath } from 'node:url'
import puppeteer, { type Page } from 'puppeteer-core'
import { createServer } from 'vite'
import { findBrowser } from '../src/platform/browser-location'
import { isMac } from './keys'

export interface PiecePage {
  page: Page
  address: string
  close(): Promise<void>
}

/** One of the pages that show pieces of the application, in a real browser. */
export async function openPiecePage(file: string): Promise<PiecePage> {
  const configFile = fileURLToPath(new URL('../vite.config.ts', import.meta.url))
  const server = await createServer({ configFile, logLevel: 'error', server: { port: 0, hmr: false } })
  await server.listen()
  const address = `${server.resolvedUrls!.local[0]}${file}`
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
  const page = await browser.newPage()
  await page.setViewport({ width: 1440, height: 1000 })
  // On Linux, tests may run with the rules of macOS, of which this browser hasn't heard.
  if (isMac) {
    await page.evaluateOnNewDocument(() =>
      Object.defineProperty(Navigator.prototype, 'platform', { value: 'MacIntel' }),
    )
  }
  await page.goto(address)
  const close = async () => {
    await browser.close()
    await server.close()
  }
  return { page, address, close }
}

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import './steady-press'
import puppeteer, { type Page } from 'puppeteer-core'
import { build, preview } from 'vite'
import { findBrowser } from '../src/platform/browser-location'
import { isMac } from './keys'

export interface PiecePage {
  page: Page
  address: string
  close(): Promise<void>
}

/** One of the pages that show pieces of the application, built like the application's own, in a real browser. */
export async function openPiecePage(name: string): Promise<PiecePage> {
  const root = fileURLToPath(new URL('../src/renderer', import.meta.url))
  const outDir = mkdtempSync(join(tmpdir(), 'orvane-pieces-'))
  // The test runner has set it to "test", and React would check everything.
  process.env['NODE_ENV'] = 'production'
  const input = join(root, `${name}.html`)
  const options = { root, configFile: false, logLevel: 'error' } as const
  await build({ ...options, plugins: [react()], build: { outDir, rolldownOptions: { input } } })
  const server = await preview({ ...options, build: { outDir }, preview: { port: 0 } })
  const address = `${server.resolvedUrls!.local[0]}${name}.html`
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
    rmSync(outDir, { recursive: true })
  }
  return { page, address, close }
}

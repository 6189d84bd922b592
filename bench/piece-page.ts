import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import puppeteer, { type Page } from 'puppeteer-core'
import { build, type Rolldown } from 'vite'
import { findBrowser } from '../src/platform/browser-location'

/** One of the pages that show pieces of the application, as fast as in the application, by its script's path in `pieces/`. */
export async function openPiecePage(path: string): Promise<Page> {
  // Whoever loads this file has set it to "development", and React would check everything.
  process.env['NODE_ENV'] = 'production'
  const { output } = (await build({
    configFile: false,
    logLevel: 'warn',
    plugins: [react()],
    build: {
      write: false,
      assetsInlineLimit: Number.MAX_SAFE_INTEGER,
      rolldownOptions: {
        input: fileURLToPath(new URL(`../src/renderer/src/pieces/${path}`, import.meta.url)),
        output: { codeSplitting: false },
      },
    },
  })) as Rolldown.RolldownOutput
  const script = output.find(file => file.type === 'chunk')!.code
  const style = output.find(file => file.fileName.endsWith('.css')) as Rolldown.OutputAsset
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  const page = await browser.newPage()
  await page.setRequestInterception(true)
  page.on('request', request =>
    request.respond({
      contentType: 'text/html; charset=utf-8',
      body: `<style>${style.source}</style><div id="root"></div><script type="module">${script.replaceAll('</script', '<\\/script')}</script>`,
    }),
  )
  await page.goto('http://localhost/')
  return page
}

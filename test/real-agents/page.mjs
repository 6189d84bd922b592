// Runs a script in the page of Orvane's window and prints what it returns: page 'return api.getWorkspaces()'
import { createRequire } from 'node:module'

const puppeteer = createRequire(`${process.cwd()}/package.json`)('puppeteer-core')
const browser = await puppeteer.connect({
  browserURL: `http://127.0.0.1:${process.env.ORVANE_TEST_DEVTOOLS_PORT}`,
  defaultViewport: null,
})
const page = (await browser.pages()).find(
  one => one.url().startsWith('https://app.orvane.internal') && !one.url().includes('mode='),
)
const value = await page
  .evaluate(`(async () => { ${process.argv[2]} })()`)
  .finally(() => browser.disconnect())
console.log(typeof value === 'string' ? value : JSON.stringify(value, null, 2))

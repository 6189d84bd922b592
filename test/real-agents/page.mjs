// Runs a script in the page of Orvane's window and prints what it returns: page 'return api.getWorkspaces()'
import { openPage } from './orvane.mjs'

const page = await openPage()
const value = await page
  .evaluate(`(async () => { ${process.argv[2]} })()`)
  .finally(() => page.browser().disconnect())
console.log(typeof value === 'string' ? value : JSON.stringify(value, null, 2))

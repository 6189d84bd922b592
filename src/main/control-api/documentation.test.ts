/*
 * Rebuilds the route and tool lists from the code and compares the whole page with the file on
 * disk, so a changed route or tool fails until its entry is written anew.
 */
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { expect, test } from 'vitest'
import { TOOLS } from './mcp/tools/tools'
import { buildRoutes } from './routes/routes'
import { startService } from './test-service'

const PAGE = resolve(import.meta.dirname, '../../../docs/control-api.md')

/** `npx vitest run src/main/control-api/documentation.test.ts -u` writes the lists anew. */
test('the documentation lists every route and every tool', async () => {
  const { service } = startService()
  const routes = buildRoutes({ service, appVersion: '' }).map(
    ({ method, template, does }) => `- \`${method} ${template}\` ${does}`,
  )
  // The lookbehind keeps the full stop: "Add items. More text." is listed as "Add items."
  const tools = TOOLS.map(({ name, description }) => `- \`${name}\` ${description.split(/(?<=\.) /)[0]}`)
  const [prose] = readFileSync(PAGE, 'utf8').split('## Routes')
  const page = `${prose}## Routes\n\n${routes.join('\n')}\n\n## Tools\n\n${tools.join('\n')}\n`
  await expect(page).toMatchFileSnapshot(PAGE)
})

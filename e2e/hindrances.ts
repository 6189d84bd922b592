import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, RunOptions } from 'axe-core'
import type { Page } from 'puppeteer-core'

declare const axe: {
  configure(spec: { rules: { id: string; selector: string }[] }): void
  run(context: { include: string[]; exclude: string[] }, options: RunOptions): Promise<AxeResults>
}

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
const MEASURE = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa', 'best-practice']

/** What on the page keeps people out who see little, hear it, or have no mouse. Each says what is wrong, and where. */
export async function hindrances(page: Page, within = 'html'): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in globalThis))) {
    // What fades in is hard to read until it is there.
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }])
    await page.evaluate(AXE)
    await page.evaluate(() => {
      // A count or a place beside a name isn't what a thing is called.
      const selector = 'button:not([aria-label^="Checklists"])'
      axe.configure({ rules: [{ id: 'label-content-name-mismatch', selector }] })
    })
  }
  const look = async (tags: string[], within: string) => {
    // Programs choose the colours of what they print.
    const { violations } = await axe.run(
      { include: [within], exclude: ['.xterm'] },
      { runOnly: tags, resultTypes: ['violations'], preload: false, iframes: false },
    )
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ help, nodes }) =>
        nodes.map(({ html, failureSummary }) => `${help}: ${html}\n${failureSummary}`),
      )
  }
  return page.evaluate(look, MEASURE, within)
}

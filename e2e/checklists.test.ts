/*
 * Works the panel of checklists as a person does while an agent changes the same lists through the
 * api, and compares what is stored with what is expected, often after something was closed,
 * deleted or restarted at an awkward moment. start() sets the application and its page, which the
 * helpers read anew on each call, so they go on working after the first test has restarted the
 * application. The second test runs in that same application and begins by removing the lists left
 * over.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'
import { pressShortcut } from './keys'

let app: TestApplication
let page: Page

async function start(userData: string): Promise<void> {
  app = await TestApplication.start({ userData })
  page = await app.page()
  // The size is fixed, so that a click at 400, 500 lands outside the panel.
  await page.setViewport({ width: 1440, height: 900 })
}
beforeAll(async () => {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const settings = { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ settings }))
  await start(userData)
})
afterAll(() => app.dispose())

const named = (name: string, role = 'button') =>
  page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<ElementHandle<HTMLElement>>
const PANEL = '[data-testid="checklist-panel"]'

/** The shortcut, which also works from a field. */
async function toggle(): Promise<void> {
  await pressShortcut(page, 'toggleChecklists')
}

/**
 * Turns a checklist into one line: the title, then its items, with ✓ behind those that are done,
 * as in "Release, Build ✓, Test".
 */
const stored = () =>
  page.evaluate(async () =>
    (await api.getChecklists()).map(({ title, items }) =>
      [title, ...items.map(({ text, doneAt }) => (doneAt ? `${text} ✓` : text))].join(', '),
    ),
  )
/**
 * Order counts as much as the words. After a timeout the error tells what was stored instead and
 * keeps the first error as its cause.
 */
const becomes = (expected: string[]) =>
  app
    .until(async () => JSON.stringify(await stored()) === JSON.stringify(expected), expected.join('; '))
    .catch(async error => {
      throw new Error(`Instead: ${(await stored()).join('; ')}`, { cause: error })
    })

test('a person works down a checklist that an agent writes meanwhile, by keyboard, and finds it again', async () => {
  await toggle()
  await page.waitForFunction(panel => document.activeElement?.closest(panel), {}, PANEL)
  await page.keyboard.type('Release\n')
  await page.waitForSelector(`${PANEL} ::-p-text(No items yet)`)
  await page.keyboard.type('Build\nPub')
  await page.waitForSelector(`${PANEL} ::-p-text(Build)`)

  // The agent's items arrive while Pub is half typed. Publish is stored with Enter, after them,
  // and so it comes last.
  await page.evaluate(async () => api.addChecklistItem((await api.getChecklists())[0]!.id, ['Test', 'Sign']))
  await page.waitForSelector(`${PANEL} ::-p-text(Sign)`)
  await page.keyboard.type('lish\n')
  await becomes(['Release, Build, Test, Sign, Publish'])
  await (await named('Check “Build”', 'checkbox')).press('Space')
  await named('Checklists — 1 of 4 done')

  // What is being written is kept whichever way the panel closes; only Escape drops it.
  const edit = async (text: string, typed: string) => {
    // What is typed replaces the old words, without a step here that clears them: Sign becomes
    // Sign it, not SignSign it.
    await (await named(text)).press('Enter')
    await page.waitForSelector(`${PANEL} [aria-label="Item"]`)
    await page.keyboard.type(typed)
  }
  await edit('Sign', 'Sign it')
  await toggle()
  await becomes(['Release, Build ✓, Test, Sign it, Publish'])
  await toggle()
  await edit('Test', 'Test all')
  await page.mouse.click(400, 500)
  await becomes(['Release, Build ✓, Test all, Sign it, Publish'])
  expect(await page.$(PANEL)).toBeNull()
  await toggle()
  await edit('Publish', 'Never')
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => document.activeElement?.textContent === 'Publish')
  await (await named('Delete “Test all”')).press('Enter')
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Check “Sign it”')

  // Who opens a field and types nothing takes nothing back that an agent writes meanwhile.
  await edit('Sign it', '')
  await page.evaluate(async () => {
    // Test all is gone by now, which leaves Build, Sign it and Publish, so index 1 is the item
    // whose field is open.
    const checklist = (await api.getChecklists())[0]!
    await api.updateChecklistItem(checklist.id, checklist.items[1]!.id, { text: 'Sign twice' })
  })
  // This must not write Sign it back over the agent's Sign twice, which the last comparison of the
  // stored lists shows.
  await page.keyboard.press('Enter')

  await (await named('New checklist')).click()
  await page.keyboard.type('Next\n')
  await page.waitForSelector(`${PANEL} ::-p-text(2 / 2)`)
  await app.quit()
  await start(app.userData)
  // 0 of 0 is the empty list Next, which was open before the restart; Release would give 1 of 3.
  await named('Checklists — 0 of 0 done')
  await toggle()
  await (await named('Delete')).click()
  const again = await page.waitForSelector(`${PANEL} ::-p-text(Click again to delete)`)
  // What has just become another question takes no press.
  await new Promise(resolve => setTimeout(resolve, 450))
  await again!.click()
  await becomes(['Release, Build ✓, Sign twice, Publish'])
  await page.waitForSelector(`${PANEL} ::-p-text(1 / 1)`)
  await page.keyboard.press('Escape')
  await page.waitForFunction(panel => !document.querySelector(panel), {}, PANEL)
})

test('what a person writes in a checklist stays when somebody deletes it, and so does a half-typed deadline', async () => {
  await page.evaluate(async () => {
    for (const { id } of await api.getChecklists()) await api.removeChecklist(id)
    await api.createChecklist('Release')
    await api.createChecklist('Other')
    const [release] = await api.getChecklists()
    await api.updateChecklist(release!.id, { due: '2027-05-01' })
  })
  await named('Checklists — 0 of 0 done')
  await toggle()
  const due = await page.waitForSelector(`${PANEL} ::-p-text(Due May 1)`)
  await due!.press('Enter')
  await page.waitForSelector(`${PANEL} [type="date"]:focus`)
  // This empties one part of the date, and a date field with a part missing has an empty value.
  // Saved as it is, that would remove the deadline.
  await page.keyboard.press('Backspace')
  // So long after the last key, a date is saved.
  await new Promise(resolve => setTimeout(resolve, 900))
  await page.keyboard.press('Enter')
  await page.waitForSelector(`${PANEL} ::-p-text(Due May 1)`)
  expect(await page.evaluate(async () => (await api.getChecklists()).map(({ due }) => due ?? ''))).toContain(
    '2027-05-01',
  )

  // An agent deletes the item that is rewritten: the words stay, and the next space ticks off no other one.
  const inRelease = (change: 'add' | 'remove') =>
    page.evaluate(async change => {
      const { id, items } = (await api.getChecklists()).find(({ title }) => title === 'Release')!
      if (change === 'add') await api.addChecklistItem(id, ['Ask', 'Pay'])
      else await api.removeChecklistItem(id, items[0]!.id)
    }, change)
  await inRelease('add')
  await (await named('Ask')).press('Enter')
  await page.waitForSelector(`${PANEL} [aria-label="Item"]:focus`)
  await page.keyboard.type('Ask Ann ')
  // The item vanishes while its field is open. The words come back as a new item at the end, and
  // the next space, still meant for the text, must not tick off Pay.
  await inRelease('remove')
  await named('Ask Ann')
  await page.keyboard.press('Space')
  await becomes(['Release, Pay, Ask Ann', 'Other'])

  await page.click(`${PANEL} [aria-label="New item"]`)
  await page.keyboard.type('Half a th')
  await page.evaluate(async () => {
    const release = (await api.getChecklists()).find(({ title }) => title === 'Release')
    await api.removeChecklist(release!.id)
  })
  await page.waitForSelector(`${PANEL} ::-p-text(This checklist was deleted.)`)
  // The field keeps the keyboard and its words though the list is gone. "Half a th" and "ought"
  // make "Half a thought", while the store holds Other alone.
  await page.keyboard.type('ought')
  expect(
    await page.$eval(`${PANEL} [aria-label="New item"]:focus`, field => (field as HTMLInputElement).value),
  ).toBe('Half a thought')
  expect(await stored()).toEqual(['Other'])
})

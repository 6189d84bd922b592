/*
 * Plays a newcomer's first run in the real application, on a home and a user data folder made for
 * this test. Each part waits for the checklist's next title before it acts, so the order is fixed:
 * a folder, an agent in it, a message to that agent, then the control API. Afterwards the
 * checklist is called back from the settings to show that it remembers the four steps. The
 * application is disposed before its home is removed.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'vitest'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { freePort, TestApplication } from './application'
import { newHome, removeHome } from './test-home'

test('a newcomer gets from the welcome screen to a connected agent, led by the checklist', async () => {
  const home = newHome()
  const userData = join(home, 'user-data')
  for (const folder of [userData, join(home, 'webshop')]) mkdirSync(folder)
  // The agent takes messages for ever and answers none, so the step about the first message has to
  // be done once it is sent.
  writeFileSync(join(home, 'script.mjs'), 'export default async agent => { for (;;) await agent.message() }')
  const settings = {
    ...DEFAULT_SETTINGS,
    defaultShell: '/bin/bash',
    controlApi: { port: await freePort() },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ settings }))
  const app = await TestApplication.start({
    userData,
    env: {
      HOME: home,
      ORVANE_HOME: join(home, '.orvane'),
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
      ORVANE_AGENT_CLI_FAKE: 'claude=installed',
    },
  })
  try {
    const page = await app.page()
    const press = async (name: string) => (await page.waitForSelector(`::-p-aria([name="${name}"])`))!.click()
    // What is missing here makes the screen grow, and moves the button.
    const accept = async () => {
      await page.waitForSelector('dialog ::-p-text(Required for version control)')
      await press('Accept and Continue')
    }
    const nextStep = (title: string) => page.waitForSelector(`article ::-p-text(${title})`)

    await page.waitForSelector('::-p-text(Welcome to Orvane)')
    await page.keyboard.press('Escape')
    await accept()
    await press('Add folder…')
    // The press returns before the question has come up. The answer is therefore given again and
    // again until it is accepted.
    await app.until(
      async () => (await app.tell({ do: 'answer', path: join(home, 'webshop') })).ok,
      'the question for a folder',
    )

    await nextStep('Start Claude Code or Codex')
    const row = await page.waitForSelector('aside ::-p-text(webshop)')
    await row!.click({ button: 'right' })
    await (await page.waitForSelector('[role="menu"] ::-p-text(Claude Code)'))!.click()
    await nextStep('Send your first message')
    const sessions = () => page.evaluate(async () => (await api.getWorkspaces()).flatMap(one => one.sessions))
    const agent = (await sessions()).find(session => session.name === 'Claude Code')!
    const screen = () =>
      page.evaluate(async id => (await api.getTerminalPreview(id, 10)).join('\n'), agent.id)
    await app.until(async () => (await screen()).includes('? for shortcuts'), 'the agent')
    await page.keyboard.type('Hello')
    await page.keyboard.press('Enter')
    await nextStep('Connect an AI agent')

    await press('Turn on AI Control API')
    await page.waitForSelector('::-p-text(AI Control API: On)')
    await press('Copy install command')
    await page.waitForSelector('article ::-p-text(Copied)')
    const command = await page.evaluate(() => navigator.clipboard.readText())
    // The copied text runs in a plain shell with the test's home as HOME, so what it writes below
    // HOME stays out of the real one. A command that fails throws here.
    execFileSync('/bin/sh', ['-c', command], { env: { ...process.env, HOME: home } })
    // The fourth step is the last, and the checklist has to go away without a press.
    await page.waitForFunction(() => !document.querySelector('article'))

    // It can be had once more, with what is done already.
    await press('Settings')
    await press('Show Again')
    await accept()
    await nextStep('already done all four steps')
    await press('Hide the checklist')
    await page.waitForFunction(() => !document.querySelector('article'))
  } finally {
    await app.dispose()
    removeHome(home)
  }
})

/*
 * Follows the coloured mark of a session through the states of an agent: working, waiting,
 * finished, failed, interrupted and killed. The same course runs twice, with the hooks installed
 * and without, and the same titles are expected both times; what differs are notifications and
 * usage. The scripted agent takes its orders from the messages typed into the terminal, such as
 * "ask 3", which asks for permission and then works for three seconds. A second session is opened
 * first, so that the watched one is off screen.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/** The agent works for as long as the message says, after what it names. */
const SCRIPT = `export default async agent => {
  for (;;) {
    const [what, seconds] = (await agent.message()).split(' ')
    if (what === 'ask' && (await agent.choose('permission', { command: 'npm test' })) === null) continue
    if (!(await agent.work(seconds * 1000))) continue
    if (what === 'fail') agent.fail('API Error: 529 Overloaded')
    else agent.answer('Done')
  }
}`

/**
 * Written before the start and compared at the end, so that a foreign status line and a setting
 * unrelated to hooks are both seen to survive.
 */
const SETTINGS = { statusLine: { type: 'command', command: 'echo My status line' }, theme: 'dark' }

test.each([{ hooks: 'on' }, { hooks: 'off' }])(
  'the dot tells what the agent does, with hooks $hooks',
  async ({ hooks }) => {
    const home = newHome()
    const script = join(home, 'script.mjs')
    writeFileSync(script, SCRIPT)
    mkdirSync(join(home, '.claude'))
    const settings = join(home, '.claude', 'settings.json')
    writeFileSync(settings, JSON.stringify(SETTINGS))
    // With the hooks off, the spread of false adds nothing, and ORVANE_HOME is not set by this
    // test.
    const app = await TestApplication.start({
      env: {
        // The agents have to find it, too.
        ...(hooks === 'on' && { ORVANE_HOME: join(home, 'elsewhere') }),
        HOME: home,
        CLAUDE_CONFIG_DIR: '',
        ORVANE_CLAUDE_SYNC_MS: '100',
        ORVANE_AGENT_SCRIPT: script,
      },
    })
    try {
      const page = await app.page()
      await page.evaluate(async () =>
        api.saveSettings({ ...(await api.getSettings())!, showSessionStatus: true }),
      )
      await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
      const id = (await sessions(page))[0]!.id
      const shows = (text: string) =>
        app.until(
          async () => (await page.evaluate(id => api.getTerminalPreview(id, 10), id)).join().includes(text),
          `"${text}"`,
        )
      await shows('at-prompt>')
      // The session on screen shows for itself what it does.
      const row = (await page.waitForSelector('aside [data-row-button]'))!
      await row.click({ button: 'right' })
      await (await page.waitForSelector('::-p-aria([name="Plain Terminal"][role="menuitem"])'))!.click()
      await app.until(async () => (await sessions(page)).length === 2, 'another session')

      // An empty text means that the row has no mark, or one without a title. That is what is
      // expected while the agent sits at its first prompt.
      const dot = () =>
        page.$eval(
          `[data-session-item="${id}"]`,
          row => row.querySelector<HTMLElement>('[data-state]')?.title ?? '',
        )
      const type = (text: string) => page.evaluate((id, text) => api.sendTextToTerminal(id, text), id, text)
      // Passes once the title is there, and then checks how long that took. The default of 2
      // seconds thus allows just under 3, and "Finished" with 5 allows just under 6 after "work
      // 3", which itself lasts 3.
      const becomes = async (title: string, seconds = 2) => {
        const begun = Date.now()
        await app.until(async () => (await dot()) === title, `the dot "${title}" instead of "${await dot()}"`)
        // The last second is for a busy machine.
        expect(Date.now() - begun, title).toBeLessThan((seconds + 1) * 1000)
      }

      const setHooks = (enabled: boolean) =>
        page.evaluate(
          async enabled => api.setHookIntegration({ ...(await api.getSettings())!.agentHooks, enabled }),
          enabled,
        )
      // Installing must wrap the existing status line and not replace it, so its command is
      // expected in the state and its output on the screen below.
      if (hooks === 'on') {
        const { success } = await setHooks(true)
        expect(success).toBe(true)
        expect(await page.evaluate(() => api.getHookState())).toMatchObject({
          claudeHooks: { installed: true },
          claudeStatusLine: { installed: true, wrapped: 'echo My status line' },
          codexNotify: { skipped: true },
        })
      }

      await type('claude\r')
      await shows('My status line')
      expect(await dot()).toBe('')

      await type('work 3\r')
      await becomes('Working')
      await becomes('Finished — not viewed yet', 5)
      // The agent works only after the permission is given, so the mark goes from waiting to
      // working and then to finished.
      await type('ask 3\r')
      await becomes('Waiting for you — Do you want to proceed?')
      await type('\r')
      await becomes('Working')
      await becomes('Finished — not viewed yet', 5)
      await type('fail 2\r')
      await becomes('Working')
      await becomes('Turn ended on an error — 529 Overloaded', 4)
      await type('work 60\r')
      await becomes('Working')
      // Escape breaks off the 60 seconds of work. The script then goes back to waiting for a
      // message without giving an answer.
      await type('\x1b')
      await becomes('Finished — not viewed yet', 4)

      // A permission that is refused before anybody has looked.
      const notifications = async () => (await app.tell({ do: 'recorded' })).notifications
      await type('ask 3\r')
      // The question has to be on screen before Escape is sent, or the key would not refuse it.
      await shows('Do you want to proceed?')
      await type('\x1b')
      const notified = { title: 'Agent needs you', body: 'Waiting for approval: Bash' }
      // Two notifications, because this is the second "ask"; the first came from the one that was
      // granted. Without hooks none is expected, and the wait ends at once.
      const isTold = async () => (await notifications()).length === (hooks === 'on' ? 2 : 0)
      await app.until(isTold, "the hook's word")
      // Both "Working" and "Waiting for you" begin with W, so one pattern covers them. Typing the
      // next order earlier could send it into the refused question.
      await app.until(async () => !/^W/.test(await dot()), 'an agent that waits for a prompt', 5000)

      await type('work 60\r')
      await becomes('Working')
      // Named after its process.
      const [registered] = readdirSync(join(home, '.claude', 'sessions'))
      // Parsing stops at the first character that is no digit, so a name like 4321.json gives
      // process 4321. SIGKILL can't be caught, so the agent has no chance to report its end, and
      // the mark has to change without its word.
      process.kill(Number.parseInt(registered!, 10), 'SIGKILL')
      await becomes('Finished — not viewed yet', 15)

      const { claude } = await page.evaluate(() => api.getUsageSnapshot())
      expect(claude?.fiveHour?.usedPercent).toBe(hooks === 'on' ? 42 : undefined)
      expect(await notifications()).toEqual(hooks === 'on' ? [notified, notified] : [])
      // Switching the hooks off has to give back the settings as they were, with the bare status
      // line command and no trace of the hooks. The comparison is of parsed content, so spacing in
      // the file doesn't matter.
      await setHooks(false)
      expect(JSON.parse(readFileSync(settings, 'utf8'))).toEqual(SETTINGS)
    } finally {
      await app.dispose()
      removeHome(home)
    }
  },
)

const sessions = (page: Page) =>
  page.evaluate(async () => (await api.getWorkspaces()).flatMap(({ sessions }) => sessions))

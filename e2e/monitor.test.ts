/*
 * Runs one application on a temporary home and checks its port list, its System Monitor page, its
 * usage figures with their alerts, and what becomes of a running status command. Input comes from
 * outside, as it would for a person: a command typed into a terminal, files in `home`, a run of
 * the status line script. What the application did beyond its own window is read back with
 * `app.tell({ do: 'recorded' })`. The tests share `home` and `app` and run in order; the last one
 * quits the application, so a test that needs it running has to stand before that one.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

let home: string
let app: TestApplication
beforeAll(async () => {
  home = newHome()
  // The conversation is on disk before the application starts. `RESETS_AT`, declared further down,
  // already has its value, because hooks run after the whole module was evaluated.
  writeCodexConversation()
  app = await TestApplication.start({ env: { HOME: home, CODEX_HOME: '' } })
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

test('servers that were started in a session are listed, opened, hidden and ended in the status bar', async () => {
  const page = await app.page()
  await page.evaluate(async () =>
    api.saveSettings({ ...(await api.getSettings()), portMonitorEnabled: true }),
  )
  await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
  const id = await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
  const screen = () => page.evaluate(async id => (await api.getTerminalPreview(id, 10)).join('\n'), id)
  // Text that is sent before the shell has drawn its prompt could be lost or mixed up with its
  // start.
  await app.until(async () => (await screen()).includes('at-prompt>'), 'the prompt')
  // The ranges don't overlap, 3000 to 4999 and 5001 to 8999, so the two ports can't be the same.
  const ports = [await freePort(3000, 5000), await freePort(5001, 9000)] as const
  // An array in a template is joined with commas, so `[${ports}]` becomes a literal such as
  // `[3100,5200]`. One process listens on both ports.
  const server = `for (const port of [${ports}]) require('net').createServer().listen(port)`
  const run = `'${process.execPath}' -e "${server}"; echo Ended by itself\r`
  await page.evaluate((id, text) => api.sendTextToTerminal(id, text), id, run)

  const entry = (port: number) => `footer ::-p-aria([name="${port}"][role="button"])`
  const isListed = async (port: number) => (await page.$(entry(port))) !== null
  const refreshes = async () => {
    // Each attempt asks for a new list first, because the server may begin to listen after an
    // earlier one was made.
    await page.click('[aria-label="Refresh ports"]')
    return (await isListed(ports[0])) && isListed(ports[1])
  }
  await app.until(refreshes, 'the ports')
  await (await page.$(entry(ports[1])))!.click()
  const opened = async () => (await app.tell({ do: 'recorded' })).opened
  await app.until(async () => (await opened())[0] === `http://localhost:${ports[1]}/`, 'the browser')

  const choose = async (port: number, name: string) => {
    await (await page.$(entry(port)))!.click({ button: 'right' })
    await (await page.waitForSelector(`::-p-aria([name="${name}"][role="menuitem"])`))!.click()
  }
  await choose(ports[0], `Ignore Port ${ports[0]}`)
  await app.until(async () => !(await isListed(ports[0])), 'the port to be hidden')
  // Ignoring hides one port alone: the process behind both still runs, and its other port has to
  // stay.
  expect(await isListed(ports[1])).toBe(true)
  await choose(ports[1], 'Kill Process')
  await app.until(async () => !(await isListed(ports[1])), 'the end of the server')
  const { portActionLogs, ignoredPorts } = await page.evaluate(() => api.getSettings())
  expect(ignoredPorts).toEqual([ports[0]])
  // The array must have exactly these two entries in this order, while each entry may have more
  // fields than are named here.
  expect(portActionLogs).toMatchObject([{ action: 'ignore-port' }, { action: 'kill', port: ports[1] }])
})

/** Within the range that the status bar lists. */
async function freePort(from: number, to: number): Promise<number> {
  const port = from + Math.floor(Math.random() * (to - from))
  const server = createServer().listen(port)
  try {
    // `once` rejects when the server emits an error, as it does for a port in use. The catch then
    // draws another number, and `finally` closes the server on both ways.
    await once(server, 'listening')
    return port
  } catch {
    return freePort(from, to)
  } finally {
    server.close()
  }
}

test('the System Monitor shows the machine and the queues of the person’s own command', async () => {
  const report = {
    version: 1,
    sources: [{ name: 'Merge queue', state: 'blocked', summary: 'One waits', items: [{ text: 'A change' }] }],
  }
  writeFileSync(join(home, 'report.json'), JSON.stringify(report))
  const page = await app.page()
  await page.evaluate(async () =>
    api.saveSettings({ ...(await api.getSettings()), statusCommand: 'cat ~/report.json' }),
  )
  await (await page.waitForSelector('::-p-aria(System Monitor)'))!.click()
  const text = () => page.$eval('[data-system-monitor-page]', page => page.textContent ?? '')
  await app.until(async () => /GB free/.test(await text()) && /A change/.test(await text()), 'both cards')
  expect(await text()).toMatch(/CPU[\d.]+%.*RAM[\d.]+ \/ [\d.]+ GB.*0 working · 0 waiting.*1 blocked/)
})

test('what the agents tell of their limits is known, and each limit alerts once', async () => {
  const page = await app.page()
  const usage = () => page.evaluate(() => api.getUsageSnapshot())
  await app.until(async () => (await usage()).codex !== undefined, 'the usage of Codex')
  // 10,080 minutes are 7 days, hence the label. The 12% of the 300-minute window in the file must
  // not turn up: `toEqual` overlooks an undefined field, but not one with a value.
  expect(await usage()).toEqual({
    codex: {
      weekly: { usedPercent: 91.4, resetsAt: RESETS_AT, windowMinutes: 10_080, label: '7d' },
      planType: 'plus',
      updatedAt: expect.any(Number),
    },
  })

  await page.evaluate(async () => {
    const { agentHooks, usageAlerts } = await api.getSettings()
    await api.setHookIntegration({ ...agentHooks, enabled: true })
    await api.setUsageAlerts({ ...usageAlerts, claudeThresholdPercent: 50 })
  })
  // With the threshold at 50, the report of 55 passes it and 56 is merely further beyond, so two
  // reports may bring one alert.
  for (const percent of [55, 56]) {
    const limit = { used_percentage: percent, resets_at: RESETS_AT }
    execFileSync(join(home, '.orvane', 'hooks', 'claude-statusline.sh'), {
      input: JSON.stringify({ session_id: 's', rate_limits: { five_hour: limit } }),
      env: { ...process.env, HOME: home },
    })
    // Waiting for 56 as well makes sure that the second report was taken in before the
    // notifications are counted.
    await app.until(async () => (await usage()).claude?.fiveHour?.usedPercent === percent, `${percent}%`)
  }

  const { notifications } = await app.tell({ do: 'recorded' })
  const body = (start: string) => expect.stringMatching(new RegExp(`^${start} alert · resets \\w+ \\d+, `))
  expect(notifications).toEqual([
    { title: 'Codex usage at 91%', body: body('weekly limit passed your 80%') },
    { title: 'Claude Code usage at 55%', body: body('5-hour limit passed your 50%') },
  ])

  await page.locator('[title^="Agent usage"]').click()
  await page.waitForSelector('.settings-found ::-p-text(Usage Alerts)')
  await page.keyboard.press('Escape')
})

test('a status command ends with the application', async () => {
  const pipe = join(home, 'pipe')
  execFileSync('mkfifo', [pipe])
  // Reads until the last program that could write has ended.
  const reader = spawn('cat', [pipe])
  // Both listeners are there before the command starts, so neither event can slip by.
  const ended = once(reader, 'exit')
  const begun = once(reader.stdout, 'data')
  await (await app.page()).evaluate(async () => {
    // The `exec` sends the shell's output into the pipe, and `sleep` inherits that. As long as
    // either of them lives, `cat` gets no end of file.
    const statusCommand = 'exec > ~/pipe; echo begun; sleep 600'
    await api.saveSettings({ ...(await api.getSettings()), statusCommand })
    // Not awaited, since the command would keep the answer back for its 600 seconds.
    void api.getStatusReport()
  })
  await begun
  await app.quit()
  // Exit code 0 and no signal: `cat` came to the end of the pipe, so shell and `sleep` are both
  // gone.
  expect(await ended).toEqual([0, null])
})

/**
 * In seconds, not milliseconds, and a good 27 hours ahead, so the limits don't reset while the
 * tests run.
 */
const RESETS_AT = Math.floor(Date.now() / 1000) + 100_000

/** As Codex leaves it behind. */
function writeCodexConversation() {
  const folder = join(home, '.codex', 'sessions', '2026', '01', '02')
  mkdirSync(folder, { recursive: true })
  const primary = { used_percent: 12, window_minutes: 300, resets_at: RESETS_AT }
  const secondary = { used_percent: 91.4, window_minutes: 10_080, resets_at: RESETS_AT }
  const payload = { type: 'token_count', info: null, rate_limits: { primary, secondary, plan_type: 'plus' } }
  const line = JSON.stringify({ timestamp: new Date(), type: 'event_msg', payload })
  writeFileSync(
    join(folder, 'rollout-2026-01-02T03-04-05-0198f5a2-0000-7000-8000-000000000000.jsonl'),
    `${line}\n`,
  )
}

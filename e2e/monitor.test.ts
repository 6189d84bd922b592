import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'

let home: string
let app: TestApplication
beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-home-')))
  writeFileSync(join(home, '.bash_profile'), `PS1='at-prompt> '\n`)
  writeCodexConversation()
  app = await TestApplication.start({ env: { HOME: home, SHELL: '/bin/bash', CODEX_HOME: '' } })
})
afterEach(async () => {
  await app.dispose()
  rmSync(home, { recursive: true, force: true, maxRetries: 10 })
})

test('a server that was started in a session is found by its port, and ended', async () => {
  const page = await app.page()
  await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
  const id = await page.evaluate(async () => {
    const published: unknown[] = []
    Object.assign(globalThis, { published })
    api.onPortUpdate(ports => published.push(ports))
    return (await api.getWorkspaces())[0]!.sessions[0]!.id
  })
  const screen = () => page.evaluate(async id => (await api.getTerminalPreview(id, 10)).join('\n'), id)
  await app.until(async () => (await screen()).includes('at-prompt>'), 'the prompt')
  const server = `require('net').createServer().listen(0, function () { console.log('port', this.address().port) })`
  await page.evaluate(
    (id, text) => api.sendTextToTerminal(id, text),
    id,
    `'${process.execPath}' -e "${server}"\r`,
  )
  await app.until(async () => /port \d+/.test(await screen()), 'the server')
  const port = Number(/port (\d+)/.exec(await screen())![1])

  const find = () =>
    page.evaluate(port => {
      const { published } = globalThis as unknown as {
        published: { port: number; pid: number; cwd: string }[][]
      }
      return published.at(-1)?.find(entry => entry.port === port) ?? null
    }, port)
  await app.until(async () => (await find()) !== null, 'the port')
  const { pid, cwd } = (await find())!
  expect(cwd).toBe(home)
  expect(await page.evaluate(pid => api.killProcess(pid), pid)).toBe(true)
  await app.until(async () => (await find()) === null, 'the end of the server')
  expect(await page.evaluate(pid => api.killProcess(pid), pid)).toBe(false)
})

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

test('a status command ends with the application', async () => {
  const pipe = join(home, 'pipe')
  execFileSync('mkfifo', [pipe])
  // Reads until the last program that could write has ended.
  const reader = spawn('cat', [pipe])
  const ended = once(reader, 'exit')
  const begun = once(reader.stdout, 'data')
  await (await app.page()).evaluate(async () => {
    const statusCommand = 'exec > ~/pipe; echo begun; sleep 600'
    await api.saveSettings({ ...(await api.getSettings()), statusCommand })
    void api.getStatusReport()
  })
  await begun
  await app.quit()
  expect(await ended).toEqual([0, null])
})

test('what the agents tell of their limits is known, and each limit alerts once', async () => {
  const page = await app.page()
  const usage = () => page.evaluate(() => api.getUsageSnapshot())
  await app.until(async () => (await usage()).codex !== undefined, 'the usage of Codex')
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
  for (const percent of [55, 56]) {
    const limit = { used_percentage: percent, resets_at: RESETS_AT }
    execFileSync(join(home, '.orvane', 'hooks', 'claude-statusline.sh'), {
      input: JSON.stringify({ session_id: 's', rate_limits: { five_hour: limit } }),
      env: { ...process.env, HOME: home },
    })
    await app.until(async () => (await usage()).claude?.fiveHour?.usedPercent === percent, `${percent}%`)
  }

  const { notifications } = await app.tell({ do: 'recorded' })
  const body = (start: string) => expect.stringMatching(new RegExp(`^${start} alert · resets \\w+ \\d+, `))
  expect(notifications).toEqual([
    { title: 'Codex usage at 91%', body: body('weekly limit passed your 80%') },
    { title: 'Claude Code usage at 55%', body: body('5-hour limit passed your 50%') },
  ])
})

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

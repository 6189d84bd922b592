import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'

let home: string
let app: TestApplication
beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-home-')))
  writeFileSync(join(home, '.bash_profile'), `PS1='at-prompt> '\n`)
  app = await TestApplication.start({ env: { HOME: home, SHELL: '/bin/bash' } })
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

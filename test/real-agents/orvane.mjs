// Orvane in the trial, as agents and people have it: the Control API and the window's page.
import { spawn } from 'node:child_process'
import { existsSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import puppeteer from 'puppeteer-core'

const ORIGIN = 'https://app.orvane.internal'
const ADDRESS = `${process.env.ORVANE_HOME}/control-api.json`

/** A refusal is an answer, too. */
export async function askApi(method, path, body) {
  const { url, token } = JSON.parse(readFileSync(ADDRESS, 'utf8'))
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const response = await fetch(url + path, { method, body, headers })
  return { ok: response.ok, answer: await response.json() }
}

/** The page of the main window, once it is there. Disconnect its browser in the end. */
export async function openPage() {
  const browserURL = `http://127.0.0.1:${process.env.ORVANE_TEST_DEVTOOLS_PORT}`
  for (;;) {
    // After a restart, this may still be the browser that is ending.
    const browser = await puppeteer.connect({ browserURL, defaultViewport: null })
    const pages = await browser.pages()
    const page = pages.find(one => one.url().startsWith(ORIGIN) && !one.url().includes('mode='))
    if (page) return page
    await browser.disconnect()
    await sleep(200)
  }
}

/** Quits it as logging out does, or has it die at once, and starts it again. */
export async function restart({ dies = false } = {}) {
  const trial = `${process.env.HOME}/..`
  const pid = Number(readFileSync(`${trial}/orvane.pid`, 'utf8'))
  if (dies) process.kill(Number(readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8')), 'SIGKILL')
  else process.kill(pid)
  while (existsSync(`/proc/${pid}`)) await sleep(100)
  rmSync(ADDRESS, { force: true })
  const log = openSync(`${trial}/orvane.log`, 'a')
  const orvane = spawn('node', ['scripts/start.mjs'], { detached: true, stdio: ['ignore', log, log] })
  writeFileSync(`${trial}/orvane.pid`, `${orvane.pid}\n`)
  orvane.unref()
  while (!existsSync(ADDRESS)) await sleep(100)
}

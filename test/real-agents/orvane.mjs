// Orvane in the trial, as agents and people have it: the Control API and the window's page.
import { readFileSync } from 'node:fs'
import puppeteer from 'puppeteer-core'

/** Answers the status, too: a refusal is an answer. */
export async function askApi(method, path, body) {
  const { url, token } = JSON.parse(readFileSync(`${process.env.ORVANE_HOME}/control-api.json`, 'utf8'))
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const response = await fetch(url + path, { method, body, headers })
  return { ok: response.ok, answer: await response.json() }
}

/** The page of the main window. Disconnect its browser in the end. */
export async function openPage() {
  const browserURL = `http://127.0.0.1:${process.env.ORVANE_TEST_DEVTOOLS_PORT}`
  const browser = await puppeteer.connect({ browserURL, defaultViewport: null })
  const pages = await browser.pages()
  return pages.find(
    page => page.url().startsWith('https://app.orvane.internal') && !page.url().includes('mode='),
  )
}

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { freePort, TestApplication } from './application'
import { idOf, type Name, storeReleaseSessions } from './release-sessions'
import { newHome } from './test-home'

/** A question that has just come takes no answer: nobody has read it yet. */
export const UNREAD_MS = 450

/** A phone as a person uses it, in whichever browser. */
export interface Phone {
  /** On what has this name for a screen reader. */
  tap(name: string): Promise<void>
  tapWords(text: string, inside?: string): Promise<void>
  type(field: string, text: string): Promise<void>
  shows(text: string): Promise<void>
  hides(text: string): Promise<void>
  has(selector: string, isThere?: boolean): Promise<void>
  swipe(from: readonly [x: number, y: number], to: readonly [x: number, y: number]): Promise<void>
  back(): Promise<void>
}

/** A home folder for an application that phones can reach, whose agents do as the script says. */
export async function homeForPhones(script: string) {
  const home = newHome()
  writeFileSync(join(home, 'script.mjs'), script)
  writeFileSync(join(home, 'notes.md'), '# Release notes\n\nStaging **first**.')
  mkdirSync(join(home, 'tmp'))
  const port = await freePort()
  const userData = storeReleaseSessions(home, { ...DEFAULT_SETTINGS, phone: { enabled: true, port } })
  const env = {
    HOME: home,
    TMPDIR: join(home, 'tmp'),
    CLAUDE_CONFIG_DIR: '',
    ORVANE_CLAUDE_SYNC_MS: '100',
    ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
    ORVANE_PHONE_TAILSCALE_STATUS: 'none',
    ORVANE_TERM_DEBUG: '1',
  }
  return { home, port, start: () => TestApplication.start({ userData, env }) }
}

export async function onScreen(app: TestApplication, name: Name, text: string): Promise<void> {
  const page = await app.page()
  const rows = () => page.evaluate(id => api.getTerminalPreview(id, 50), idOf(name))
  await app.until(async () => (await rows()).join('\n').includes(text), `"${text}" in ${name}`)
}

/** Starts an agent in two of the sessions. */
export async function startAgents(app: TestApplication): Promise<void> {
  const page = await app.page()
  for (const name of ['Prices', 'Refunds'] as const) {
    await onScreen(app, name, 'at-prompt>')
    await page.evaluate(id => api.writeTerminal(id, 'claude\r'), idOf(name))
    await onScreen(app, name, '? for shortcuts')
  }
}

export async function startForPhones(script: string) {
  const { home, port, start } = await homeForPhones(script)
  const app = await start()
  await startAgents(app)
  return {
    home,
    app,
    page: await app.page(),
    onScreen: (name: Name, text: string) => onScreen(app, name, text),
    address: `http://127.0.0.1:${port}/`,
  }
}

export async function pair(page: Page, phone: Phone): Promise<void> {
  const { pairing } = await page.evaluate(() => api.startPhonePairing('drive'))
  await phone.type('Code', `${pairing!.code.slice(0, 3)}-${pairing!.code.slice(3)}`)
  await phone.tap('Pair')
  await phone.shows('All sessions')
}

/** What an agent's script does then, as a statement. */
export const MIGRATING = `if (text.startsWith('Migrate')) {
  if ((await agent.choose('permission', { command: 'npm run migrate' })) === 0) {
    agent.files.run('npm run migrate', 'done')
    agent.answer('Migrated, see \`notes.md\`.')
  }
}`

/** A person answers an agent that asks before it migrates, reads a file it names, and finds the way back. */
export async function answerAndFindBack(phone: Phone): Promise<void> {
  const board = 'section[aria-label="Board"]'
  await phone.tapWords('Prices')
  await phone.type('Message Claude', 'Migrate the prices')
  await phone.tap('Send')
  await phone.shows('npm run migrate')
  await sleep(UNREAD_MS)
  await phone.tapWords('Yes')
  await phone.shows('Migrated, see')
  await phone.tapWords('notes.md')
  await phone.shows('Release notes')
  // The way in for the list, which has no place over a file.
  await phone.swipe([10, 400], [200, 400])
  await phone.tap('Source')
  await phone.back()
  await phone.hides('Release notes')
  await phone.back()
  await phone.shows('All sessions')
  await phone.tapWords('Board')
  await phone.tapWords('Refunds', board)
  await phone.has('.chat-view')
  await phone.back()
  await phone.has(board)
  await phone.back()
  await phone.has(board, false)
}

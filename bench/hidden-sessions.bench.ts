import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import type { Measurement } from './measurement'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { ids(): string[]; text(id: string, maxLines: number): string | null }

const STARTED = 300

/** What the sessions cost that nobody looks at. */
export default async function hiddenSessions(): Promise<Measurement[]> {
  return [...(await start())]
}

/** From the first prompt on screen until every hidden session has its own, while the person is already typing. */
async function start(): Promise<Measurement[]> {
  const { app, page } = await openWith(STARTED)
  try {
    const { seconds, longest } = await page.evaluate(waitForPrompts, STARTED)
    return [
      {
        name: `${STARTED} sessions: every terminal ready after the first`,
        value: seconds,
        unit: 's',
        atMost: 5,
      },
      { name: `${STARTED} sessions: longest pause meanwhile`, value: longest, unit: 'ms', atMost: 50 },
    ]
  } finally {
    await app.dispose()
  }
}

/** Runs in the page. */
async function waitForPrompts(count: number): Promise<{ seconds: number; longest: number }> {
  const begin = performance.now()
  const waiting = () => __termDebug.ids().filter(id => !__termDebug.text(id, 100)?.includes('ready>'))
  let longest = 0
  let last = begin
  let looked = begin
  for (;;) {
    await api.getTerminalPreview('', 1)
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    if (now - looked < 100) continue
    if (__termDebug.ids().length === count && waiting().length === 0)
      return { seconds: (now - begin) / 1000, longest }
    last = looked = performance.now()
  }
}

async function openWith(count: number): Promise<{ app: TestApplication; page: Page }> {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const sessions = Array.from({ length: count }, (_, index) => ({
    id: `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`,
    name: `Shell ${index + 1}`,
    cwd: tmpdir(),
    type: 'regular',
  }))
  const shown = sessions[count >> 1]!.id
  const document = {
    workspaces: [{ id: 'workspace', name: 'One', path: tmpdir(), createdAt: 1, sessions }],
    settings: { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true },
    sessionTabs: { ids: [shown], activeId: shown, previewIds: [] },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(document))
  writeFileSync(join(userData, '.bash_profile'), 'PS1="ready> "\n')
  const app = await TestApplication.start({ userData, env: { HOME: userData, ORVANE_TERM_DEBUG: '1' } })
  const page = await app.page()
  await page.waitForFunction(id => __termDebug.text(id, 100)?.includes('ready>'), {}, shown)
  return { app, page }
}

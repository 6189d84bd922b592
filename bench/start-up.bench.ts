import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TestApplication } from '../e2e/application'
import { type Measurement, median } from './measurement'

const STARTS = 5
const SESSION = '00000000-0000-4000-8000-000000000000'

/** From the start of the program to the shell's prompt in the window, when Orvane has run before. */
export default async function startUp(): Promise<Measurement[]> {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const session = { id: SESSION, name: 'Shell', cwd: tmpdir(), type: 'regular' }
  const document = {
    workspaces: [{ id: 'workspace', name: 'One', path: tmpdir(), createdAt: 1, sessions: [session] }],
    settings: { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true },
    sessionTabs: { ids: [SESSION], activeId: SESSION, previewIds: [] },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(document))
  // Each start has a prompt of its own: the history of the one before is back in the terminal.
  writeFileSync(join(userData, '.bash_profile'), 'PS1="$BENCH_PROMPT"\n')
  try {
    const times: number[] = []
    for (let start = 0; start <= STARTS; start++) times.push(await timeToPrompt(userData, `ready ${start}>`))
    const [, ...warm] = times
    return [{ name: 'warm start to first prompt', value: median(warm) / 1000, unit: 's', atMost: 3 }]
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function timeToPrompt(userData: string, prompt: string): Promise<number> {
  const env = { HOME: userData, BENCH_PROMPT: prompt, ORVANE_TERM_DEBUG: '1' }
  const begin = performance.now()
  const app = await TestApplication.start({ userData, env })
  const page = await app.page()
  await page.waitForFunction(
    (session, prompt) => {
      const terminals = (window as { __termDebug?: { text(id: string): string | null } }).__termDebug
      return terminals?.text(session)?.includes(prompt)
    },
    {},
    SESSION,
    prompt,
  )
  const time = performance.now() - begin
  await app.quit()
  return time
}

/*
 * Writes a user folder with repositories, sessions and one open tab, then starts and quits the
 * application on it several times, timing each start until a given prompt shows in that tab's
 * terminal. One run has a single session, the other 300 of them in 40 repositories. The first
 * start only warms things up and is dropped, and the median of the others is given in seconds.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TestApplication } from '../e2e/application'
import { type Measurement, median } from './measurement'

const STARTS = 5
const MANY_SESSIONS = 300
const MANY_REPOSITORIES = 40
const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`

/** From the start of the program to the shell's prompt in the window, when Orvane has run before. */
export default async function startUp(): Promise<Measurement[]> {
  return [
    { name: 'warm start to first prompt', value: await warmStart(1, 1), unit: 's', atMost: 0.65 },
    {
      name: `the same with ${MANY_SESSIONS} sessions in ${MANY_REPOSITORIES} repositories`,
      value: await warmStart(MANY_SESSIONS, MANY_REPOSITORIES),
      unit: 's',
      atMost: 1.3,
    },
  ]
}

async function warmStart(sessionCount: number, repositoryCount: number): Promise<number> {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const workspaces = Array.from({ length: repositoryCount }, (_, index) => {
    const path = join(userData, `project-${index}`)
    execFileSync('git', ['init', '--quiet', path])
    return {
      id: `workspace-${index}`,
      name: `Project ${index}`,
      path,
      createdAt: index,
      sessions: [] as object[],
    }
  })
  for (let index = 0; index < sessionCount; index++) {
    // Sessions go round the repositories in turn: with 300 over 40, the first twenty get eight and
    // the others seven.
    const { path, sessions } = workspaces[index % repositoryCount]!
    sessions.push({ id: idOf(index), name: `Shell ${index + 1}`, cwd: path, type: 'regular' })
  }
  const shown = idOf(sessionCount >> 1)
  const document = {
    workspaces,
    settings: { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true },
    sessionTabs: { ids: [shown], activeId: shown, previewIds: [] },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(document))
  // Each start has a prompt of its own: the history of the one before is back in the terminal.
  writeFileSync(join(userData, '.bash_profile'), 'PS1="$BENCH_PROMPT"\n')
  try {
    const times: number[] = []
    // The bound is included, so there are six starts: number 0 is dropped below and five count.
    for (let start = 0; start <= STARTS; start++) {
      times.push(await timeToPrompt(userData, shown, `ready ${start}>`))
    }
    const [, ...warm] = times
    return median(warm) / 1000
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function timeToPrompt(userData: string, session: string, prompt: string): Promise<number> {
  const env = { HOME: userData, BENCH_PROMPT: prompt, ORVANE_TERM_DEBUG: '1' }
  const begin = performance.now()
  const app = await TestApplication.start({ userData, env })
  // The prompt comes before the sidebar's rows, which `app.page()` would wait for.
  const [page] = await app.pages()
  await page!.waitForFunction(
    (session, prompt) => {
      const terminals = (window as { __termDebug?: { text(id: string): string | null } }).__termDebug
      // Null or undefined, as long as there is no text for the session, counts as no and keeps the
      // wait going.
      return terminals?.text(session)?.includes(prompt)
    },
    {},
    session,
    prompt,
  )
  const time = performance.now() - begin
  // The time is taken before this, so quitting is not part of it; the wait keeps two starts from
  // sharing the folder.
  await app.quit()
  return time
}

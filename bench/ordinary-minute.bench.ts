import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { spawn } from 'node-pty'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import { pressShortcut } from '../e2e/keys'
import { newHome, removeHome } from '../e2e/test-home'
import type { Measurement } from './measurement'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { text(id: string, maxLines: number): string | null }

const SESSIONS = 10
/** The first ones have a task that never ends; the others wait for one. */
const AT_WORK = 3
const IDLE = SESSIONS - 1
/** Code that ran a few hundred times only costs far more than after a minute. */
const WARM_UP_MS = 10_000
/** What a change of the scene costs once is no part of it. */
const SETTLE_MS = 4000
const SCENE_MS = 10_000
const COUNTED_MS = 3000

/** As real ones do, it turns its spinner ten times a second. */
const AGENT = `
export default async agent => {
  await agent.message()
  const { draw } = agent
  let turn = 0
  agent.draw = { ...draw, busy: (...state) => draw.busy(...state).replace('✻', () => '·✢✳✶✻✽'[turn++ % 6]) }
  setInterval(() => agent.refresh(), 100)
  await agent.work(new Promise(() => {}))
}`

const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`
const showSession = (page: Page, index: number) => page.click(`[data-session-item="${idOf(index)}"]`)

interface Scene {
  name: string
  show(page: Page): Promise<void>
  /** How many a second: what moves must do so, and no oftener than that takes. */
  pictures: [atLeast: number, atMost: number]
  /** Processor time, as a multiple of what tmux takes for the same agents. */
  atMost: number
}

/** Each begins where the one before it ends. In the sidebar, dots pulse for the agents that work out of sight. */
const SCENES: Scene[] = [
  {
    name: 'session of an agent at rest',
    show: page => showSession(page, IDLE),
    pictures: [4, 12],
    atMost: 10,
  },
  { name: 'terminal of an agent at work', show: page => showSession(page, 0), pictures: [9, 12], atMost: 20 },
  {
    name: 'chat of an agent at work',
    async show(page) {
      await page.locator('[title^="Chat"]').click()
      await page.waitForSelector('::-p-text(is working)')
    },
    pictures: [7, 12],
    atMost: 15,
  },
  {
    name: 'Board in front of that chat',
    show: page => pressShortcut(page, 'openBoard'),
    pictures: [4, 12],
    atMost: 12,
  },
  {
    name: 'minimised',
    async show(page) {
      await showSession(page, 1)
      const devtools = await page.createCDPSession()
      const { windowId } = await devtools.send('Browser.getWindowForTarget')
      await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
    },
    pictures: [0, 0],
    atMost: 7,
  },
]

/** What it costs to have agents at work, whatever the person looks at meanwhile. */
export default async function ordinaryMinute(): Promise<Measurement[]> {
  const home = newHome()
  const script = join(home, 'agent.mjs')
  writeFileSync(script, AGENT)
  const env = { HOME: home, CLAUDE_CONFIG_DIR: '', ORVANE_AGENT_SCRIPT: script }
  const tmux = await startInTmux(home, env)
  const app = await TestApplication.start({
    userData: storeSessions(home),
    env: { ...env, ORVANE_TERM_DEBUG: '1' },
  })
  try {
    const page = await app.page()
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'no-preference' }])
    await startAgents(page)
    await wait(WARM_UP_MS)
    const rows: Measurement[] = []
    for (const { name, show, pictures, atMost } of SCENES) {
      await show(page)
      await wait(SETTLE_MS)
      const [ours, theirs] = [processorMs(app.pid), processorMs(tmux.pid)]
      await wait(SCENE_MS)
      const value = (processorMs(app.pid) - ours) / (processorMs(tmux.pid) - theirs)
      rows.push(
        { name: `${name}: processor time, against tmux`, value, atMost },
        {
          name: `${name}: pictures a second`,
          value: await countPictures(page),
          atLeast: pictures[0],
          atMost: pictures[1],
        },
      )
    }
    return rows
  } finally {
    tmux.end()
    await app.dispose()
    removeHome(home)
  }
}

async function startAgents(page: Page): Promise<void> {
  for (let index = 0; index < SESSIONS; index++) {
    const id = idOf(index)
    await startAgent(index, {
      type: keys => page.evaluate((id, keys) => api.writeTerminal(id, keys), id, keys),
      screen: async () => (await page.evaluate(id => __termDebug.text(id, 100), id)) ?? '',
    })
  }
}

/** The same in windows of tmux, of which a terminal shows the first. */
async function startInTmux(home: string, env: NodeJS.ProcessEnv): Promise<{ pid: number; end(): void }> {
  const tmux = (...args: string[]) =>
    execFileSync('tmux', ['-S', join(home, 'tmux'), ...args], {
      env: { ...process.env, ...env, SHELL: '/bin/bash' },
      encoding: 'utf8',
    })
  tmux('-f', '/dev/null', 'new-session', '-d')
  const client = spawn('tmux', ['-S', join(home, 'tmux'), 'attach'], { cols: 120, rows: 40 })
  client.onData(() => {})
  for (let index = 0; index < SESSIONS; index++) {
    if (index > 0) tmux('new-window', '-d')
    await startAgent(index, {
      type: async keys => void tmux('send-keys', '-t', `:${index}`, '-l', keys),
      screen: async () => tmux('capture-pane', '-p', '-t', `:${index}`),
    })
  }
  return { pid: Number(tmux('display-message', '-p', '#{pid}')), end: () => tmux('kill-server') }
}

async function startAgent(
  index: number,
  { type, screen }: { type(keys: string): Promise<void>; screen(): Promise<string> },
): Promise<void> {
  const shows = async (text: string) => {
    while (!(await screen()).includes(text)) await wait(50)
  }
  await shows('at-prompt>')
  await type('claude\r')
  await shows('? for shortcuts')
  if (index >= AT_WORK) return
  await type('Go on for ever')
  await shows('Go on for ever')
  await type('\r')
  await shows('Pondering')
}

/** How many pictures of the page the browser makes in a second. */
async function countPictures(page: Page): Promise<number> {
  await page.tracing.start({ categories: ['disabled-by-default-devtools.timeline.frame'] })
  await wait(COUNTED_MS)
  const { traceEvents } = JSON.parse(new TextDecoder().decode(await page.tracing.stop()))
  const drawn = traceEvents.filter(({ name }: { name: string }) => name === 'DrawFrame')
  return drawn.length / (COUNTED_MS / 1000)
}

/** How long processors have worked for a program and all that it started, without the shells and what runs in them. */
function processorMs(program: number): number {
  const rows = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,time=,comm='], { encoding: 'utf8' })
  const processes = rows
    .trim()
    .split('\n')
    .map(row => row.trim().split(/\s+/))
  const sum = (pid: string, time: string): number =>
    processes
      .filter(([, parent, , name]) => parent === pid && !/^-?(?:.*\/)?bash$/.test(name!))
      .reduce((total, [child, , time]) => total + sum(child!, time!), timeOf(pid, time))
  return sum(String(program), processes.find(([pid]) => pid === String(program))![2]!)
}

/** On Linux, `ps` knows whole seconds only. */
function timeOf(pid: string, time: string): number {
  if (process.platform !== 'linux') {
    return time.split(':').reduce((total, part) => total * 60 + Number(part), 0) * 1000
  }
  try {
    const [user, system] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ').slice(11, 13)
    return (Number(user) + Number(system)) * 10
  } catch {
    // It has just ended.
    return 0
  }
}

function storeSessions(home: string): string {
  const sessions = Array.from({ length: SESSIONS }, (_, index) => ({
    id: idOf(index),
    name: `Agent ${index + 1}`,
    cwd: home,
    type: 'regular',
  }))
  const document = {
    workspaces: [{ id: 'workspace', name: 'One', path: home, createdAt: 1, sessions }],
    settings: {
      showHomeWorkspace: false,
      defaultShell: '/bin/bash',
      hasCompletedOnboarding: true,
    },
    sessionTabs: { ids: [idOf(0)], activeId: idOf(0), previewIds: [] },
  }
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  writeFileSync(join(userData, 'config.json'), JSON.stringify(document))
  return userData
}

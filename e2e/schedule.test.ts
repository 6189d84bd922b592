/*
 * Drives the application with a scripted agent and checks that scheduled prompts reach it. Each
 * test gets its own home folder, where the agent appends what it receives to `heard`, so a
 * delivered prompt can be told from one that was only recorded. The first test takes a background
 * run through catching up, a question, its end, being resumed and a kill during the start. The
 * second sends a loop its prompts over the HTTP control API. Both start again on the same
 * `userData`, so the next start finds what the last one stored.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { AutocronInput, AutocronRun } from '../src/shared/schedule/jobs'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/** Notes every message, and asks something first where the message says so. */
const SCRIPT = `import { appendFileSync } from 'node:fs'
import { homedir } from 'node:os'
export default async agent => {
  for (;;) {
    const text = await agent.message()
    appendFileSync(homedir() + '/heard', text + '\\n')
    if (text.startsWith('Ask')) await agent.choose('permission', { command: 'npm test' })
    if (await agent.work(1000)) agent.answer('Done')
  }
}`

/** Where the agents of a test live, with a project for them. */
function newAgentHome() {
  const home = newHome()
  const project = join(home, 'project')
  mkdirSync(project)
  // Has to exist before the first message, since heard() may read it earlier and readFileSync
  // throws when a file is missing.
  writeFileSync(join(home, 'heard'), '')
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  const env = {
    HOME: home,
    CLAUDE_CONFIG_DIR: '',
    ORVANE_HOME: join(home, '.orvane'),
    ORVANE_CLAUDE_SYNC_MS: '100',
    ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
    ORVANE_TEST_CRON_TIMING: '250,4000',
  }
  // An entry is a line, not a message, so a prompt with a line break gives two. An emptied file
  // gives an empty list.
  const heard = () => readFileSync(join(home, 'heard'), 'utf8').split('\n').filter(Boolean)
  return { home, project, env, heard }
}

test('a scheduled prompt runs in the background, asks once, is closed and can be gone on with', {
  timeout: 180_000,
}, async () => {
  const { home, project, env, heard } = newAgentHome()
  // Reassigned by each restart, so that the `finally` block disposes of the instance that was
  // started last.
  let app = await TestApplication.start({ env })
  const { userData } = app
  const config = join(userData, 'config.json')
  // Reads the file and not the application, so it also works between two runs.
  const stored = () => JSON.parse(readFileSync(config, 'utf8'))
  /** As if Orvane had been off for an hour, and its schedules not looked at. */
  const startAfterAnHour = async () => {
    // Edits the file while no application runs, so it is called only after quit().
    const { autocronCheckedAt, ...rest } = stored()
    const hourAgo = Date.now() - 60 * 60_000
    // The ids stay and only the times change, so each job looks as if it was last checked an hour
    // ago.
    const times = Object.keys(autocronCheckedAt).map(id => [id, hourAgo])
    writeFileSync(config, JSON.stringify({ ...rest, autocronCheckedAt: Object.fromEntries(times) }))
    app = await TestApplication.start({ userData, env })
    return app.page()
  }
  // Runs point to their job by id, so the name is looked up first. A refused answer throws, or it
  // would pass for a job without runs.
  const runsOf = async (page: Page, name: string): Promise<AutocronRun[]> => {
    const answer = await page.evaluate(() => api.listCrons())
    if (!answer.success) throw new Error(answer.error)
    const id = answer.data.crons.find(job => job.name === name)?.id
    return answer.data.runs.filter(run => run.cronId === id)
  }
  try {
    let page = await app.page()
    // Ten minutes back lies within the hour that startAfterAnHour() opens, and beyond the five
    // minutes that “Late” allows. At 14:25 the schedule is “15 14 * * *” and the last check 13:25,
    // so exactly one time was missed.
    const due = new Date(Date.now() - 10 * 60_000)
    const schedule = `${due.getMinutes()} ${due.getHours()} * * *`
    const create = (input: AutocronInput) =>
      page.evaluate(input => api.createCron(input), { schedule, agent: 'claude', cwd: project, ...input })
    // The leading “Ask” makes the script ask for permission, and the line break has to survive the
    // way to the agent.
    expect(await create({ name: 'Plan', prompt: 'Ask before\nyou plan' })).toMatchObject({ success: true })
    // None of these may deliver its prompt: “Never” must not turn up in heard() below.
    for (const [name, missed] of [
      ['Skipped', { policy: 'skip' }],
      ['Told', { policy: 'notify' }],
      ['Late', { policy: 'once', withinMinutes: 5 }],
    ] as const) {
      await create({ name, prompt: 'Never', missed })
    }
    // Names are compared without outer spaces and regardless of case, so “ plan” collides with
    // “Plan”.
    expect(await create({ name: ' plan', prompt: 'Again' })).toEqual({
      success: false,
      error: 'a job named “plan” already exists',
    })
    await app.quit()

    page = await startAfterAnHour()
    // A failed run ends the wait too, so that the next check shows its status instead of a
    // timeout.
    const hasStarted = async () => /^(started|failed)$/.test((await runsOf(page, 'Plan'))[0]?.status ?? '')
    await app.until(hasStarted, 'the run')
    const [run] = await runsOf(page, 'Plan')
    expect(run).toMatchObject({ status: 'started', trigger: 'caught-up', missedCount: 0 })
    expect(heard()).toEqual(['Ask before', 'you plan'])
    // Matching against an array also fixes its length: one run and no more.
    expect(await runsOf(page, 'Skipped')).toMatchObject([{ status: 'missed', note: 'missed — set to skip' }])
    expect(await runsOf(page, 'Told')).toMatchObject([{ note: 'missed — set to notify only' }])
    expect(await runsOf(page, 'Late')).toMatchObject([{ note: 'missed — more than 5 min late' }])
    const { notifications } = await app.tell({ do: 'recorded' })
    expect(notifications.map(({ title }: { title: string }) => title).sort()).toEqual([
      'Autocron missed: Late',
      'Autocron missed: Told',
    ])

    // It asks, and stays in the background with its question for longer than an idle one would.
    const inbox = () => page.evaluate(() => api.getInbox())
    await app.until(async () => (await inbox()).length > 0, 'a request in the inbox')
    // A fixed wait, because the check is that nothing changes in the meantime.
    await new Promise(resolve => setTimeout(resolve, 5000))
    expect(await inbox()).toMatchObject([
      {
        sessionId: run!.sessionId,
        text: 'Autocron “Plan” is waiting for you: Do you want to proceed?',
        client: 'autocron',
      },
    ])
    expect(await page.$(`[data-session-item="${run!.sessionId}"]`)).toBeNull()
    // A carriage return is the Enter key, which accepts the option the question stands on.
    await page.evaluate(id => api.sendTextToTerminal(id, '\r'), run!.sessionId!)
    // Also true of an empty inbox, so it does not matter whether an answered request is marked or
    // removed.
    await app.until(async () => (await inbox()).every(({ readAt }) => readAt), 'nothing left to answer')
    await app.until(async () => (await runsOf(page, 'Plan'))[0]!.closedAt !== undefined, 'the end', 30_000)
    const [closed] = await runsOf(page, 'Plan')
    expect(closed!.conversation).toMatchObject({ agent: 'claude', cwd: project })
    const sessions = async () =>
      (await page.evaluate(() => api.getWorkspaces())).find(({ path }) => path === project)!.sessions
    // The workspace outlasts the run, but its session is gone.
    expect(await sessions()).toEqual([])

    const open = () => page.evaluate(id => api.openCronSession(id), closed!.sessionId!)
    // Two requests at once must both succeed and yet share one session, which the check on
    // `others` proves.
    expect(await Promise.all([open(), open()])).toEqual([
      { success: true, data: true },
      { success: true, data: true },
    ])
    const [resumed, ...others] = await sessions()
    expect(others).toEqual([])
    expect(resumed).toMatchObject({ initialCommand: `claude --resume ${closed!.conversation!.id}` })
    expect(resumed).not.toHaveProperty('hidden')
    // The run now points to the resumed session instead of the closed one.
    expect((await runsOf(page, 'Plan'))[0]).toMatchObject({ sessionId: resumed!.id })
    await page.waitForSelector(`[data-session-item="${resumed!.id}"]`)
    await create({ name: 'Cut short', prompt: 'Never' })
    await app.quit()

    // Killed as soon as the run has begun, and started again.
    writeFileSync(join(home, 'heard'), '')
    page = await startAfterAnHour()
    // Looks at the stored file, because the hidden session has to be on disk before the kill for
    // the next start to find it there.
    const isHidden = () =>
      stored().workspaces.some(({ sessions }: { sessions: { hidden?: true }[] }) =>
        sessions.some(({ hidden }) => hidden),
      )
    await app.until(isHidden, 'the background session')
    await app.kill()
    // Started without setting the clock back, unlike the two restarts before.
    app = await TestApplication.start({ userData, env })
    page = await app.page()
    await app.until(() => !isHidden(), 'the session that no run accounts for in the list')
    // Leaves time for a prompt to arrive, so that the empty list below means something.
    await new Promise(resolve => setTimeout(resolve, 5000))
    expect(heard()).toEqual([])
    expect(await runsOf(page, 'Cut short')).toMatchObject([
      { status: 'failed', note: 'Orvane ended while it was starting' },
    ])
    // Its time came again with the clock.
    expect(await runsOf(page, 'Plan')).toHaveLength(1)
  } finally {
    await app.dispose()
    removeHome(home)
  }
})

test('a loop gets scheduled prompts, counts its rounds and goes on after a restart', async () => {
  const { home, env, heard } = newAgentHome()
  let app = await TestApplication.start({ env })
  const { userData } = app
  try {
    let page = await app.page()
    const loop = await page.evaluate(async () => {
      const [workspace] = await api.getWorkspaces()
      const promoted = await api.promoteToLoop(workspace!.id)
      const opened = promoted.success ? await api.openLoopTerminal(promoted.data.projects[0]!.id) : null
      if (!opened?.success || !opened.data) throw new Error('There is no loop')
      await api.setLoopConfig({ countMode: 'settle', debounceMs: 0 })
      // What the listeners hear is kept in globals of the page, for later evaluate calls to read.
      api.onLoopUpdate(({ state }) => Object.assign(globalThis, { told: state.sessions[0]!.loopCount }))
      api.onLoopShowPage(id => Object.assign(globalThis, { shown: id }))
      return opened.data
    })
    const restart = () => page.evaluate(id => api.restartLoop(id), loop.id)
    // Reads `app` and `page` at the time of the call, so it also serves after the restart. The
    // lines are joined with commas, so the text has to stand within a single line.
    const shows = (text: string) =>
      app.until(async () => {
        const lines = await page.evaluate(id => api.getTerminalPreview(id, 10), loop.terminalId)
        return lines.join().includes(text)
      }, `"${text}"`)
    const started = await restart()
    if (!started.success) throw new Error(started.error)
    const conversation = started.data!.cliSessionId!
    await shows('? for shortcuts')

    // An agent schedules prompts for it.
    const { url, token } = await page.evaluate(async () =>
      api.setControlApi({ enabled: true, port: 0, aiFolderName: '' }),
    )
    // With a body it is a POST, without one a GET. The HTTP status is not looked at: a refusal
    // shows as `error` in the JSON.
    const ask = async (path: string, body?: object) => {
      const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
      const request = body ? { method: 'POST', body: JSON.stringify(body), headers } : { headers }
      return (await fetch(`${url}${path}`, request)).json()
    }
    // The schedule is due only at midnight on 1 January, so it is `runNow` that sends the prompt
    // during the test.
    const job = { schedule: '@yearly', mode: 'attach', loopProjectId: loop.loopProjectId, runNow: true }
    expect(await ask('/v1/crons', { ...job, name: 'No', prompt: 'x' })).toHaveProperty('error')
    await page.evaluate(() => api.setLoopPageActive(true))
    for (const prompt of ['first', 'second']) {
      const answer = await ask('/v1/crons', { ...job, schedule: '0 0 1 1 *', name: prompt, prompt })
      expect(answer).toMatchObject({ run: { status: 'started', sessionId: loop.terminalId } })
      // Both halves are needed: the prompt is noted as soon as it arrives, while the agent goes on
      // working for a moment. The next prompt is sent only once the loop is ready again.
      const isDone = async () =>
        heard().includes(prompt) && (await ask('/v1/loops')).projects[0].status === 'ready'
      await app.until(isDone, 'the end of the round')
    }
    expect(heard()).toEqual(['first', 'second'])
    const { projects } = await ask('/v1/loops')
    expect(projects).toMatchObject([{ running: true, loopCount: expect.any(Number) }])
    expect(projects[0].loopCount).toBeGreaterThan(0)
    // The count pushed to the page has to agree with the one the control API answers.
    expect(await page.evaluate(() => Reflect.get(globalThis, 'told'))).toBe(projects[0].loopCount)
    await page.evaluate(id => api.openCronSession(id), loop.terminalId)
    expect(await page.evaluate(() => Reflect.get(globalThis, 'shown'))).toBe(loop.terminalId)
    await app.quit()

    app = await TestApplication.start({ userData, env })
    page = await app.page()
    // The conversation is the one from before the quit, while the count of rounds begins again at
    // 0.
    expect(await restart()).toMatchObject({ data: { cliSessionId: conversation, loopCount: 0 } })
    await shows(`claude --resume ${conversation}`)
  } finally {
    await app.dispose()
    removeHome(home)
  }
})

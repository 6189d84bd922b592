/*
 * Drives the loop page and its planned jobs in the real application, with a scripted agent that
 * writes down what it hears. Every test gets a new home, new user data and an application of its
 * own, because the tests change settings, jobs and terminals. The helpers look at three places:
 * the page's text, the records behind the api, and the screen of a loop's terminal. Presses go
 * through the page, while what an agent or another surface would do goes through the api.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/**
 * Each message is added to the file "heard" as one line, which lets a test compare exactly what
 * arrived. An answer comes only if the work wasn't broken off.
 */
const SCRIPT = `import { appendFileSync } from 'node:fs'
import { homedir } from 'node:os'
export default async agent => {
  for (;;) {
    const text = await agent.message()
    appendFileSync(homedir() + '/heard', text + '\\n')
    if (await agent.work(300)) agent.answer('The plan stands.')
  }
}`

let app: TestApplication
let page: Page
let home: string

beforeEach(async () => {
  home = newHome()
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const workspaces = ['shop', 'docs'].map((name, index) => {
    const path = join(home, name)
    mkdirSync(path)
    return { id: name, name, path, createdAt: index + 1, sessions: [] }
  })
  const settings = { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, settings }))
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  app = await TestApplication.start({
    userData,
    env: {
      HOME: home,
      CLAUDE_CONFIG_DIR: '',
      ORVANE_HOME: join(home, '.orvane'),
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
      ORVANE_TEST_CRON_TIMING: '250,8000',
    },
  })
  page = await app.page()
  await page.setViewport({ width: 1280, height: 900 })
})
// The application and its terminals use the home, so they have to end before it is removed.
afterEach(async () => {
  await app.dispose()
  removeHome(home)
})

const named = (name: string, role = 'button') =>
  page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<ElementHandle<HTMLElement>>
const click = async (name: string, role?: string) => (await named(name, role)).click()
/**
 * When the text doesn't come in time, the error shows what the page says instead and keeps the
 * timeout as its cause.
 */
const pageHas = (text: string) =>
  app
    .until(() => page.$eval('[data-loop-page]', (page, text) => page.textContent.includes(text), text), text)
    .catch(async error => {
      throw new Error(await page.$eval('[data-loop-page]', page => page.textContent), {
        cause: error,
      })
    })
const promote = async (workspace: string) => {
  await (await named(workspace)).click({ button: 'right' })
  await click('Promote to Loop', 'menuitem')
}
const loop = (name: string) =>
  page.waitForSelector(`[data-loop-project][title="${join(home, name)}"]`) as Promise<ElementHandle>
const loops = () => page.evaluate(() => api.listLoops())
/**
 * The way leads from the name to the project and from there to its session. Without a session the
 * result is undefined, which means "not yet" to the callers that wait; a failed listing throws.
 */
const terminalOf = async (name: string) => {
  const answer = await loops()
  if (!answer.success) throw new Error(answer.error)
  const project = answer.data.projects.find(project => project.name === name)!
  return answer.data.sessions.find(({ loopProjectId }) => loopProjectId === project.id)?.terminalId
}
const screenHas = (name: string, text: string) =>
  app.until(async () => {
    // The id is looked up anew on every try, since the terminal may not exist at first. The rows
    // are joined with commas, so a text is found only when it lies within one row.
    const id = await terminalOf(name)
    return (
      id !== undefined &&
      (await page.evaluate(id => api.getTerminalPreview(id, 20), id)).join().includes(text)
    )
  }, text)
/**
 * The answer is the attribute's text, "true" or "false", and not a boolean.
 */
const isInFront = () => page.$eval('[data-loop-page]', page => (page as HTMLElement).dataset['active'])

test('a promoted workspace gets a terminal of its own, which a person works in and comes back to', async () => {
  await promote('shop')
  await screenHas('shop', 'at-prompt>')
  await click('Loop Dashboard')
  await promote('docs')
  await screenHas('docs', 'at-prompt>')
  // The typed line shows "$((40 + 2))" and only the shell's output shows "typed 42", so a match
  // proves that the command ran. Nothing was clicked before, so the new terminal must have taken
  // the keyboard itself.
  await page.keyboard.type('echo typed $((40 + 2))\n')
  await screenHas('docs', 'typed 42')

  // Enter on a focused loop has to do what a click does and hand the keyboard to its terminal. The
  // sum is 43 this time, to differ from the one before.
  await (await loop('shop')).focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('echo typed $((40 + 3))\n')
  await screenHas('shop', 'typed 43')
  await (await loop('docs')).click()
  // Escape belongs to what runs in the terminal.
  await page.keyboard.press('Escape')
  expect(await isInFront()).toBe('true')

  await click('Close the Loop tab')
  await click('Loop Dashboard')
  // The page was closed with docs chosen, and has to open with docs again.
  await page.waitForSelector('[data-loop-project][aria-current="true"] ::-p-text(docs)')
  await click('View loop statistics')
  await pageHas('docs')
  await named('Statistics of shop', 'dialog')
  // The first press closes the dialog, the second leaves the page behind it.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  expect(await isInFront()).toBe('false')

  // What another surface wants to show comes to the front, wherever the person was.
  await click('Loop Dashboard')
  await click('Autocron')
  const input = { name: 'Tests', schedule: '0 8 * * *', prompt: 'go', mode: 'attach' as const }
  await page.evaluate(async input => {
    const answer = await api.listLoops()
    const loopProjectId = answer.success && answer.data.projects[0]!.id
    await api.createCron({ ...input, loopProjectId })
  }, input)
  await pageHas("Talk in the loop's terminal")
  await click('Close the Loop tab')
  // The tab is closed and its last view was Autocron, so this call has to open it, change the view
  // and choose shop.
  await page.evaluate(id => api.openCronSession(id), (await terminalOf('shop'))!)
  await page.waitForSelector('[data-loop-project][aria-current="true"] ::-p-text(shop)')
})

test('a loop that stands still is started again, and says why when it could not be', async () => {
  // The whole configuration is written back with one value changed, so the others stay as they
  // were.
  await page.evaluate(async () => {
    const config = await api.getLoopConfig()
    if (config.success) await api.setLoopConfig({ ...config.data, stoppedIdleMs: 300 })
  })
  await promote('shop')
  await screenHas('shop', 'at-prompt>')
  await (await loop('shop')).click()
  // The ignored signal passes on to sleep, so an interrupt ends neither of the two. "busy 42" is
  // printed after the trap is set, which makes it certain that the restart meets a program that
  // won't stop. Twelve seconds outlast the wait of the first try, and then the shell is free
  // again.
  await page.keyboard.type(`sh -c 'trap "" INT; echo busy $((40 + 2)); sleep 12'\n`)
  await screenHas('shop', 'busy 42')
  await click('Restart loop')
  await page.waitForSelector('::-p-text(did not end when it was interrupted)')
  await click('Try Again')
  // This is the agent's prompt and not the shell's: the second try has started the agent.
  await screenHas('shop', '? for shortcuts')
})

test('a person plans a prompt, runs it at once, and talks with its agent', async () => {
  await click('Loop Dashboard')
  await pageHas('No loop projects')
  await click('Autocron')
  await click('New job')
  await page.keyboard.type('Morning')
  await (await named('Folder', 'textbox')).focus()
  await page.keyboard.type(join(home, 'shop'))
  await (await named('Prompt', 'textbox')).focus()
  await page.keyboard.type('Plan the day')
  await click('When: Every day 08:00')
  await click('Weekdays 09:00', 'menuitemradio')
  await click('if within', 'textbox')
  await page.keyboard.type('000')
  await click('Save & run now')
  await pageHas('“If within” must be between 1 and 168 hours.')
  // What was typed is still there after a look at the sessions.
  await page.keyboard.press('Escape')
  await click('Loop Dashboard')
  await click('if within', 'textbox')
  await page.keyboard.press('End')
  // One Backspace for each zero typed above brings the old number back.
  for (let digit = 0; digit < 3; digit++) await page.keyboard.press('Backspace')
  await click('Save & run now')

  // Weekdays at 09:00, as chosen in the menu, make this schedule: minute 0, hour 9, Monday to
  // Friday.
  await pageHas('0 9 * * 1-5')
  await pageHas('Open session')
  await app.until(() => readFileSync(join(home, 'heard'), 'utf8') === 'Plan the day\n', 'the prompt')
  await click('Talk here')
  await pageHas('The plan stands.')
  // It is closed some time after the person has left. The talk goes on in another session.
  await page.waitForSelector('[data-testid="chat-composer"]:focus')
  // The keyboard moves from the message field to the page itself, so that Escape leaves the page.
  await page.focus('[data-loop-page]')
  await page.keyboard.press('Escape')
  await app.until(async () => {
    const answer = await page.evaluate(() => api.listCrons())
    return answer.success && answer.data.runs[0]!.closedAt !== undefined
  }, 'the end of the session')
  await click('Loop Dashboard')
  await pageHas('This session was closed.')
  await click('Resume')
  await app.until(async () => (await isInFront()) === 'false', 'the resumed session')
  await click('Loop Dashboard')
  // An agent that wants to show something would have to wait for the end of the sentence.
  await named('Go to session')
  await page.keyboard.type('just written')
  await click('Go to session')
  await app.until(async () => (await isInFront()) === 'false', 'the session')
  await page.waitForSelector('[data-session-id][data-visible="true"]')

  // What others delete stays in place: no other job gets its presses, and what is written about it isn't lost.
  await click('Loop Dashboard')
  // The deletion goes past the page's own buttons, so the page learns of it only as news. A name
  // that no job has changes nothing.
  const deleteByOthers = (name: string) =>
    page.evaluate(async name => {
      const answer = await api.listCrons()
      const job = answer.success && answer.data.crons.find(job => job.name === name)
      if (job) await api.removeCron(job.id)
    }, name)
  const input = {
    name: 'Evening',
    schedule: '0 18 * * *',
    prompt: 'go',
    agent: 'claude',
    mode: 'new' as const,
  }
  await page.evaluate(input => api.createCron(input), { ...input, cwd: join(home, 'shop') })
  await click('Edit')
  await (await named('Prompt', 'textbox')).focus()
  await page.keyboard.type('Think first. ')
  // An agent finds another time. It stays, whatever the person writes.
  const morning = () =>
    page.evaluate(async () => {
      const answer = await api.listCrons()
      return (answer.success && answer.data.crons.find(job => job.name === 'Morning')) || null
    })
  await page.evaluate(id => api.updateCron(id, { schedule: '0 3 * * *' }), (await morning())!.id)
  // The open form has to take over the new schedule without losing the prompt that is being
  // written.
  await page.waitForSelector('input[value="0 3 * * *"]')
  await click('Save')
  await pageHas('0 3 * * *')
  // Both changes survive: the schedule is the agent's, and the prompt is "Plan the day" with
  // "Think first. " typed behind it, less the space at its end.
  expect(await morning()).toMatchObject({ schedule: '0 3 * * *', prompt: 'Plan the dayThink first.' })
  await click('Edit')
  await (await named('Prompt', 'textbox')).focus()
  await page.keyboard.type(' Then go on. ')
  await deleteByOthers('Morning')
  // The job is gone, but its form stays with the text. Saving can't change the old job any more,
  // so it makes another from what the form holds.
  await pageHas('Saving makes a new one.')
  await click('Save')
  await pageHas('Think first.')
  // This deletes the job that was just saved, through the question that asks for it. Evening is
  // left, and its schedule comes into view.
  await click('Delete')
  await click('Delete Job')
  await pageHas('0 18 * * *')
  await deleteByOthers('Evening')
  await pageHas('This job was deleted.')
  // A deleted job stays in view with a note, but must offer nothing to run.
  expect(await page.$('::-p-aria([name="Run now"])')).toBeNull()
})

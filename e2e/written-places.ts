/*
 * Prepares an application with one session and a scripted agent, and gives the fields in which a
 * person can write, so that their content can be compared across a crash. The constructor writes
 * the script and the stored records, `start` launches the application on them, and `prepare`
 * brings the agent to its first answer and opens the thread that some places rely on. Both ways of
 * killing replace `page`, so page and field handles from before are of no use afterwards. `end`
 * comes last and removes the home folder.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { readAgentProcesses } from '../src/main/agent-programs/processes/process-table'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/**
 * Logs each message as a line of JSON in `heard`, then answers: `Hello` gets `Done: Hello`. One
 * that starts with `Wait` is given 60,000 as its work instead of 300, which leaves time to act
 * before the answer. The doubled backslash becomes a plain `\n` in the written script.
 */
const SCRIPT = `import { appendFileSync } from 'node:fs'
import { homedir } from 'node:os'
export default async agent => {
  for (;;) {
    const text = await agent.message()
    appendFileSync(homedir() + '/heard', JSON.stringify(text) + '\\n')
    if (await agent.work(text.startsWith('Wait') ? 60_000 : 300)) agent.answer('Done: ' + text)
  }
}`

const SESSION = '10000000-0000-4000-8000-000000000000'
const COMPOSER = '[data-testid="chat-composer"]'
const THREAD = 'aside[aria-label^="Thread:"]'

/** An application with an agent at work, whose browser can be killed, and the places where a person writes. */
export class Writer {
  /**
   * Set by `start`, not by the constructor, and undefined until then.
   */
  app!: TestApplication
  page!: Page
  readonly home = newHome()
  /**
   * Kept for the whole life of the object, so a start after a kill finds what the application had
   * stored.
   */
  private readonly userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))

  constructor() {
    writeFileSync(join(this.home, 'script.mjs'), SCRIPT)
    const sessions = [{ id: SESSION, name: 'Prices', cwd: this.home, type: 'regular' }]
    const records = {
      workspaces: [{ id: 'w', name: 'work', path: this.home, createdAt: 1, sessions }],
      inbox: [
        { id: 'r', sessionId: SESSION, kind: 'question', text: 'Up?', at: 1, createdAt: 1, client: 'test' },
      ],
      checklists: [{ id: 'c', title: 'Release', items: [], createdAt: 1, updatedAt: 1 }],
      settings: { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true },
    }
    writeFileSync(join(this.userData, 'config.json'), JSON.stringify(records))
  }

  async start(): Promise<void> {
    this.app = await TestApplication.start({
      userData: this.userData,
      env: {
        HOME: this.home,
        CLAUDE_CONFIG_DIR: '',
        ORVANE_CLAUDE_SYNC_MS: '100',
        ORVANE_AGENT_SCRIPT: join(this.home, 'script.mjs'),
      },
    })
    this.page = await this.app.page()
  }

  /** Starts the agent, and a thread of its first answer. */
  async prepare(): Promise<void> {
    // Waits for the prompt, so that the command is not sent before the shell is ready for it.
    await this.shows('at-prompt>')
    // `\r` is what the Enter key sends to a terminal.
    await this.page.evaluate(id => api.sendTextToTerminal(id, 'claude\r'), SESSION)
    await this.shows('? for shortcuts')
    await this.openChat()
    await this.page.focus(COMPOSER)
    await this.page.keyboard.type('Hello\n')
    await this.press('[aria-label="Reply in thread"]')
    await this.page.waitForSelector('[aria-label="Open 1 thread"]')
  }

  async killBrowser(): Promise<void> {
    // Helper processes of Chromium carry `--type=` and are left out. The data folder tells this
    // browser from that of another run.
    const isBrowser = (argv: string) =>
      ['--remote-debugging-pipe', this.userData].every(part => argv.includes(part)) &&
      !argv.includes('--type=')
    // SIGKILL can not be caught, so the browser gets no chance to save anything on its way out.
    process.kill((await readAgentProcesses())!.find(({ argv }) => isBrowser(argv))!.pid, 'SIGKILL')
    const before = this.page
    await this.app.until(async () => {
      const [page] = await this.app.pages()
      // The old page may still be listed for a moment, so it has to be another one and not just
      // any.
      return page !== undefined && page !== before
    }, 'the next browser')
    this.page = await this.app.page()
  }

  async killApplication(): Promise<void> {
    await this.app.kill()
    await this.start()
  }

  async end(): Promise<void> {
    await this.app.dispose()
    removeHome(this.home)
  }

  /** Each gives its field, ready to be written in. */
  readonly places = {
    chat: async () => {
      // The class in the selector below matters, since a thread has a composer with the same test
      // id.
      await this.openChat()
      return this.field(`.chat-view ${COMPOSER}`)
    },
    thread: async () => {
      await this.openChat()
      if (!(await this.page.$(THREAD))) await this.press('[aria-label="Open 1 thread"]')
      return this.field(`${THREAD} ${COMPOSER}`)
    },
    'first message of a thread': async () => {
      await this.openChat()
      // Shift is held during the click: the same button then leads to a dialog for the first
      // message, where `prepare` gets a thread at once.
      await this.page.keyboard.down('Shift')
      await this.press('[aria-label="Reply in thread"]')
      await this.page.keyboard.up('Shift')
      return this.field('dialog textarea')
    },
    'scheduled prompt': async () => {
      // Pressed again, it closes the page.
      if (!(await this.page.$('[data-loop-page][data-active="true"]'))) {
        await this.press('[aria-label="Loop Dashboard"]')
      }
      await this.press('[data-loop-page] ::-p-text(Autocron)')
      await this.press('[data-loop-page] ::-p-text(New)')
      return this.field('[data-loop-page] textarea')
    },
    reply: async () => {
      await this.press('[aria-label^="Inbox"]')
      // A reply already begun may still stand open, and then its field is used as it is.
      if (!(await this.page.$('[data-inbox-popover] textarea'))) {
        await this.press('[data-inbox-popover] [aria-label="Reply"]')
      }
      return this.field('[data-inbox-popover] textarea')
    },
    'checklist item': async () => {
      await this.press('[aria-label^="Checklists"]')
      return this.field('[aria-label="New item"]')
    },
  } satisfies Record<string, () => Promise<ElementHandle<HTMLInputElement>>>

  /**
   * Waits for the element to exist, then clicks it. `places` may use it although it is declared
   * earlier, because its functions run only when called.
   */
  readonly press = async (selector: string) => (await this.page.waitForSelector(selector))!.click()

  private async field(selector: string): Promise<ElementHandle<HTMLInputElement>> {
    const field = (await this.page.waitForSelector(selector)) as ElementHandle<HTMLInputElement>
    await field.focus()
    return field
  }

  private async openChat(): Promise<void> {
    await this.press(`[data-session-item="${SESSION}"]`)
    await this.press('[aria-label="Session view"] [aria-label="Chat"]')
    await this.page.waitForSelector('.chat-view')
  }

  private async shows(text: string): Promise<void> {
    // The lines are joined with line breaks, so a text that wraps onto a second line is not found.
    const lines = () => this.page.evaluate(id => api.getTerminalPreview(id, 30), SESSION)
    await this.app.until(async () => (await lines()).join('\n').includes(text), text)
  }
}

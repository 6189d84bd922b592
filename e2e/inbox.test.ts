/*
 * Starts the application with two sessions and three unread requests written into its records, and
 * handles them in the inbox as a person would. An agent is started in the first session, since the
 * replies must reach a running agent; the second stays a plain shell. Each later part builds on
 * the unread count that the one before left behind, from three down to one, so the parts can't be
 * reordered.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/**
 * The agent repeats each message behind "You said: ", so a reply can be told on its screen from
 * the mere typing of it.
 */
const SCRIPT = `export default async agent => {
  for (;;) agent.answer('You said: ' + (await agent.message()))
}`

const AGENT = '10000000-0000-4000-8000-000000000000'
const SHELL = '20000000-0000-4000-8000-000000000000'

test('a person answers, follows and clears what sessions ask of them', async () => {
  const home = newHome()
  const script = join(home, 'script.mjs')
  writeFileSync(script, SCRIPT)
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const session = (id: string, name: string) => ({ id, name, cwd: home, type: 'regular' })
  // The url is left out altogether when none is given, as with r3.
  const request = (id: string, sessionId: string, text: string, url?: string) => ({
    ...{ id, sessionId, kind: 'question', text, at: 1, createdAt: 1, client: 'test' },
    ...(url && { url }),
  })
  const records = {
    workspaces: [
      {
        ...{ id: 'w', name: 'work', path: home, createdAt: 1 },
        sessions: [session(AGENT, 'Prices'), session(SHELL, 'Server')],
      },
    ],
    inbox: [
      request('r1', AGENT, 'Round up or down?', `file://${script}`),
      request('r2', SHELL, 'The port is taken.', 'javascript:alert(1)'),
      request('r3', AGENT, 'And the taxes?'),
    ],
    settings: { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(records))
  const app = await TestApplication.start({
    userData,
    env: { HOME: home, CLAUDE_CONFIG_DIR: '', ORVANE_CLAUDE_SYNC_MS: '100', ORVANE_AGENT_SCRIPT: script },
  })
  try {
    const page = await app.page()
    const named = (name: string, role = 'button') =>
      page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<
        ElementHandle<HTMLElement>
      >
    const screen = async () => (await page.evaluate(id => api.getTerminalPreview(id, 30), AGENT)).join('\n')
    await app.until(async () => (await screen()).includes('at-prompt>'), 'the shell')
    await page.evaluate(id => api.sendTextToTerminal(id, 'claude\r'), AGENT)
    await app.until(async () => (await screen()).includes('? for shortcuts'), 'the agent')
    // A prompt on the screen isn't enough: the replies wait until the session's record names the
    // agent as well.
    await app.until(
      async () => (await page.evaluate(() => api.getWorkspaces()))[0]!.sessions[0]!.cliToolName === 'claude',
      'the link',
    )

    // A row's dot takes its press itself, also beside the button that came with the pointer.
    const dot = `[data-session-item="${SHELL}"] [aria-label="Waiting for you: The port is taken."]`
    await page.hover(dot)
    await page.waitForSelector(`[data-session-item="${SHELL}"] button`)
    await page.click(dot)
    await page.waitForSelector(`[data-session-id="${SHELL}"][data-visible="true"]`)
    await page.click(`[data-session-item="${AGENT}"]`)
    await page.waitForSelector(`[data-session-id="${AGENT}"][data-visible="true"]`)

    await (await named('Inbox — 3 unread requests')).click()
    // The buttons come in the order of the requests: r1, r2, r3. The second belongs to the shell,
    // where no agent could take an answer, so it must be disabled.
    const [reply, blocked, otherReply] = await page.$$('[data-inbox-popover] [aria-label="Reply"]')
    expect(await blocked!.evaluate(button => (button as HTMLButtonElement).disabled)).toBe(true)
    await reply!.click()
    await page.keyboard.type('Round down\n')
    await page.waitForSelector('[data-inbox-popover] ::-p-text(Sent)')
    await app.until(async () => (await screen()).includes('You said: Round down'), 'the reply')

    // Read elsewhere, a request keeps the field in which it is answered.
    await otherReply!.click()
    await page.waitForSelector('[data-inbox-popover] article:last-of-type textarea:focus')
    await page.keyboard.type('Leave ')
    // The sentence is typed in two halves around this call. "Leave them" arrives whole only if the
    // field keeps both its text and the keyboard while r3 becomes read.
    await page.evaluate(() => api.markInboxRead('r3'))
    await named('Inbox — 2 unread requests')
    await page.keyboard.type('them\n')
    await app.until(async () => (await screen()).includes('You said: Leave them'), 'the second reply')

    // A file that an agent names is shown, never opened. What would run in a page isn't a link at all.
    const links = await page.$$('[data-inbox-popover] [aria-disabled]')
    for (const link of links) await link.click()
    await app.until(async () => (await app.tell({ do: 'recorded' })).opened.length > 0, 'the file')
    // The list has to match exactly: the file of r1 is in it once, and the javascript address of
    // r2 has left no trace.
    expect((await app.tell({ do: 'recorded' })).opened).toEqual([script])

    // Two are unread here, because r3 was read above and the reply to r1 didn't mark r1. This
    // press takes r1, the first in the list, and leaves r2 as the one that is counted to the end.
    await (await named('Mark as read')).click()
    await named('Inbox — 1 unread request')
    // The other half of a double click comes down on the next one.
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
    await (await named('Clear read')).click()
    await page.waitForFunction(() => !document.body.textContent.includes('Read ('))
    // Clearing took away r1 and r3 but must keep r2, which is opened here from the keyboard. That
    // closes the inbox and brings the shell to the front.
    await (await named('Server: The port is taken.')).press('Enter')
    await page.waitForSelector(`[data-session-id="${SHELL}"][data-visible="true"]`)
    expect(await page.$('[data-inbox-popover]')).toBeNull()
    // Looking at a session reads nothing.
    await named('Inbox — 1 unread request')
  } finally {
    await app.dispose()
    removeHome(home)
  }
})

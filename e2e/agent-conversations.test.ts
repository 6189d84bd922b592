/*
 * Runs an agent in a terminal and follows the link between the session and the agent's
 * conversation. The link appears when the agent starts, moves on when the conversation is cleared,
 * and is set back by hand to the first one. Every step is typed into the same terminal and awaited
 * before the next, as the text would otherwise reach the wrong program.
 */
import { expect, test } from 'vitest'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

test('a conversation ties itself to its session, and is found again and resumed by hand', async () => {
  const home = newHome()
  const env = { HOME: home, CLAUDE_CONFIG_DIR: '', ORVANE_CLAUDE_SYNC_MS: '100' }
  const app = await TestApplication.start({ env })
  try {
    const page = await app.page()
    // Fetched anew on each call, because cliSessionId changes during the test while the session's
    // own id is used throughout.
    const session = () => page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!)
    const { id } = await session()
    const shows = async (text: string) => {
      const lines = () => page.evaluate(id => api.getTerminalPreview(id, 10), id)
      await app.until(async () => (await lines()).some(line => line.includes(text)), `"${text}"`)
    }
    await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
    await shows('at-prompt>')
    const type = (text: string) => page.evaluate((id, text) => api.sendTextToTerminal(id, text), id, text)

    // Behind another command nothing is known of the conversation but what the agent itself tells.
    await type('true && claude\r')
    await app.until(async () => (await session()).cliToolName === 'claude', 'the link')
    await shows('? for shortcuts')
    await type('Remember this\r')
    await shows('You said: Remember this')
    // Kept before the clearing, after which the session points to another conversation. This id is
    // what is looked for in the list and resumed.
    const first = (await session()).cliSessionId!
    await type('/clear\r')
    await app.until(async () => (await session()).cliSessionId !== first, 'the link to the new conversation')
    await type('/exit\r')
    const list = () => page.evaluate(id => api.listAgentConversations(id), id)
    // The list must report a shell first, since the command to resume is typed into the terminal.
    await app.until(async () => JSON.stringify(await list()).includes('"kind":"shell"'), 'the shell')
    expect(await list()).toMatchObject({ items: [{ id: first, firstMessage: 'Remember this' }] })

    const request = { agent: 'claude' as const, id: first, resume: true }
    const answer = await page.evaluate(
      (id, request) => api.connectAgentConversation(id, request),
      id,
      request,
    )
    expect(answer).toMatchObject({ status: 'connected', typed: true })
    await shows(`claude --resume ${first}`)
    expect((await session()).cliSessionId).toBe(first)
  } finally {
    await app.dispose()
    removeHome(home)
  }
})

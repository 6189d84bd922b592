/*
 * Sets agents whose input box cannot be recognised beside one whose box is merely covered and one
 * that has drawn nothing yet. Only the first are to be called unreadable; the chat and `sendInput`
 * must then refuse with the same message and leave the terminal untouched.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { AGENT_KINDS, AGENTS } from '../../shared/agents'
import { startChats } from '../conversation/test-chat'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/** A version that nobody knows draws its prompt, its lines and what it says of keys in another way. */
const REDRAWN = `
  const write = process.stdout.write.bind(process.stdout)
  const signs = { '❯': '»', '›': '»', '─': '═', '┃': '║', '╹': '╨', '▀': '═', ' for shortcuts': ' helps', 'esc': 'Q' }
  process.stdout.write = (text, ...more) =>
    write(String(text).replace(/[❯›─┃╹▀]| for shortcuts|\\besc\\b/g, found => signs[found]), ...more)
  process.stdout.write('\\x1b[2J\\x1b[H')`

test('an agent whose input box was never found is named, and gets no message, unlike one whose box is covered', async () => {
  const { chats, service, hands, openShell, openAgent, agentCommand, host, link, mirror } = startChats()
  // Hears one message, then draws something else over its box. That message proves the box was
  // found since the process started, which is what keeps `whyUnreadable` at null later on.
  const covered = await openAgent(
    'claude',
    `await agent.message(); agent.show(() => 'Some editor'); await told()`,
  )
  await service.work.sendInput(covered.id, { text: 'One' })
  const slow = await openShell()
  host.writeInput(slow, `${agentCommand('opencode', `agent.show(() => ''); await told()`).command}\r`)
  const run = async (agent: (typeof AGENT_KINDS)[number]) => {
    const { command, heard } = agentCommand(agent, REDRAWN)
    const id = await openShell()
    link(id, { cliToolName: agent })
    host.writeInput(id, `ORVANE_AGENT_VERSION=2.2.0 ${command}\r`)
    // An agent that has just started is not yet called unreadable, so the messages wait for the
    // verdict.
    await eventually(async () => expect((await hands.inFront.read(id)).unreadable, agent).not.toBeNull())
    // Only one kind is expected with its version in the name, though the variable is set for all
    // of them.
    const name = agent === 'claude' ? 'Claude Code (2.2.0)' : AGENTS[agent].name
    const message = `Orvane can't find the input box of this ${name}. Write in its terminal.`
    expect(await chats.send(id, 'Chat'), agent).toEqual({ status: 'rejected', reason: 'unreadable', message })
    const refusal = { code: 'unreadable', message }
    await expect(service.work.sendInput(id, { text: 'Agent' }), agent).rejects.toMatchObject(refusal)
    expect(heard(), agent).toEqual([])
    // `heard()` would also be empty if a text had been typed and not sent; the screen shows that
    // none was typed.
    expect(mirror.screen(id).join('\n'), agent).not.toMatch(/Chat|Agent/)
  }
  await Promise.all(AGENT_KINDS.map(run))
  // Both are older than they are.
  expect(await hands.inFront.read(slow)).toMatchObject({ isAgentUnready: true, unreadable: null })
  // A covered box may come back, so the refusal speaks of waiting and not of an agent that can't
  // be read.
  expect(await chats.send(covered.id, 'Two')).toMatchObject({ reason: 'awaiting_input' })
})

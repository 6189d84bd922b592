/*
 * Kills an agent of each kind with SIGKILL while a draft stands in its box and a message waits,
 * then checks that the draft's remains neither let a message through nor cost what is typed
 * afterwards.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { AGENT_KINDS } from '../../../shared/agents'
import { startChats } from '../test-chat'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test.each(AGENT_KINDS)('a draft that %s left behind when it was killed is in nobody’s way', async agent => {
  const { chats, open, host, mirror } = startChats()
  const { id, shows } = await open(
    agent,
    `hear(await agent.message()); if (await agent.work(60_000)) agent.answer('Done')`,
  )
  await chats.send(id, 'first')
  await shows({ working: true })
  await chats.send(id, 'second')
  host.writeInput(id, 'a draft')
  await eventually(() => expect(mirror.inputBox(id, agent)?.typed).toBe('a draft'))
  // SIGKILL can't be caught, so the agent has no chance to clear its box or restore the terminal.
  process.kill((await host.foregroundAgent(id)).pid!, 'SIGKILL')
  await shows({ queued: [], unsent: [{ text: 'second', reason: 'no_agent' }] })
  host.writeInput(id, 'echo kept')
  await eventually(() => expect(mirror.screen(id).join()).toContain('echo kept'))
  const gone = { status: 'rejected', reason: 'no_agent' }
  // `clearDraft` names the very text that was left, yet nothing may be cleared: the line typed
  // since must still show below.
  expect(await chats.send(id, 'third', undefined, { clearDraft: 'a draft' })).toMatchObject(gone)
  expect((await chats.takeTerminalDraft(id)).status).not.toBe('moved')
  expect(mirror.screen(id).join()).toContain('echo kept')
})

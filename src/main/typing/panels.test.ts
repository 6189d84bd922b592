import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { startChats } from '../conversation/test-chat'
import { forEachAgent } from './test-typing'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/** While Claude Code works, its panels stand above its empty box, and its cursor below everything. */
const openPanel = (lastRow: string) => `
  void agent.choose('question', { question: 'Hidden', options: [] })
  agent.show(width => ['─'.repeat(width), '  Settings  Usage', '', '  ${lastRow}', '',
    agent.draw.idle(width).replace(/\\x1b\\[\\d+A\\x1b\\[\\d+G$/, '\\r\\n')].join('\\r\\n'))`

test('nobody’s text goes into a panel above the box, whatever that says', async () => {
  const { chats, service, hands, mirror, open } = startChats()
  // The panel opens after the first message has been taken, so the session already has an agent
  // that is known to listen.
  const script = `hear(await agent.message()); ${openPanel('Nothing known')}; await told()`
  const { id, heard, tell } = await open('claude', script)
  await service.work.sendInput(id, { text: 'One' })
  await eventually(() => expect(mirror.screen(id).join('\n')).toContain('Nothing known'))

  const refusal = { code: 'awaiting_input' }
  // The chat answers with a status where the two other ways throw, but the reason is the same for
  // all three.
  expect(await chats.send(id, 'Chat')).toMatchObject({ status: 'rejected', reason: 'awaiting_input' })
  await expect(service.work.sendInput(id, { text: 'Agent' })).rejects.toMatchObject(refusal)
  await expect(hands.typing.typeIntoLoop(id, 'Schedule')).rejects.toMatchObject(refusal)
  tell()
  expect(heard()).toEqual(['One'])
})

test('a text that a panel has taken, opened at that very moment, comes back with the panel’s title', async () => {
  const { service, hands, open } = startChats()
  // The loop keeps the agent's process busy for a second. What is typed meanwhile stays unread
  // until the panel is drawn, and so falls to the panel instead of the box.
  const isDeaf = `hear('deaf'); for (const end = Date.now() + 1000; Date.now() < end; );`
  const script = `void agent.message(); await told(); ${isDeaf} ${openPanel('esc to close')}; await told()`
  for (const type of [
    (id: string) => hands.typing.typeForChat(id, 'Hello'),
    (id: string) => service.work.sendInput(id, { text: 'Hello' }),
  ]) {
    // Each way of typing gets an agent of its own, since the panel stays open in the one before.
    const { id, heard, tell } = await open('claude', script)
    tell()
    await eventually(() => expect(heard()).toEqual(['deaf']))
    const refusal = {
      code: 'awaiting_input',
      message: expect.stringMatching(/^“Settings” took the keyboard/),
    }
    await expect(type(id)).rejects.toMatchObject(refusal)
    expect(heard()).toEqual(['deaf'])
  }
})

test('a text that a question hides before it was ever in sight isn’t said to stand in the box', async () => {
  const script = `void agent.message(); await agent.draft(); await agent.choose('permission', { command: 'ls' })`
  await forEachAgent(script, async ({ id, heard, name }, { hands }) => {
    // An answer of false would mean that the text still stands in the box. Nobody has seen it
    // there, so the call fails with “unseen” instead.
    await expect(hands.typing.typeForChat(id, 'Hello'), name).rejects.toMatchObject({ code: 'unseen' })
    expect(heard(), name).toEqual([])
  })
})

test('a program that stands in place of the box gets no message', async () => {
  // The rows of tildes look like an editor, while the last row reads like an agent's own hint, so
  // a familiar phrase on the screen is no proof of a box.
  await forEachAgent(
    `hear(await agent.message()); agent.show(() => '~\\r\\n~\\r\\n? for shortcuts'); await told()`,
    async ({ id, name, heard }, { service }) => {
      await service.work.sendInput(id, { text: 'Open an editor' })
      // The script draws the editor after it has noted the message, so the second text must not be
      // sent before that.
      await eventually(() => expect(heard(), name).toHaveLength(1))
      const sent = service.work.sendInput(id, { text: 'Hello' })
      const message = expect.stringContaining('such as an editor')
      await expect(sent, name).rejects.toMatchObject({ code: 'awaiting_input', message })
    },
  )
})

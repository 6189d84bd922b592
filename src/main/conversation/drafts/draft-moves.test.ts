import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { startChats } from '../test-chat'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test('drafts move between the chat and the terminal', async () => {
  const { chats, open } = startChats()
  const { id, heard, keys } = await open('claude')
  expect(await chats.placeDraftInTerminal(id, ' \n')).toEqual({ status: 'refused', reason: 'empty' })
  expect(await chats.placeDraftInTerminal(id, 'Mend it\x1b ')).toEqual({ status: 'placed' })
  expect(await chats.placeDraftInTerminal(id, 'more')).toEqual({ status: 'busy', draft: 'Mend it' })
  const other = await chats.send(id, 'Go on')
  expect(other).toMatchObject({ status: 'rejected', reason: 'input_busy', draft: 'Mend it' })
  expect(await chats.send(id, 'Go on', undefined, { clearDraft: 'Mend' })).toEqual(other)
  expect(await chats.send(id, 'Go on', undefined, { clearDraft: 'Mend it' })).toEqual({ status: 'sent' })
  await eventually(() => expect(heard()).toEqual(['Go on']))
  expect(keys()).toBe('\x1b[200~Mend it \x1b[201~\x0b\x15\x1b[200~Go on\x1b[201~\r')

  await eventually(async () => expect(await chats.getConversation(id)).toMatchObject({ working: false }))
  await chats.placeDraftInTerminal(id, 'a\nb')
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'left', reason: 'several_lines' })
})

test('what OpenCode puts back after an undo comes to the chat whole, and nothing else does', async () => {
  const { chats, open, mirror } = startChats()
  const undone = `Mend it\n\n${'and all that is like it '.repeat(10)}`.trim()
  const { id } = await open('opencode', `agent.putBack(${JSON.stringify(undone)})`)
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'unsupported' })
  expect((await chats.takeTerminalDraft(id, undefined, 'like it')).status).toBe('left')
  expect(await chats.takeTerminalDraft(id, undefined, undone)).toEqual({ status: 'moved', text: undone })
  expect(mirror.inputBox(id, 'opencode')?.typed).toBe('')
})

test('a draft goes to the terminal and back with the space behind which the person writes on', async () => {
  const { chats, open } = startChats()
  const { id } = await open('claude')
  expect(await chats.placeDraftInTerminal(id, 'Mend \n')).toEqual({ status: 'placed' })
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'moved', text: 'Mend' })
  expect(await chats.placeDraftInTerminal(id, 'Mend ')).toEqual({ status: 'placed' })
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'moved', text: 'Mend ' })
})

test('a draft whose input box ended with Orvane comes back to its chat, once', async () => {
  const { chats, open, nextStart, host } = startChats()
  const { id } = await open('claude')
  const long = `Mend it ${'and all that is like it '.repeat(10)}`.trim()
  await chats.placeDraftInTerminal(id, long)
  chats.keepTypedDrafts()
  const next = await nextStart()
  host.writeInput(id, '\x0b\x15'.repeat(8))
  expect(await next.takeTerminalDraft(id)).toEqual({ status: 'moved', text: long })
  expect(await next.takeTerminalDraft(id)).toEqual({ status: 'empty' })
})

test('a draft that was kept for the end is in its chat once when nothing ended, or ended later', async () => {
  const { chats, open, nextStart, host } = startChats()
  const { id } = await open('claude')
  await chats.placeDraftInTerminal(id, 'Mend it')
  chats.keepTypedDrafts()
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'moved', text: 'Mend it' })
  await chats.placeDraftInTerminal(id, 'Mend it')
  for (let times = 0; times < 2; times++) chats.keepTypedDrafts()
  const next = await nextStart()
  host.writeInput(id, '\x0b\x15')
  expect(await next.takeTerminalDraft(id)).toEqual({ status: 'moved', text: 'Mend it' })
  expect(await next.takeTerminalDraft(id)).toEqual({ status: 'empty' })
})

test('a draft is taken with its last letters, also from an agent that is slow to draw them', async () => {
  const { chats, open, host, mirror } = startChats()
  const { id } = await open(
    'claude',
    'await agent.draft(); for (const end = Date.now() + 800; Date.now() < end; );',
  )
  host.writeInput(id, 'Mend')
  await eventually(() => expect(mirror.screen(id).join()).toContain('Mend'))
  host.writeInput(id, ' it')
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'moved', text: 'Mend it' })
})

test('no draft is lost to an agent that does not react for a while', async () => {
  const { chats, open, host, mirror } = startChats()
  const { id } = await open(
    'claude',
    `process.on('SIGUSR2', () => { for (const end = Date.now() + 2500; Date.now() < end; ); })`,
  )
  const { pid } = await host.foregroundAgent(id)
  const box = () => mirror.inputBox(id)?.typed
  host.writeInput(id, 'Mend it')
  await eventually(() => expect(box()).toBe('Mend it'))
  process.kill(pid!, 'SIGUSR2')
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'moved', text: 'Mend it' })
  await eventually(() => expect(box()).toBe(''))

  host.writeInput(id, 'Mend')
  await eventually(() => expect(box()).toBe('Mend'))
  process.kill(pid!, 'SIGUSR2')
  await sleep(100)
  host.writeInput(id, ' it')
  expect(await chats.takeTerminalDraft(id)).toEqual({ status: 'left', reason: 'kept' })
  await eventually(() => expect(box()).toBe('Mend it'))
})

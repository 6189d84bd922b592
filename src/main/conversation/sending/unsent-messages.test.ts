/*
 * Runs whole chats against scripted agents and checks what becomes of a message that can't go at
 * once: it waits in `queued`, is typed later, or moves to `unsent` with a reason. A script passes
 * what it receives to `hear`, and `heard()` gives that list back, so a message typed twice or out
 * of order shows up there. Tests that need a queue first wait for `working: true`, since an idle
 * agent would get the message straight away. `tell()` then ends the turn that `told()` holds open,
 * and the queue starts to move.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import type { ChatSender } from '../../../shared/conversation/chat-result'
import { startChats } from '../test-chat'

// Each message kept as unsent logs a warning, which is expected here and would only clutter the
// results.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/** Works until it is told to end, and then no Enter helps until one is counted that nobody presses any more. */
const DEAF = `
  hear(await agent.message())
  agent.loseEnters(3)
  if (await agent.work(told())) agent.answer('Done')
  for (;;) hear(await agent.message())`

test.each(['codex', 'opencode'] as const)(
  'a waiting message that stays in the input box of %s is not sent twice',
  async agent => {
    const { chats, open, host } = startChats()
    const { id, heard, tell, shows } = await open(agent, DEAF)
    await chats.send(id, 'first')
    await shows({ working: true })
    await chats.send(id, 'second\nand more')
    // From here the second message is typed, but its Enter is lost, so it leaves the queue and
    // becomes an unsent row.
    tell()
    await shows({ queued: [], unsent: [{ text: 'second\nand more', reason: 'not_submitted' }] })
    const [row] = (await chats.getConversation(id)).unsent
    // It still stands there.
    expect(await chats.sendQueuedNow(id, row!.id)).toMatchObject({ status: 'rejected', reason: 'input_busy' })
    // `input_busy` is no key of `UNSENT_MESSAGES`, so a row that is put back after this refusal
    // keeps its earlier reason. Its id stays the same too, and the lines below rely on that.
    await shows({ unsent: [{ id: row!.id, reason: 'not_submitted' }] })

    // Presses Enter in the terminal itself, past the chat, as a person would.
    host.writeInput(id, '\r')
    await eventually(() => expect(heard()).toEqual(['first', 'second\nand more']))
    // One reading without the text isn't enough: `settle` counts to two in a row. After the first,
    // `isUnsettled` makes `refresh` look again even if the terminal prints nothing more.
    await shows({ unsent: [{ id: row!.id, reason: 'left_input' }] })
    // The agent has the text already, so sending the row again would deliver it twice.
    expect(await chats.sendQueuedNow(id, row!.id)).toMatchObject({ reason: 'empty' })
    expect(chats.discardQueued(id, row!.id)).toBe(true)
    // The row went with the first call, and the answer tells whether there was one to discard.
    expect(chats.discardQueued(id, row!.id)).toBe(false)
    expect(heard()).toHaveLength(2)
  },
)

test('a message waits while the machine of its agent is away', async () => {
  let away: string | null = null
  // The refusal is asked for anew each time, so assigning `away` takes effect without a restart;
  // null means that the machine can be reached.
  const { chats, open, mirror } = startChats({ inputRefusal: () => away })
  const { id, heard, tell, shows } = await open(
    'claude',
    `hear(await agent.message()); if (await agent.work(told())) agent.answer('Done'); hear(await agent.message())`,
  )
  await chats.send(id, 'first')
  await shows({ working: true })
  await chats.send(id, 'second')
  // Set before `tell()`: the other way round, the agent could finish and take the second message
  // while still connected.
  away = 'The connection dropped.'
  tell()
  // Read from the mirror, because `refresh` returns the old watch while the session is away and
  // the chat's state wouldn't show the end of the turn.
  await eventually(() => expect(mirror.screen(id).join()).toContain('Done'))
  const refused = { status: 'rejected', reason: 'not_running', message: away }
  const [waiting] = (await chats.getConversation(id)).queued
  expect(await chats.sendQueuedNow(id, waiting!.id)).toEqual(refused)
  expect(await chats.send(id, 'third')).toEqual(refused)
  await shows({ queued: [waiting], unsent: [], isAway: true })
  // Nobody sends anything again: the waiting message goes by itself. 'third' was refused outright,
  // not queued, so it isn't heard.
  away = null
  await eventually(() => expect(heard()).toEqual(['first', 'second']))
})

test('messages belong to who sent them, and to the conversation that they were written in', async () => {
  const { chats, open, link } = startChats()
  const { id, heard, tell, shows } = await open(
    'claude',
    `hear(await agent.message()); if (await agent.work(told())) agent.answer('Done')`,
  )
  let isPaired = true
  // `allowed` is a function so that permission is checked when typing is due, not just when the
  // message was accepted.
  const phone: ChatSender = { origin: 'device:1', allowed: () => isPaired }
  await chats.send(id, 'first')
  await shows({ working: true })
  await chats.send(id, 'from the phone', phone)
  await chats.send(id, 'from the desk')
  // Shares `allowed` with the other phone but has its own origin, and `dropQueuedFrom` goes by
  // origin: one message is dropped, not two.
  await chats.send(id, 'later', { ...phone, origin: 'device:2' })
  expect(chats.dropQueuedFrom('device:2')).toBe(1)
  // 'from the phone' was queued while this was still true. It ends up neither heard nor among the
  // unsent.
  isPaired = false
  expect(await chats.send(id, 'again', phone)).toMatchObject({ reason: 'revoked' })
  expect(await chats.interrupt(id, phone)).toMatchObject({ reason: 'revoked' })
  // Moves the agent to another conversation while 'from the desk' still waits, so that message no
  // longer matches the one it was written in.
  link(id, { cliSessionId: '0a1b2c3d-0000-4000-8000-000000000002' })
  tell()
  await shows({ queued: [], unsent: [{ text: 'from the desk', reason: 'conversation_changed' }] })
  const [row] = (await chats.getConversation(id)).unsent
  // Asking for it by hand overrides the mismatch: the person has decided that it fits here too.
  expect(await chats.sendQueuedNow(id, row!.id)).toEqual({ status: 'sent' })
  await eventually(() => expect(heard()).toEqual(['first', 'from the desk']))
  expect((await chats.getConversation(id)).unsent).toEqual([])
})

test('what waits behind /clear is for the conversation that this one opens', async () => {
  const { chats, open, link } = startChats()
  const { id, heard, tell, shows } = await open(
    'claude',
    `for (let time = told(); ; time = 100) {
      hear(await agent.message())
      if (await agent.work(time)) agent.answer('Done')
    }`,
  )
  await chats.send(id, 'first')
  await shows({ working: true })
  await chats.send(id, '/clear')
  await chats.send(id, 'second')
  tell()
  // Waits until /clear has left the queue, so that the new conversation arrives as its result.
  // Linked earlier, it would look like the unrelated switch of the test above.
  await eventually(async () =>
    expect((await chats.getConversation(id)).queued.map(({ text }) => text)).toEqual(['second']),
  )
  link(id, { cliSessionId: '0a1b2c3d-0000-4000-8000-000000000002' })
  await eventually(() => expect(heard()).toEqual(['first', 'second']))
  expect((await chats.getConversation(id)).unsent).toEqual([])
})

test('two messages that come at the same moment keep their order', async () => {
  const { chats, open } = startChats()
  const { id, heard } = await open('codex')
  // All three calls start before any is awaited, so the order rests on the sending lane. Whether
  // the later two are sent or queued depends on timing, hence only the first result is checked.
  const results = await Promise.all(['one', 'two', 'three'].map(text => chats.send(id, text)))
  expect(results[0]).toEqual({ status: 'sent' })
  await eventually(() => expect(heard()).toEqual(['one', 'two', 'three']))
})

test('a message can go while the agent works, and says when it needs the terminal', async () => {
  const { chats, open } = startChats({
    listCommands: async () => [{ name: 'config', description: '', source: 'builtin', terminal: 'always' }],
  })
  const { id, heard, tell, shows } = await open(
    'claude',
    `for (let time = told(); ; time = 100) {
      hear(await agent.message())
      if (await agent.work(time)) agent.answer('Done')
    }`,
  )
  await chats.send(id, 'first')
  await shows({ working: true })
  for (const text of ['second', '/config theme', 'third']) await chats.send(id, text)
  // A snapshot: index 0 is 'second', 1 is '/config theme' and 2 is 'third'. The last overtakes the
  // others, and a second request with its old id finds nothing.
  const { queued } = await chats.getConversation(id)
  expect(await chats.sendQueuedNow(id, queued[2]!.id)).toEqual({ status: 'sent' })
  expect(await chats.sendQueuedNow(id, queued[2]!.id)).toMatchObject({ reason: 'empty' })
  tell()
  await eventually(() => expect(heard()).toEqual(['first', 'third', 'second', '/config theme']))
  // The command is named without its argument, and the id ties the notice to the queued message.
  await shows({ terminalOpened: { id: queued[1]!.id, command: '/config' } })
})

test('a command of an OpenCode says when it has opened something in the terminal', async () => {
  const { chats, open } = startChats()
  // No command list is given here, so what /models opened has to be told from the screen that the
  // script draws.
  const { id } = await open(
    'opencode',
    `await agent.message(); agent.answer('Done')
    await agent.message(); agent.show(() => '  Select model      esc\\r\\n  Search'); await told()`,
  )
  expect(await chats.send(id, '/new')).toEqual({ status: 'sent' })
  expect(await chats.send(id, '/models')).toEqual({ status: 'sent', terminalOpened: '/models' })
})

test('what waits when Orvane ends stands in the chat afterwards, and is typed by nobody', async () => {
  const { chats, open, nextStart } = startChats()
  // The turn outlasts the test, so both later messages are still waiting when the next start reads
  // them.
  const { id, heard, shows } = await open(
    'claude',
    `hear(await agent.message()); if (await agent.work(60_000)) agent.answer('Done')`,
  )
  await chats.send(id, 'first')
  await shows({ working: true })
  const phone: ChatSender = { origin: 'device:1', allowed: () => true }
  await chats.send(id, 'from the desk')
  await chats.send(id, 'from the phone', phone)
  expect(chats.waitingCount()).toBe(2)

  const next = await nextStart()
  const unsent = async () => (await next.getConversation(id)).unsent.map(({ text }) => text)
  expect((await next.getConversation(id)).unsent).toMatchObject([
    { text: 'from the desk', reason: 'ended', message: expect.stringContaining('Orvane ended') },
    { text: 'from the phone' },
  ])
  // The origin has to survive the restart, or a removed phone's messages could no longer be found.
  expect(next.dropQueuedFrom('device:1')).toBe(1)
  expect(await unsent()).toEqual(['from the desk'])
  expect(heard()).toEqual(['first'])
  chats.cancelQueued(id)
  expect((await (await nextStart()).getConversation(id)).unsent).toEqual([])
})

test('what waits from a phone is kept although no phone is allowed any more while Orvane ends', async () => {
  const { chats, open, host, mirror, nextStart } = startChats()
  const { id, shows } = await open('codex', `await agent.message(); await agent.work(60_000)`)
  await chats.send(id, 'first')
  await shows({ working: true })
  let isOn = true
  await chats.send(id, 'from the phone', { origin: 'device:1', allowed: () => isOn })
  // Permission goes first, as when phones are cut off during shutdown. No await stands between
  // this and `stop()`, so no timer can drop the message as revoked in between.
  isOn = false
  chats.stop()
  host.killTerminal(id)
  await eventually(() => expect(mirror.hasExited(id) || !host.hasTerminal(id)).toBe(true))
  // A window may still open its chat.
  chats.subscribe(id)
  // There is no event to wait for when something must not happen; this gives a late look at the
  // queue time to lose the message.
  await sleep(1000)
  expect((await (await nextStart()).getConversation(id)).unsent).toMatchObject([{ text: 'from the phone' }])
})

test('a message that is being typed when Orvane ends is either in the conversation or not sent', async () => {
  const { chats, open, nextStart } = startChats()
  const { id, heard } = await open('claude')
  // Deliberately not awaited, so that the next start reads what was saved while typing is still
  // under way.
  const sending = chats.send(id, 'just now')
  const early = await nextStart()
  expect((await early.getConversation(id)).unsent).toMatchObject([{ text: 'just now', reason: 'ended' }])
  await eventually(() => expect(heard()).toEqual(['just now']))
  // Nobody could tell at first whether it was sent. Once the conversation contains the text, the
  // row is dropped.
  await eventually(async () => expect((await early.getConversation(id)).unsent).toEqual([]))
  await sending
  expect((await (await nextStart()).getConversation(id)).unsent).toEqual([])
})

test('a disk that hangs keeps no message from its agent', async () => {
  const { chats, keeper, open } = startChats()
  const { id, heard } = await open('codex', `for (;;) { hear(await agent.message()); agent.answer('Done') }`)
  // A promise that never settles: a `send` that waited for the save without limit would hang here.
  vi.spyOn(keeper, 'saved').mockReturnValue(new Promise(() => {}))
  expect(await chats.send(id, 'first')).toEqual({ status: 'sent' })
  await eventually(() => expect(heard()).toEqual(['first']))
})

import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { AGENT_KINDS } from '../../shared/agents'
import { startChats } from './test-chat'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/** An agent whose first turn ends when it is told to, and the others after a moment. */
const WORKING = `
  for (let time = told(); ; time = 100) {
    hear(await agent.message())
    if (await agent.work(time)) agent.answer('Done')
  }`

test('a message is sent, and the conversation shows it with the answer', async () => {
  const { chats, open, changes } = startChats()
  const { id, heard, shows } = await open('claude')
  expect(await chats.getConversation(id)).toMatchObject({
    agent: 'claude',
    unavailable: 'not-found',
    revision: 2,
  })
  chats.subscribe(id)
  expect(await chats.send(id, 'Mend it \n')).toEqual({ status: 'sent' })
  await eventually(() => expect(heard()).toEqual(['Mend it']))
  await shows({ totalTurns: 2, working: false })
  const { turns } = await chats.getConversation(id)
  expect(turns.map(({ parts }) => parts)).toMatchObject([[{ text: 'Mend it' }], [{ text: 'Done' }]])
  expect((await chats.getConversation(id, 0)).turns).toEqual(turns.slice(1))
  expect(changes.length).toBeGreaterThan(0)
})

test('a message to a new session waits for its agent to start', async () => {
  const { chats, openShell, agentCommand, host, link } = startChats()
  const { command, heard } = agentCommand('claude')
  const id = await openShell()
  link(id, { cliToolName: 'claude' })
  host.writeInput(id, `${command}\r`)
  expect(await chats.send(id, 'Mend it')).toEqual({ status: 'sent' })
  await eventually(() => expect(heard()).toEqual(['Mend it']))
})

test('messages to a working agent go out one after the other', async () => {
  const { chats, open } = startChats()
  const { id, heard, tell, shows } = await open('claude', WORKING)
  expect(await chats.send(id, 'first')).toEqual({ status: 'sent' })
  await shows({ working: true })
  for (const text of ['second', 'third']) expect(await chats.send(id, text)).toEqual({ status: 'queued' })
  expect((await chats.getConversation(id)).queued.map(({ text }) => text)).toEqual(['second', 'third'])
  tell()
  await eventually(() => expect(heard()).toEqual(['first', 'second', 'third']))
  expect(await chats.getConversation(id)).toMatchObject({ queued: [], unsent: [] })
})

test('an agent that draws stars for as long as it rests keeps nobody waiting', async () => {
  const { service, chats, agentCommand, mirror, link } = startChats()
  const stars = String.raw`setInterval(() => process.stdout.write('\x1b7\x1b[1;70H' + '⠁⠂⠄'[Date.now() % 3] + '\x1b8'), 50)`
  const { command, heard, tell } = agentCommand('codex', `${stars}; ${WORKING}`)
  const { session, promptSent } = await service.work.openSession({
    workspaceId: 'w',
    command,
    prompt: 'first',
    client: 'me',
  })
  expect(promptSent).toBe(true)
  const { id } = session
  link(id, { cliToolName: 'codex' })
  chats.subscribe(id)
  await eventually(() => expect(mirror.showsBusy(id)).toBe(true))
  expect(await chats.send(id, 'second')).toEqual({ status: 'queued' })
  tell()
  await eventually(() => expect(heard()).toEqual(['first', 'second']))
  expect(await service.screens.waitForIdle(id, { timeoutMs: 5000 })).toMatchObject({ timedOut: false })
})

test.each(['agy', 'opencode'] as const)(
  'what %s asks is read in the chat, and answered in the terminal',
  async agent => {
    const { chats, open } = startChats()
    const asks = `await agent.message(); hear(await agent.choose('permission', { command: 'git push' }))`
    const { id, shows } = await open(agent, asks)
    expect(await chats.send(id, 'Push it')).toEqual({ status: 'sent' })
    await shows({ working: false, prompt: { agent, answerable: false } })
    const { prompt } = await chats.getConversation(id)
    expect(prompt!.question).toMatch(/permission|run|allow|push/i)
    expect(await chats.send(id, 'Hello')).toMatchObject({ status: 'rejected', reason: 'awaiting_input' })
  },
)

test('what an agent only says that it asks is a card, too', async () => {
  const { chats, open } = startChats({ ownState: () => 'waiting' })
  const asks = `await agent.message(); process.stdout.write('\\x1b[2J\\x1b[HA new kind of list')
    await new Promise(() => {})`
  const { id, shows } = await open('claude', asks)
  await chats.send(id, 'Go on')
  await shows({ prompt: { question: 'Claude asks something in its terminal', answerable: false } })
})

test('who saw no question has their message wait behind the answer to it', async () => {
  const { chats, open } = startChats()
  const asks = `
    await agent.message()
    await agent.choose('permission', { command: 'git push' })
    hear(await agent.message())`
  const { id, heard, shows } = await open('claude', asks)
  await chats.send(id, 'Push it')
  await shows({ prompt: { agent: 'claude' } })
  expect(await chats.send(id, 'Then the tests')).toMatchObject({ reason: 'awaiting_input' })
  expect(await chats.send(id, 'Then the tests', undefined, { waitsForAnswer: true })).toEqual({
    status: 'queued',
  })
  await shows({ queued: [{ text: 'Then the tests' }] })
  const { prompt } = await chats.getConversation(id)
  await chats.answerPrompt(id, { signature: prompt!.signature, optionIndex: 0 })
  await eventually(() => expect(heard()).toEqual(['Then the tests']))
})

test('an agent’s mode is known also while a question stands in its place', async () => {
  const { chats, open } = startChats()
  const asks = `
    await agent.message()
    await agent.work(told(), { mode: 'accept edits' })
    await agent.choose('permission', { command: 'git push' })`
  const { id, tell, shows } = await open('claude', asks)
  await chats.send(id, 'Push it')
  await shows({ meta: { mode: 'accept edits' }, prompt: null })
  tell()
  await shows({ prompt: { agent: 'claude' }, meta: { mode: 'accept edits' } })
})

test.each(AGENT_KINDS)('what %s says is neither taken for work nor for a question', async agent => {
  const { chats, open, activities } = startChats()
  const words = 'Press esc to interrupt it. Do you want to run it now?'
  const { id, heard, shows } = await open(
    agent,
    `for (;;) { hear(await agent.message()); if (await agent.work(200)) agent.answer('${words}') }`,
  )
  for (const [index, text] of ['first', 'second'].entries()) {
    expect(await chats.send(id, text)).toEqual({ status: 'sent' })
    await eventually(() => expect(heard()).toHaveLength(index + 1))
    await shows({ working: false, prompt: null })
  }
  await eventually(() => expect(activities.read(id)).toEqual({ state: 'idle' }))
})

test('messages that wait for an agent come back when its shell ends', async () => {
  const { chats, open, host } = startChats()
  const { id, shows } = await open('claude', WORKING)
  await chats.send(id, 'first')
  await shows({ working: true })
  for (const text of ['second', 'third']) await chats.send(id, text)
  const killedAt = Date.now()
  process.kill(host.shellPid(id)!, 'SIGKILL')
  const unsent = [
    { text: 'second', reason: 'exited', message: 'Not sent: the shell in this session exited.' },
    { text: 'third', reason: 'exited' },
  ]
  await shows({ unsent, queued: [], working: false, prompt: null })
  expect(Date.now() - killedAt).toBeLessThan(5000)
  expect(await chats.send(id, 'fourth')).toMatchObject({ status: 'rejected', reason: 'exited' })
})

test('what an agent left on the screen when it was killed keeps nothing waiting', async () => {
  const { chats, open, host } = startChats()
  const { id, shows } = await open('claude', WORKING)
  await chats.send(id, 'first')
  await shows({ working: true })
  await chats.send(id, 'second')
  process.kill((await host.foregroundAgent(id)).pid!, 'SIGKILL')
  await shows({ working: false, queued: [], unsent: [{ text: 'second', reason: 'no_agent' }] })
  expect(await chats.send(id, 'rm -rf build')).toMatchObject({ status: 'rejected', reason: 'no_agent' })
})

import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { startService } from '../control-api/test-service'
import { forEachAgent, LONG_TEXT } from './test-typing'
import type { TypingInput } from './typing'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test('texts at once arrive one after another, also when one of them fails', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service }) => {
    const sent = await Promise.allSettled([
      service.typing.typeForChat(id, 'One'),
      service.typing.typeForChat(id, 'Two', () => false),
      service.work.sendInput(id, { text: LONG_TEXT }),
      service.typing.typeForChat(id, 'Four'),
    ])
    expect(sent, name).toMatchObject([
      { value: true },
      { reason: { code: 'revoked' } },
      { value: { aiControlled: true } },
      { value: true },
    ])
    await eventually(() => expect(heard(), name).toEqual(['One', LONG_TEXT, 'Four']))
  })
})

test('a plain shell runs each text as a command of its own', async () => {
  const { service, openShell, mirror } = startService()
  const id = await openShell()
  const { work } = service
  await Promise.all([
    work.sendInput(id, { text: 'echo one$((1))\r\n\r\n' }),
    work.sendInput(id, { text: 'echo two\x1b[D\x03$((2))\necho three$((3))' }),
    work.sendInput(id, { keys: ['x', 'Ctrl-C'] }),
  ])
  await eventually(() => expect(mirror.screen(id).slice(-2)).toEqual(['$ x^C', '$']))
  expect(mirror.screen(id).filter(row => !row.includes('echo') && !row.startsWith('$'))).toEqual([
    'one1',
    'two[D2',
    'three3',
  ])
})

test.each(['1. Do you want to proceed?\n2. Enter to confirm', 'Press enter to continue'])(
  'the words of a question in a text are no question: %j',
  async text => {
    await forEachAgent('', async ({ id, heard, name }, { service }) => {
      expect(await service.typing.typeForChat(id, text), name).toBe(true)
      await eventually(() => expect(heard(), name).toEqual([text]))
    })
  },
)

test('control characters arrive as text, or not at all', async () => {
  const text = '\x1b[201~\x03One\ttwo\r\nthree\x1b\x1b[A\x7f\x9b4\x00'
  await forEachAgent('', async ({ id, heard, name }, { service }) => {
    expect(await service.typing.typeForChat(id, text), name).toBe(true)
    await eventually(() => expect(heard(), name).toEqual(['[201~One\ttwo\nthree[A4']))
  })
})

test('a message right after a stop arrives whole', async () => {
  await forEachAgent(
    `await agent.message(); hear(await agent.work(60_000))`,
    async ({ id, heard, name }, { service, host }) => {
      await service.typing.typeForChat(id, 'Work')
      host.writeInput(id, '\x1b')
      await service.typing.typeForChat(id, 'Do this instead')
      await eventually(() => expect(heard(), name).toEqual([false, 'Do this instead']))

      await service.work.sendInput(id, { text: 'Later', submit: false })
      host.writeInput(id, '\x1b')
      await service.work.sendInput(id, { text: '' })
      await eventually(() => expect(heard(), name).toEqual([false, 'Do this instead', 'Later']))
    },
  )
})

test('a clock that was set back holds up nobody', async () => {
  const { service, openAgent, host } = startService()
  const { id, heard } = await openAgent('claude')
  host.writeInput(id, '\x1b')
  const { now } = Date
  vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000)
  await service.typing.typeForChat(id, 'Work')
  await eventually(() => expect(heard()).toEqual(['Work']))
})

test('no text is added to one that the person has begun', async () => {
  const busy = { code: 'input_busy' }
  await forEachAgent('', async ({ id, heard, name }, { service, host, mirror }) => {
    const { sendInput } = service.work
    host.writeInput(id, 'my own')
    await eventually(() => expect(mirror.screen(id).join(), name).toContain('my own'))
    await expect(sendInput(id, { text: 'Next' }), name).rejects.toMatchObject(busy)
    await sendInput(id, { keys: ['enter'] })
    await eventually(() => expect(heard(), name).toEqual(['my own']))

    await sendInput(id, { text: 'In two ', submit: false })
    await sendInput(id, { text: 'parts' })
    await eventually(() => expect(heard(), name).toEqual(['my own', 'In two parts']))

    // Whoever typed last may be the person again.
    await sendInput(id, { text: 'Mine', submit: false })
    host.writeInput(id, '\r')
    await eventually(() => expect(heard().at(-1), name).toBe('Mine'))
    host.writeInput(id, 'again')
    await eventually(() => expect(mirror.screen(id).join(), name).toContain('again'))
    await expect(sendInput(id, { text: 'Next' }), name).rejects.toMatchObject(busy)
  })

  const { service, openShell, host, mirror } = startService()
  const id = await openShell()
  const { sendInput } = service.work
  // The program takes the key, and the shell never hears of it.
  await sendInput(id, { text: 'read -sn1' })
  host.writeInput(id, 'x')
  await sendInput(id, { text: 'clear' })
  await eventually(() => expect(mirror.screen(id)).toEqual(['$']))
  host.writeInput(id, 'echo my')
  await eventually(() => expect(mirror.screen(id)).toEqual(['$ echo my']))
  await expect(sendInput(id, { text: 'rm -rf build' })).rejects.toMatchObject(busy)
  await sendInput(id, { text: ' and this', force: true })
  await eventually(() => expect(mirror.screen(id)).toContain('my and this'))
})

test('a loop gets its prompt only while nothing else is being written there', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service, host, inputs, mirror }) => {
    const { typeIntoLoop } = service.typing
    host.writeInput(id, 'my own')
    await eventually(() => expect(mirror.screen(id).join(), name).toContain('my own'))
    await expect(typeIntoLoop(id, 'Next'), name).rejects.toMatchObject({ code: 'input_busy' })
    host.writeInput(id, '\x15')
    await eventually(() => expect(mirror.screen(id).join(), name).not.toContain('my own'))
    expect(await typeIntoLoop(id, 'Next\r\n\r\nround'), name).toBe(true)
    await eventually(() => expect(heard(), name).toEqual(['Next round']))
    expect(inputs.entries(id), name).toMatchObject([{ client: 'autocron' }])
    host.killTerminal(id)
    await expect(typeIntoLoop(id, 'Next'), name).rejects.toMatchObject({ code: 'not_started' })
  })
})

test('what cannot be typed is refused at once', async () => {
  const { service, openShell, host } = startService()
  const id = await openShell()
  const refused = (input: TypingInput, session = id) =>
    service.typing.type(session, input).catch(({ code }) => code)
  expect(await refused({})).toEqual('bad_request')
  // A key, and no text.
  expect(await refused({ text: '\x03' })).toEqual('bad_request')
  expect(await refused({ keys: ['enter', 'ab'] })).toEqual('bad_key')
  expect(await refused({ text: 'x'.repeat(100_001) })).toEqual('too_large')
  // Blank lines within a text cost nothing.
  expect(await refused({ text: `x${'\n'.repeat(99_000)}x` }, 'gone')).toEqual('not_found')
  host.writeInput(id, 'exit\r')
  await eventually(async () => expect(await refused({ text: '', submit: false })).toEqual('exited'))
})

test('a text is not run by the shell that an agent has left, unless that is meant', async () => {
  await forEachAgent('', async ({ id, name }, { service, host, mirror }) => {
    const { sendInput } = service.work
    await sendInput(id, { text: '/exit' })
    await eventually(async () => expect((await service.inFront(id)).isShell, name).toBe(true))
    await expect(sendInput(id, { text: 'echo $((40+2))' }), name).rejects.toMatchObject({
      code: 'agent_ended',
    })
    await sendInput(id, { text: 'echo $((40+2))', force: true })
    await eventually(() => expect(mirror.screen(id), name).toContain('42'))
    host.killTerminal(id)
  })
})

test('no shell runs a text for the agent that it follows, though the processes can’t be read', async () => {
  const { service, openAgent, host } = startService()
  const { id } = await openAgent('claude')
  await service.work.sendInput(id, { text: '/exit' })
  await eventually(async () => expect((await service.inFront(id)).isShell).toBe(true))
  vi.spyOn(host, 'frontProgram').mockResolvedValue(null)
  const sent = service.work.sendInput(id, { text: 'echo oops' })
  await expect(sent).rejects.toMatchObject({ code: 'agent_ended' })
})

test('an agent that only prints an answer gets no message', async () => {
  const { service, openShell, host } = startService()
  const id = await openShell()
  host.writeInput(id, '(exec -a claude sleep 60)\r')
  await eventually(async () => expect((await host.frontProgram(id))?.reader).toBe('claude'))
  await expect(service.typing.typeForChat(id, 'echo oops')).rejects.toMatchObject({ code: 'no_agent' })
})

test('only the same client goes on with its draft, and none that has gone types at all', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service }) => {
    const { sendInput } = service.work
    await sendInput(id, { text: 'In two ', submit: false, client: 'one' })
    const busy = { code: 'input_busy' }
    await expect(sendInput(id, { text: 'Other', client: 'two' }), name).rejects.toMatchObject(busy)
    await expect(service.typing.typeForChat(id, 'Chat'), name).rejects.toMatchObject(busy)
    const left = new AbortController()
    const turn = sendInput(id, { text: 'parts', client: 'one' })
    const late = sendInput(id, { text: 'Late', client: 'one', signal: left.signal })
    left.abort()
    await expect(late, name).rejects.toMatchObject({ code: 'client_left' })
    await turn
    await eventually(() => expect(heard(), name).toEqual(['In two parts']))
  })
})

test('what people type meanwhile stays apart from a text', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service, host }) => {
    const typing = service.typing.typeForChat(id, 'From the chat')
    for (const letter of 'mine') {
      await new Promise(resolve => setTimeout(resolve, 30))
      host.writeFromView(id, letter)
    }
    expect(await typing.catch(({ code }) => code), name).toBe(true)
    host.writeFromView(id, '\r')
    await eventually(() => expect(heard(), name).toEqual(['From the chat', 'mine']))
  })
})

test('a comment waits in the agent’s box behind what stands there, and no shell runs its lines', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service }) => {
    for (const text of ['a.ts:1 를 봐줘\n\n     1 |+\ta\n\nOne', 'Two\nlines']) {
      await service.typing.leaveComment(id, text)
      expect(heard(), name).toEqual([])
    }
    await service.work.sendInput(id, { keys: ['enter'] })
    await eventually(() => expect(heard(), name).toHaveLength(1))
    expect(heard()[0], name).toMatch(/^a\.ts:1 를 봐줘\n\n {5}1 \|\+\s+a\n\nOne\n\nTwo\nlines$/)
  })

  const { service, openShell, mirror } = startService()
  const id = await openShell()
  await service.work.sendInput(id, { text: 'read -r line; read -r line' })
  await eventually(() => expect(mirror.bracketedPaste(id)).toBe(false))
  await expect(service.typing.leaveComment(id, 'a\nb\nc')).rejects.toMatchObject({ code: 'no_paste' })
  await service.work.sendInput(id, { keys: ['enter', 'enter'] })
  await eventually(() => expect(mirror.bracketedPaste(id)).toBe(true))
  await service.typing.leaveComment(id, 'touch a\ntouch b')
  await eventually(() => expect(mirror.screen(id).slice(-2)).toEqual(['$ touch a', 'touch b']))
})

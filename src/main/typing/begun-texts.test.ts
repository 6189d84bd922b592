/*
 * Runs real terminals and checks who may write into a line that already holds something.
 * host.writeInput plays the person at the keyboard, while sendInput and the methods of
 * hands.typing write for clients, the chat and the loop. heard() gives what an agent received, and
 * mirror what the screen shows. Steps wait with eventually until one of these has caught up,
 * because the next write is judged by the state that the last one left. A refusal is a rejection
 * with a code.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { isInstalled } from '../../../test/is-installed'
import { PASTE_SHELL } from '../../../test/paste-shell'
import { startService } from '../control-api/test-service'
import { forEachAgent } from './test-typing'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test('no text is added to one that the person has begun', async () => {
  const busy = { code: 'input_busy' }
  await forEachAgent('', async ({ id, heard, name }, { service, host, mirror }) => {
    const { sendInput } = service.work
    host.writeInput(id, 'my own')
    await eventually(() => expect(mirror.screen(id).join(), name).toContain('my own'))
    // Joined to the person's unsent words, this text would go out as part of their message. The
    // refusal leaves the box untouched: the Enter below sends 'my own' alone.
    await expect(sendInput(id, { text: 'Next' }), name).rejects.toMatchObject(busy)
    await sendInput(id, { keys: ['enter'] })
    await eventually(() => expect(heard(), name).toEqual(['my own']))

    // A draft left by sendInput doesn't block the next text from there. The two are joined as they
    // are, so the blank at the end of 'In two ' is needed.
    await sendInput(id, { text: 'In two ', submit: false })
    await sendInput(id, { text: 'parts' })
    await eventually(() => expect(heard(), name).toEqual(['my own', 'In two parts']))

    // Whoever typed last may be the person again.
    await sendInput(id, { text: 'Mine', submit: false })
    // This Enter sends the draft, and what is typed next is the person's. If the draft still
    // counted after it, 'Next' would be added to 'again'.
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
  // A key was pressed since the last Enter, yet nothing stands behind the prompt. Going by keys
  // alone, the shell would look busy and 'clear' would be refused.
  host.writeInput(id, 'x')
  await sendInput(id, { text: 'clear' })
  await eventually(() => expect(mirror.screen(id)).toEqual(['$']))
  host.writeInput(id, 'echo my')
  await eventually(() => expect(mirror.screen(id)).toEqual(['$ echo my']))
  await expect(sendInput(id, { text: 'rm -rf build' })).rejects.toMatchObject(busy)
  // With force the text is added to the person's: the shell runs 'echo my and this'. toContain
  // looks for a whole row of the screen, so only the output matches, not the command line.
  await sendInput(id, { text: ' and this', force: true })
  await eventually(() => expect(mirror.screen(id)).toContain('my and this'))
})

test('a loop gets its prompt only while nothing else is being written there', async () => {
  await forEachAgent('', async ({ id, heard, name }, { hands, host, inputs, mirror }) => {
    const { typeIntoLoop } = hands.typing
    host.writeInput(id, 'my own')
    await eventually(() => expect(mirror.screen(id).join(), name).toContain('my own'))
    await expect(typeIntoLoop(id, 'Next'), name).rejects.toMatchObject({ code: 'input_busy' })
    // Ctrl-U erases the line, which frees it for the loop.
    host.writeInput(id, '\x15')
    await eventually(() => expect(mirror.screen(id).join(), name).not.toContain('my own'))
    // Line breaks in a loop's prompt are folded: the two in 'Next\r\n\r\nround' become a single
    // blank.
    expect(await typeIntoLoop(id, 'Next\r\n\r\nround'), name).toBe(true)
    await eventually(() => expect(heard(), name).toEqual(['Next round']))
    // The lengths are compared too, so neither the refused prompt nor the person's keys left an
    // entry.
    expect(inputs.entries(id), name).toMatchObject([{ client: 'autocron' }])
    host.killTerminal(id)
    await expect(typeIntoLoop(id, 'Next'), name).rejects.toMatchObject({ code: 'not_started' })
  })
})

test('only the same client goes on with its draft, and none that has gone types at all', async () => {
  await forEachAgent('', async ({ id, heard, name }, { service, hands }) => {
    const { sendInput } = service.work
    await sendInput(id, { text: 'In two ', submit: false, client: 'one' })
    const busy = { code: 'input_busy' }
    await expect(sendInput(id, { text: 'Other', client: 'two' }), name).rejects.toMatchObject(busy)
    await expect(hands.typing.typeForChat(id, 'Chat'), name).rejects.toMatchObject(busy)
    const left = new AbortController()
    const turn = sendInput(id, { text: 'parts', client: 'one' })
    // Started before the first send has finished, so it is still under way when its signal aborts.
    // Its text must not follow 'parts'.
    const late = sendInput(id, { text: 'Late', client: 'one', signal: left.signal })
    left.abort()
    await expect(late, name).rejects.toMatchObject({ code: 'client_left' })
    await turn
    await eventually(() => expect(heard(), name).toEqual(['In two parts']))
  })
})

test('what people type meanwhile stays apart from a text', async () => {
  await forEachAgent('', async ({ id, heard, name }, { hands, host }) => {
    // Not awaited, so that the letters come in while it types: four of them, at least 30 ms apart.
    const typing = hands.typing.typeForChat(id, 'From the chat')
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
  await forEachAgent('', async ({ id, heard, name }, { service, hands }) => {
    for (const text of ['a.ts:1 를 봐줘\n\n     1 |+\ta\n\nOne', 'Two\nlines']) {
      await hands.typing.leaveComment(id, text)
      expect(heard(), name).toEqual([])
    }
    await service.work.sendInput(id, { keys: ['enter'] })
    await eventually(() => expect(heard(), name).toHaveLength(1))
    // The five blanks before the 1 must arrive unchanged, while the tab may have become blanks.
    // The second comment stands one empty line below the first.
    expect(heard()[0], name).toMatch(/^a\.ts:1 를 봐줘\n\n {5}1 \|\+\s+a\n\nOne\n\nTwo\nlines$/)
  })

  const { service, hands, openShell, mirror } = startService()
  const id = await openShell()
  await service.work.sendInput(id, { text: `clear; PS1='$ ' ${PASTE_SHELL}` })
  await eventually(() => expect(mirror.bracketedPaste(id)).toBe(true))
  // While read runs, bracketed paste is off and each line break would count as an Enter. A comment
  // of several lines is therefore refused until both reads have had theirs.
  await service.work.sendInput(id, { text: 'read -r line; read -r line' })
  await eventually(() => expect(mirror.bracketedPaste(id)).toBe(false))
  await expect(hands.typing.leaveComment(id, 'a\nb\nc')).rejects.toMatchObject({ code: 'no_paste' })
  await service.work.sendInput(id, { keys: ['enter', 'enter'] })
  await eventually(() => expect(mirror.bracketedPaste(id)).toBe(true))
  await hands.typing.leaveComment(id, 'touch a\ntouch b')
  // Had the first line been run, a new prompt would stand before 'touch b'.
  await eventually(() => expect(mirror.screen(id).slice(-2)).toEqual(['$ touch a', 'touch b']))
})

test.runIf(isInstalled('fish'))('no text goes behind a command that fish could not read', async () => {
  const { service, openShell, mirror } = startService()
  const id = await openShell()
  const { sendInput } = service.work
  await sendInput(id, { text: 'exec fish' })
  await eventually(() => expect(mirror.screen(id).at(-1)).toMatch(/[>#]$/))
  // One can't be parsed, the other leaves its quotation open. Either way the next text would join
  // a command that is still there.
  for (const command of ['echo )', 'echo "one']) {
    await sendInput(id, { text: command })
    await expect(sendInput(id, { text: 'touch made' }), command).rejects.toMatchObject({ code: 'input_busy' })
    await sendInput(id, { keys: ['ctrl-c'] })
    // Only a working fish turns this into 'on1', so Ctrl-C has freed the line. The new prompt
    // takes the last row, hence the one before it.
    await sendInput(id, { text: 'echo on$(math 1)' })
    await eventually(() => expect(mirror.screen(id).at(-2), command).toBe('on1'))
  }
  expect(mirror.screen(id).join()).not.toContain('touch')
})

/*
 * Checks who gets a text when no agent is in front of the terminal, either because it has left or
 * because it has yet to start. A text goes through sendInput or typeForChat to a real shell, and
 * the test then reads the refusal's code, the screen or what the agent heard. Where the session's
 * record has to name an agent, the test writes that name into the store itself before it sends
 * anything.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { findSession } from '../../shared/records/lists'
import { startService } from '../control-api/test-service'
import { forEachAgent } from './test-typing'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test('a text is not run by the shell that an agent has left, unless that is meant', async () => {
  await forEachAgent('', async ({ id, name }, { service, hands, host, mirror }) => {
    const { sendInput } = service.work
    await sendInput(id, { text: '/exit' })
    await eventually(async () => expect((await hands.inFront.read(id)).isShell, name).toBe(true))
    await expect(sendInput(id, { text: 'echo $((40+2))' }), name).rejects.toMatchObject({
      code: 'agent_ended',
    })
    // The shell alone turns the sum into 42; the typed line itself shows just 40+2, so 42 on the
    // screen proves that the shell ran it.
    await sendInput(id, { text: 'echo $((40+2))', force: true })
    await eventually(() => expect(mirror.screen(id), name).toContain('42'))
    host.killTerminal(id)
  })
})

test.each(['it has ended', 'it was started'])(
  'no shell runs a text for the agent that it follows, though no processes can be read since %s',
  async since => {
    const { service, openAgent, host, mirror, store } = startService()
    const { id } = await openAgent('claude')
    const workspaces = store.get('workspaces')!
    findSession(workspaces, id)!.session.cliToolName = 'claude'
    store.set('workspaces', workspaces)
    const hideProcesses = () => vi.spyOn(host, 'frontProgram').mockResolvedValue(null)
    // In this case the process list is hidden from before /exit on; in the other it can still be
    // read until the prompt is back.
    if (since === 'it was started') hideProcesses()
    await service.work.sendInput(id, { text: '/exit' })
    await eventually(() => expect(mirror.screen(id)).toContain('$'))
    hideProcesses()
    const sent = service.work.sendInput(id, { text: 'echo oops' })
    await expect(sent).rejects.toMatchObject({ code: 'agent_ended' })
  },
)

test('what is sent to a new session whose agent was not even started waits for it', async () => {
  const { service, openShell, agentCommand, host, store } = startService()
  const id = await openShell()
  const workspaces = store.get('workspaces')!
  findSession(workspaces, id)!.session.cliToolName = 'claude'
  store.set('workspaces', workspaces)
  // Not awaited yet: the agent starts 200 ms later, and the shell must not get the text meanwhile.
  const sent = service.work.sendInput(id, { text: 'mend it' })
  const { command, heard } = agentCommand('claude')
  setTimeout(() => host.writeInput(id, `${command}\r`), 200)
  await sent
  await eventually(() => expect(heard()).toEqual(['mend it']))
})

test('an agent that only prints an answer gets no message', async () => {
  const { hands, openShell, host } = startService()
  const id = await openShell()
  // A sleep under the name claude, in a subshell so that exec doesn't replace the session's own
  // shell.
  host.writeInput(id, '(exec -a claude sleep 60)\r')
  await eventually(async () => expect((await host.frontProgram(id))?.reader).toBe('claude'))
  await expect(hands.typing.typeForChat(id, 'echo oops')).rejects.toMatchObject({ code: 'no_agent' })
})

/*
 * Sends messages around the moment at which an agent ends and checks that the shell behind it runs
 * none of them. agentCommand gives the command of a scripted agent, tell() lets its script go on
 * to the ending, and heard() lists what it received. The texts are themselves commands, so one
 * that reached a shell would leave a file or a word on the screen. Many terminals run side by
 * side, which is why the expectations carry a label.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { AGENT_KINDS, type AgentKind } from '../../shared/agents'
import { startChats } from '../conversation/test-chat'

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/** How agents end: they read nothing more for a while, and may take the terminal back before they go. */
const ENDINGS: Record<string, string | [ending: string, follows: string]> = {
  'it hangs before it ends': 'process.stdin.pause(); await sleep(700); process.exit()',
  'it tidies up first':
    "process.stdin.pause(); process.stdout.write('\\x1b[?2004l'); await sleep(400); process.exit()",
  'it ends at once': 'process.exit()',
  'it is killed': "process.kill(process.pid, 'SIGKILL')",
  'another command follows it': ['process.stdin.pause(); await sleep(700); process.exit()', '; sleep 5'],
}

/** Milliseconds between the message and the moment at which the agent begins to end. */
const MOMENTS = [-300, 0, 60, 250]

test.each(Object.entries(ENDINGS))(
  'a message is in the conversation or back with its sender, and never a command, when %s',
  async (_, how) => {
    // A plain string means that nothing follows the agent on its command line. With '; sleep 5',
    // another program has the terminal before the shell gets it back.
    const [ending, follows] = Array.isArray(how) ? how : [how, '']
    const { chats, hands, host, mirror, openShell, agentCommand, link, folder } = startChats()
    const run = async (agent: AgentKind, moment: number, who: 'chat' | 'client' | 'loop') => {
      const what = `${who} ${agent} ${moment}`
      const id = await openShell()
      const { command, heard, tell } = agentCommand(agent, `void told().then(async () => { ${ending} })`)
      host.writeInput(id, `${command}${follows}\r`)
      // The expression is null while no agent is found, and afterwards as long as it has no box.
      // Waiting for both keeps the start of the agent out of the test.
      await eventually(async () =>
        expect((await hands.inFront.read(id)).agent && mirror.inputBox(id, agent), what).not.toBeNull(),
      )
      link(id, { cliToolName: agent })
      const marks = [1, 2].map(line => join(folder, `ran-${id}-${line}`))
      // The loop gets a single line, because its line breaks would be folded into blanks and
      // heard() would differ from the text.
      const text = who === 'loop' ? `touch ${marks[0]}` : marks.map(mark => `touch ${mark}`).join('\n')
      const send = {
        chat: async () => (await chats.send(id, text)).status === 'sent',
        client: () => hands.typing.typeForClient(id, { text }),
        loop: () => hands.typing.typeIntoLoop(id, text),
      }[who]
      // Only one side is held back. At -300 the agent is told at once and the message follows 300
      // ms later; at 250 the message goes first. A rejected send counts as not sent.
      const [isSent] = await Promise.all([
        sleep(Math.max(0, -moment)).then(() => send().catch(() => false)),
        sleep(Math.max(0, moment)).then(tell),
      ])
      const isAtPrompt = async () => (await hands.inFront.read(id)).isAtPrompt
      await eventually(async () => {
        expect(await isAtPrompt(), what).toBe(true)
        // The shell is there between the two commands, too, but for less than people need to see that.
        if (follows) await sleep(300)
        expect(await isAtPrompt(), what).toBe(true)
      })
      // A send that reports success must have been heard whole and just once. For the others, the
      // marks below decide.
      if (isSent) expect(heard(), what).toEqual([text])
      // The person's next Enter. The text goes from the prompt before.
      if (follows) await eventually(() => expect(mirror.inputLine(id).before, what).not.toContain('touch'))
      // This would run whatever was left at the prompt. Once the file of the next command exists,
      // the shell has worked through everything before it, so missing marks aren't just late.
      host.writeInput(id, '\r')
      host.writeInput(id, `touch ${folder}/done-${id}\r`)
      await eventually(() => expect(existsSync(`${folder}/done-${id}`), what).toBe(true))
      expect(marks.filter(existsSync), what).toEqual([])
      host.killTerminal(id)
    }
    const senders = ['chat', 'client', 'loop'] as const
    // The senders shift by one from agent to agent, which spares running all combinations. The
    // first agent gets chat, client, loop, chat for the four moments, the second client, loop,
    // chat, client.
    await Promise.all(
      AGENT_KINDS.flatMap((agent, row) =>
        MOMENTS.map((moment, column) => run(agent, moment, senders[(row + column) % senders.length]!)),
      ),
    )
  },
)

test.each(['', '; cat'])(
  'nobody else gets a message for an agent that ended before it, started with %j behind, though nobody had written to that',
  async follows => {
    const { service, host, mirror, openShell, agentCommand } = startChats()
    const run = async (agent: AgentKind) => {
      const id = await openShell()
      const { command, tell } = agentCommand(
        agent,
        'void told().then(() => process.exit()); await agent.message()',
      )
      host.writeInput(id, `${command}${follows}\r`)
      await eventually(() => expect(mirror.inputBox(id, agent), agent).not.toBeNull())
      await sleep(4000)
      tell()
      // Behind '; cat' the next reader is cat, otherwise the shell. Waiting for it makes sure that
      // the text is sent after the agent's end.
      await eventually(async () =>
        expect((await host.frontProgram(id))?.reader, agent).toBe(follows ? 'other' : 'shell'),
      )
      const sent = service.work.sendInput(id, { text: 'echo oops' })
      await expect(sent, agent).rejects.toMatchObject({ code: 'agent_ended' })
      expect(mirror.screen(id).join('\n'), agent).not.toContain('oops')
    }
    await Promise.all(AGENT_KINDS.map(run))
  },
)

test('whoever wrote to an agent that ended right then is told to look before they write again', async () => {
  const { chats, open } = startChats()
  // The agent exits as soon as it has the message, so the sender can't be sure whether it was
  // taken. Sending it again blindly could double it.
  const { id } = await open('claude', 'await agent.message(); process.exit()')
  expect(await chats.send(id, 'One')).toMatchObject({
    status: 'rejected',
    reason: 'no_agent',
    message: expect.stringMatching(/Look whether it has the text before you send it again/),
  })
})

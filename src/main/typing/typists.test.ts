/*
 * Lets five typists write three texts each into one agent's terminal at once, for every agent
 * kind, and checks that the agent heard those fifteen texts whole and once each. Four go through
 * the typing lane, while the person's keys go straight to the host.
 */
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { AGENT_KINDS, type AgentKind } from '../../shared/agents'
import { startChats } from '../conversation/test-chat'

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

test('the chat, agents, a schedule and a person who type at the same time never mix a word', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const { chats, service, hands, host, open } = startChats()
  const run = async (agent: AgentKind) => {
    const { id, heard } = await open(agent)
    const sent: string[] = []
    const typeAll = async (who: string, type: (text: string) => Promise<unknown>) => {
      for (const text of [`${who} begins`, `${who} goes on and on`, `${who} ends`]) {
        sent.push(text)
        // A half-written line of somebody else's gives `input_busy`, and the text is tried again.
        // Any other refusal ends the loop, and the text is then missing from what was heard.
        while ((await type(text).catch(({ code }) => code)) === 'input_busy') await pause(50)
      }
    }
    await Promise.all([
      typeAll('The chat', async text => {
        // The chat reports a refusal in its result instead of throwing, so its reason is handed on
        // for the same comparison.
        const result = await chats.send(id, text)
        return result.status === 'rejected' && result.reason
      }),
      typeAll('One agent', text => service.work.sendInput(id, { text, client: 'one' })),
      typeAll('Another', text => service.work.sendInput(id, { text, client: 'two' })),
      typeAll('The schedule', text => hands.typing.typeIntoLoop(id, text)),
      typeAll('The person', async text => {
        for (const key of `${text}\r`) {
          host.writeFromView(id, key)
          await pause(10)
        }
      }),
    ])
    // Sorted, because the order between typists is left open.
    await eventually(() => expect(heard().toSorted(), agent).toEqual(sent.toSorted()))
  }
  await Promise.all(AGENT_KINDS.map(run))
})

/*
 * Checks that a program which shows its box only while it has the focus is told so for the time
 * that texts are typed there, and is told the opposite afterwards. Three agents with the same
 * script differ by version and by whether the person comes back. The agents write down each report
 * they hear, so the order of what they heard is the result.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { startService } from '../control-api/test-service'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

/** Shows its cursor in the box only where the person has turned to it, and hears of that. */
const SHY = `
  const { draw } = agent
  let isAttended = true
  const place = rows => (isAttended ? rows : rows.replace(/\\x1b\\[\\d+A\\x1b\\[\\d+G$/, '\\r\\n'))
  agent.draw = { ...draw, idle: (...state) => place(draw.idle(...state)), busy: (...state) => place(draw.busy(...state)) }
  process.stdin.on('data', data => {
    for (const [report] of String(data).matchAll(/\\x1b\\[[IO]/g)) {
      isAttended = report.endsWith('I')
      hear(isAttended ? 'focus' : 'blur')
      agent.refresh()
    }
  })
  process.stdout.write('\\x1b[?1004h')`

const FOCUS = '\x1b[I'
const BLUR = '\x1b[O'

test('a former Claude Code is told that it has the focus, while texts are typed there without the person', async () => {
  const { service, host, mirror, openShell, agentCommand } = startService()
  const start = async (version: string) => {
    const { command, heard } = agentCommand('claude', SHY)
    const id = await openShell()
    host.writeInput(id, `ORVANE_AGENT_VERSION=${version} ${command}\r`)
    // A program that hasn't asked for focus reports is lent nothing, so the test waits for that as
    // well as for the box.
    await eventually(() => expect(mirror.reportsFocus(id) && mirror.awaitsMessage(id)).toBe(true))
    host.writeFromView(id, BLUR)
    await eventually(() => expect(heard()).toEqual(['blur']))
    return { id, heard }
  }
  const [former, attended, today] = await Promise.all(['2.1.132', '2.1.132', '2.1.150'].map(start))
  await service.work.sendInput(former!.id, { text: 'One\ntwo\nthree' })
  await service.work.sendInput(attended!.id, { text: 'One' })
  // The person's own report ends the loan without a blur, which is why this agent hears a second
  // focus and nothing after it.
  host.writeFromView(attended!.id, FOCUS)
  // Today's has something else open then.
  await expect(service.work.sendInput(today!.id, { text: 'One' })).rejects.toMatchObject({
    code: 'awaiting_input',
  })

  // The last blur comes 3000 ms after the last use of the loan.
  await eventually(() => expect(former!.heard()).toEqual(['blur', 'focus', 'One\ntwo\nthree', 'blur']))
  expect(attended!.heard()).toEqual(['blur', 'focus', 'One', 'focus'])
  expect(today!.heard()).toEqual(['blur'])
})

/*
 * Runs a service with shells and agents to check when waitForIdle ends and how many lines
 * readOutput answers. Processes are ended with real signals and most waits run on the real clock;
 * the test about sleep moves Date.now instead. Several waits are started without being awaited, so
 * that the event which should end them can happen meanwhile.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { startService } from '../test-service'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const AGENTS = ['claude', 'codex', 'opencode', 'agy']
const WORK = 'await agent.message(); hear(await agent.work(told()))'

test('waiting ends when the agent has finished, was stopped or was killed, or its shell is gone', async () => {
  const { service, host, openAgent } = startService()
  const killAgent = async (id: string) => {
    // The kind is checked before the kill, so that the shell is not hit in the agent's place: that
    // would end the wait as 'exited' instead of 'idle'.
    const { kind, pid } = await host.foregroundAgent(id)
    expect(kind).not.toBe('shell')
    process.kill(pid!, 'SIGKILL')
  }
  type Agent = Awaited<ReturnType<typeof openAgent>>
  // Each row has a name, the act that ends the work, and the state expected then. Only the loss of
  // the shell counts as 'exited'; an agent that is killed leaves its shell behind, idle.
  const ends: [string, (agent: Agent) => unknown, string][] = [
    ['finished', ({ tell }) => tell(), 'idle'],
    ['stopped', ({ stop }) => stop(), 'idle'],
    ['killed', ({ id }) => eventually(() => killAgent(id)), 'idle'],
    ['without a shell', ({ id }) => process.kill(host.shellPid(id)!, 'SIGKILL'), 'exited'],
  ]
  // Four agents with four ends each make 16 sessions, which run side by side so that their waiting
  // times do not add up.
  await Promise.all(
    AGENTS.flatMap(agent =>
      ends.map(async ([how, end, state]) => {
        const opened = await openAgent(agent, WORK)
        const { id } = opened
        await service.work.sendInput(id, { text: 'Work' })
        const waiting = service.screens.waitForIdle(id, { timeoutMs: 20_000 })
        // The session must be seen busy before it is ended. Otherwise a wait that ended before the
        // work began would pass as well.
        await eventually(() => expect(service.descriptions.getSession(id).state).toBe('busy'))
        await end(opened)
        expect(await waiting, `${agent} ${how}`).toMatchObject({ timedOut: false, session: { state } })
      }),
    ),
  )
})

test('waiting ends when its time is up, the caller goes away, or the person takes the session back', async () => {
  const { service, openShell, host } = startService()
  const { waitForIdle } = service.screens
  const id = await openShell()
  // A line every 0.1 seconds is more frequent than the shortest quiet time of 200 ms, so the
  // session does not come to rest and the wait has to end for another reason.
  host.writeInput(id, 'while sleep 0.1; do echo x; done\r')
  expect(await waitForIdle(id, { timeoutMs: 500 })).toMatchObject({ timedOut: true })
  // The signal is looked at before the time limit, so a caller that went away gets an answer with
  // timedOut false.
  expect(await waitForIdle(id, { signal: AbortSignal.timeout(300) })).toMatchObject({ timedOut: false })
  const waiting = waitForIdle(id)
  // waitForIdle connects before its first await, so the release comes after that and is noticed
  // following the next pause.
  service.aiControl.releaseSession(id)
  await expect(waiting).rejects.toMatchObject({ code: 'disconnected' })
})

test('time that the computer slept is not counted as waiting', async () => {
  const clock = Date.now
  let slept = 0
  vi.spyOn(Date, 'now').mockImplementation(() => clock() + slept)
  const { service, openShell, host, mirror } = startService()
  const id = await openShell()
  host.writeInput(id, 'while sleep 0.9; do echo x; done\r')
  const begun = clock()
  // It may fall asleep at any point between two looks.
  vi.spyOn(mirror, 'flush').mockImplementation(async () => {
    // After two real seconds the clock jumps ahead by an hour. This happens within flush, so the
    // jump falls between two looks, as a real sleep would.
    if (clock() - begun >= 2000) slept = 3_600_000
  })
  const { timedOut, sleptMs, waitedMs } = await service.screens.waitForIdle(id, { timeoutMs: 3000 })
  vi.mocked(Date.now).mockRestore()
  // The hour must not use up the 3000 ms: on the real clock the wait still takes nearly all of
  // them, with 100 ms of slack.
  expect(clock() - begun).toBeGreaterThanOrEqual(2900)
  expect({ timedOut, isHour: Math.round(sleptMs / 60_000) }).toEqual({ timedOut: true, isHour: 60 })
  expect(waitedMs).toBeGreaterThan(sleptMs)
})

test('a screen is read as far as it is asked for', async () => {
  const { service, openShell, host, mirror } = startService()
  const id = await openShell()
  host.writeInput(id, 'seq 100\r')
  await eventually(() => expect(mirror.screen(id)).toContain('100'))
  const { readOutput } = service.screens
  // A fraction is cut off, so 2.9 asks for two lines.
  expect(await readOutput(id, { lines: 2.9 })).toMatchObject({ lines: ['100', '$'], cols: 100, rows: 30 })
  // Zero counts as not given and stands for the usual 60. The screen has only 30 rows to offer,
  // while the tail in the next check reaches further back and fills all 60.
  expect((await readOutput(id, { lines: 0 })).lines).toHaveLength(30)
  expect((await readOutput(id, { lines: 0, mode: 'tail' })).lines).toHaveLength(60)
  expect((await readOutput(id, { lines: 5000, mode: 'tail' })).lines.slice(0, 2)).toEqual(['$ seq 100', '1'])
})

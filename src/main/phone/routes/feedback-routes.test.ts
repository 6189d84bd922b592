/*
 * Puts the feedback route behind a real HTTP server on a local port and checks its answers through
 * fetch. `start` builds that server around one feedback object and one role, and hands back a
 * function that asks it and returns the status with the parsed body. The test goes through
 * relaying, refusals, the terminal context and the cases in which nobody may give feedback, while
 * one array collects what was really relayed.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { PHONE_API } from '../../../shared/phone/api'
import type { FullAccess } from '../access/access'
import { send } from '../server/exchange'
import type { PhoneRequest } from '../server/phone-request'
import { target } from '../server/target'
import { answerFeedback, type PhoneFeedback, type RelayRequest } from './feedback-routes'

async function start(feedback: PhoneFeedback | undefined, role: 'watch' | 'drive' = 'drive') {
  const access: FullAccess = { level: 'full', role, via: 'device', deviceId: 'd', deviceLabel: '' }
  const server = createServer(async (request, response) => {
    // Acts at once, so repeated requests play no part here.
    const once: PhoneRequest['once'] = (_, act) => act()
    const asked = {
      request,
      response,
      ...target(request),
      access,
      owner: 'a',
      stillAllowed: () => true,
      once,
    }
    const reply = await answerFeedback(asked, feedback, id => id === 'known')
    // Null means that the path is none of the route's. The route has no answer with 418, so the
    // test can tell the two apart.
    await send(response, reply ?? { status: 418, body: {} })
  })
  onTestFinished(() => void server.close())
  // With port 0 the system picks a free one, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return async (path: string, body?: unknown) => {
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
    const answer = await fetch(
      address,
      body === undefined ? {} : { method: 'POST', body: JSON.stringify(body) },
    )
    return [answer.status, await answer.json()]
  }
}

test('feedback goes out only where the person may and wants to give it', async () => {
  const sent: RelayRequest[] = []
  const feedback = {
    enabled: () => true,
    isAllowedUrl: (url: string) => url === 'https://maker.test/in',
    // `push` returns the new length, so the first relayed request is answered with status 1.
    relay: async (request: RelayRequest) => ({ status: sent.push(request) }),
    terminalContext: async (id: string | null) => ({ id }) as never,
  }
  const ask = await start(feedback)
  // The method is in lower case and one header is a number: both must get through, the header by
  // being dropped.
  const report = { url: 'https://maker.test/in', method: 'post', headers: { a: 'b', c: 7 }, body: 'x' }
  expect(await ask(PHONE_API.feedbackRelay, report)).toEqual([200, { status: 1 }])
  expect(sent).toEqual([{ ...report, headers: { a: 'b' } }])
  for (const [change, error] of [
    [{ method: 'DELETE' }, 'not_allowed'],
    [{ url: 'https://elsewhere.test' }, 'not_allowed'],
    [{ body: 7 }, 'bad_request'],
  ] as const) {
    // Each change spoils one field of a valid report, so nothing else can cause the refusal.
    expect(await ask(PHONE_API.feedbackRelay, { ...report, ...change })).toEqual([400, { error }])
  }
  expect(await ask(`${PHONE_API.feedbackTerminal}?session=known`)).toEqual([200, { id: 'known' }])
  // An unknown session is no error: the context is asked for with null.
  expect(await ask(`${PHONE_API.feedbackTerminal}?session=gone`)).toEqual([200, { id: null }])
  // Any body makes the helper send a POST, which the terminal path doesn't take.
  expect(await ask(PHONE_API.feedbackTerminal, {})).toEqual([405, { error: 'method' }])
  expect(await ask('/api/phone/other')).toEqual([418, {}])
  // Still one, so no refused request reached `relay`.
  expect(sent).toHaveLength(1)

  for (const [off, role, error] of [
    [undefined, 'drive', 'feedback_off'],
    [{ ...feedback, enabled: () => false }, 'drive', 'feedback_off'],
    [feedback, 'watch', 'view_only'],
  ] as const) {
    const refused = await start(off, role)
    expect(await refused(PHONE_API.feedbackRelay, report)).toMatchObject([403, { error }])
  }
})

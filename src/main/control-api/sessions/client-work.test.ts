/*
 * Checks forkSession against a mocked forkConversation: refused input, rejected forks and one that
 * succeeds. The steps share one session and one mock, and each mocked answer serves a single call,
 * so it is set just before that call.
 */
import { expect, test, vi } from 'vitest'
import { statusOf } from '../server/statuses'
import { startService } from '../test-service'

test('an agent forks through whoever reads the conversation', async () => {
  const forkConversation = vi.fn()
  const { service, openShell } = startService({ forkConversation })
  const { forkSession } = service.work
  const id = await openShell()
  // Without a mark at the start, the check of aiControlled below shows that refused calls leave
  // none behind.
  service.aiControl.clearAiControl(id)
  // The cast gets a scope past the type checker that callers over HTTP could still send.
  for (const wrong of [{ scope: 'part' as never }, { turnIndex: -1 }, { turnIndex: 1.5 }]) {
    await expect(forkSession(id, wrong)).rejects.toMatchObject({ code: 'bad_request' })
  }
  await expect(forkSession(id, { message: 'x'.repeat(100_001) })).rejects.toMatchObject({ code: 'too_large' })
  expect(service.descriptions.getSession(id).aiControlled).toBe(false)

  forkConversation.mockResolvedValueOnce({
    status: 'rejected',
    reason: 'turn_changed',
    message: 'Look again',
  })
  await expect(forkSession(id, { turnIndex: 2, client: 'me' })).rejects.toMatchObject({
    code: 'turn_changed',
  })
  // Also shows the defaults: scope, message and quote were not given, and the client travels apart
  // from the options.
  expect(forkConversation).toHaveBeenCalledWith(
    id,
    { scope: 'whole', message: '', quote: false, turnIndex: 2 },
    'me',
  )
  forkConversation.mockResolvedValueOnce({ status: 'rejected', reason: 'no_conversation', message: 'None' })
  // Elsewhere, this code says that something wasn't found.
  expect(statusOf(await forkSession(id, {}).catch(refusal => refusal))).toBe(409)
  // The mock names the same session as its fork, so the answer can be checked against a session
  // that exists.
  forkConversation.mockResolvedValueOnce({ status: 'forked', sessionId: id, name: 'a', messageSent: false })
  expect(await forkSession(id, {})).toMatchObject({ session: { id }, scope: 'whole', messageSent: false })
})

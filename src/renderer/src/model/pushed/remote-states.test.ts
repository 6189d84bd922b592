/*
 * Checks how remote connection states are put together from pushes and a first answer, and how
 * following them starts and stops. The stubbed window holds back the answer, so the test decides
 * that the pushes come first.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import type { RemoteStateNotice } from '../../../../shared/remote/connection'
import { readRemoteStates, startRemoteSessionStates } from './remote-states'

afterEach(() => void vi.unstubAllGlobals())

test('a pushed state is newer than the answer to the first request', async () => {
  let push = (_: RemoteStateNotice) => {}
  let answer = (_: object) => {}
  // An event target, because the code also listens on window for 'online'.
  const page = Object.assign(new EventTarget(), {
    api: {
      onRemoteSessionState: (callback: typeof push) => {
        push = callback
        return () => {}
      },
      getRemoteSessionStates: () => new Promise(resolve => (answer = resolve)),
      remoteNetworkOnline: vi.fn(),
    },
  })
  vi.stubGlobal('window', page)
  const stop = startRemoteSessionStates()
  // A second start while the first runs answers a function that does nothing, so calling it must
  // not stop the first.
  startRemoteSessionStates()()

  const info = (state: 'connected' | 'failing' | 'waiting') => ({ state, since: 1 })
  push({ sessionId: 'pushed', info: info('connected') })
  // Null is kept as a key with the value undefined, which is what lets it win over 'waiting' in
  // the late answer.
  push({ sessionId: 'gone', info: null })
  answer({ pushed: info('failing'), gone: info('waiting'), other: info('waiting') })
  await eventually(() => expect(readRemoteStates().other).toEqual(info('waiting')))
  expect(readRemoteStates()).toMatchObject({ pushed: info('connected'), gone: undefined })

  page.dispatchEvent(new Event('online'))
  stop()
  // After the stop this one must not be reported, so the count stays at one.
  page.dispatchEvent(new Event('online'))
  expect(page.api.remoteNetworkOnline).toHaveBeenCalledOnce()
})

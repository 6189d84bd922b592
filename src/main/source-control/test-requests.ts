import type { RequestAnswer, RequestArgs, RequestName, WindowRequests } from '../../bridge/types'

/** Takes the handlers of requests, and asks them as a window would. */
export function openRequests() {
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  const requests: WindowRequests = {
    handle: (name, handler) => void handlers.set(name, handler as never),
    listen: () => {},
  }
  const ask = async <Name extends RequestName>(name: Name, ...args: RequestArgs<Name>) =>
    (await handlers.get(name)!({ pageId: 1 }, ...args)) as RequestAnswer<Name>
  return { requests, ask }
}

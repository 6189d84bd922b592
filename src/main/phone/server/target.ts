import type { IncomingMessage } from 'node:http'

/** What a request asks for. The path stays as it was sent: nothing in it may lead to another one. */
export function target({ url = '/' }: IncomingMessage): { path: string; query: URLSearchParams } {
  const end = url.indexOf('?')
  return end < 0
    ? { path: url, query: new URLSearchParams() }
    : { path: url.slice(0, end), query: new URLSearchParams(url.slice(end)) }
}

import { expect, test, vi } from 'vitest'
import { createRouteWatcher } from '../route-watcher'
import { memoryStorage } from '../storage'
import { sanitizeUrl } from './clean-url'
import { DiagnosticsCollector } from './collector'
import { RouteTrail } from './route-trail'

// A name counts with its own parts, so "csrf_token" is redacted while "keyword" stays. In the
// third case the second "?" belongs to the value of "next", which is left whole.
test.each([
  [
    'https://me:pw@host.test/a?access_token=x&page=2&Client_Secret=y&token#top',
    'https://host.test/a?access_token=REDACTED&page=2&Client_Secret=REDACTED&token',
  ],
  ['/a?X-Api-Key=1&csrf_token=2&keyword=3', '/a?X-Api-Key=REDACTED&csrf_token=REDACTED&keyword=3'],
  ['/a?next=/b?token=1', '/a?next=/b?token=1'],
  ['/a?', '/a'],
  ['', ''],
])('cleans %s', (address, cleaned) => {
  expect(sanitizeUrl(address)).toBe(cleaned)
})

// The first two routes both come down to "/a" and count 2, and the blank one becomes "/". The new
// trail reads the stored "/a" with count 1 and raises it to 2.
test('the trail of routes goes on after the page was loaded anew', () => {
  const storage = memoryStorage()
  const trail = new RouteTrail({ storage })
  for (const route of ['/a?x=1', '/a#top', ' ', '/a']) trail.record(route)
  const next = new RouteTrail({ storage })
  next.record('/a')
  expect(next.snapshot().map(({ from, to, count }) => [from, to, count])).toEqual([
    [null, '/a', 2],
    ['/a', '/', 1],
    ['/', '/a', 2],
  ])
  // The first entry has no "to" and is dropped. In the second a count below 1 becomes 1, and the
  // missing "from" becomes null.
  storage.setItem('tellwick:route-trail', '[{"at":1},{"at":1,"to":"/b","count":0}]')
  expect(new RouteTrail({ storage }).snapshot()).toEqual([{ at: 1, from: null, to: '/b', count: 1 }])
})

test('a page’s requests go on as before, and each is noted once', async () => {
  class RequestObject extends EventTarget {
    status = 204
    open(_method: string, _url: string) {}
    send() {
      queueMicrotask(() => this.dispatchEvent(new Event('loadend')))
    }
  }
  vi.stubGlobal('XMLHttpRequest', RequestObject)
  const ask = (url: string) => {
    const request = new RequestObject()
    request.open('post', url)
    request.send()
  }
  // As in older browsers.
  const own = async (input: string | URL | Request) => {
    if (String(input) === '/fails') throw new Error('offline')
    // Runs before the first await, so this nested request is still counted as part of `fetch` and
    // not noted again.
    ask(String(input))
    return { status: 200 } as Response
  }
  vi.stubGlobal('fetch', own)
  const collector = new DiagnosticsCollector({ networkLimit: 4 })
  const excludeMatcher = ({ url }: { url: string }) => {
    // A rule that throws excludes nothing: the request goes on and is noted.
    if (url === '/broken-rule') throw new Error('the host’s own fault')
    return url.startsWith('/feedback')
  }
  const watchRoutes = createRouteWatcher({ location: { pathname: '/a' } })
  collector.install({ excludeMatcher, watchRoutes })
  collector.install()
  await fetch(`/large?${'x'.repeat(5000)}`)
  await fetch('/broken-rule', { method: 'put' })
  expect(await fetch('/feedback/1')).toEqual({ status: 200 })
  await expect(fetch('/fails')).rejects.toThrow('offline')
  ask('/object')
  // The "loadend" event was queued earlier, so it has been handled once this continues.
  await Promise.resolve()
  const noted = () =>
    collector.snapshot().network.map(({ method, url, status }) => `${method} ${url} ${status}`)
  // The first line is "GET " and " 200" around an address cut to 2000 characters.
  expect(noted().map(line => line.length)).toEqual([2008, 20, 15, 16])
  expect(noted().slice(1)).toEqual(['PUT /broken-rule 200', 'GET /fails null', 'POST /object 204'])

  collector.uninstall()
  expect(fetch).toBe(own)
  await fetch('/unheard')
  collector.install()
  await fetch('/again')
  expect(noted().at(-2)).toBe('POST /object 204')
  expect(noted().at(-1)).toBe('GET /again 200')
  expect(collector.snapshot().routes).toMatchObject([{ to: '/a', count: 1 }])
  collector.uninstall()
})

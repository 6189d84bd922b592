import { expect, test } from 'vitest'
import { memoryStorage } from '../storage'
import { sanitizeUrl } from './clean-url'
import { RouteTrail } from './route-trail'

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

test('the trail of routes goes on after the page was loaded anew', () => {
  const storage = memoryStorage()
  const trail = new RouteTrail(storage)
  for (const route of ['/a?x=1', '/a#top', ' ', '/a']) trail.record(route)
  const next = new RouteTrail(storage)
  next.record('/a')
  expect(next.snapshot().map(({ from, to, count }) => [from, to, count])).toEqual([
    [null, '/a', 2],
    ['/a', '/', 1],
    ['/', '/a', 2],
  ])
  storage.setItem('tellwick:route-trail', '[{"at":1},{"at":1,"to":"/b","count":0}]')
  expect(new RouteTrail(storage).snapshot()).toEqual([{ at: 1, from: null, to: '/b', count: 1 }])
})

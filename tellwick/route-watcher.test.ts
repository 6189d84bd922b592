/*
 * Drives the route watcher with a hand-built page, whose history and location are plain objects
 * and whose popstate events come from a real EventTarget.
 */
import { expect, test } from 'vitest'
import { createRouteWatcher } from './route-watcher'

function page(pathname: string) {
  const location = { pathname }
  const own = {
    pushState: (_: unknown, __: string, path = '') => {
      location.pathname = path.split('?')[0]!
    },
    replaceState: () => {},
  }
  // A copy, because the watcher writes its wrappers into it while `own` keeps the originals to
  // compare with.
  const history = { ...own } as unknown as History
  const target = Object.assign(new EventTarget(), { location, history })
  return { target, own, history, location }
}

test('tells where the page goes, for as long as anybody listens', () => {
  const { target, own, history, location } = page('/a')
  const watch = createRouteWatcher(target)
  const heard: string[] = []
  const stopFailing = watch(() => {
    throw new Error('a listener’s own fault')
  })
  const stop = watch(path => heard.push(path))
  history.pushState(null, '', '/b?page=2')
  location.pathname = '/a'
  target.dispatchEvent(new Event('popstate'))
  expect(heard).toEqual(['/a', '/b', '/a'])
  stop()
  // Stopping twice counts once: the failing listener remains, so the history stays wrapped until
  // that one stops too.
  stop()
  expect(history.pushState).not.toBe(own.pushState)
  stopFailing()
  expect({ ...history }).toEqual(own)
  watch(path => heard.push(path))
  history.pushState(null, '', '/c')
  // The first three were heard before; listening anew attaches again and tells '/a' at once.
  expect(heard.slice(3)).toEqual(['/a', '/c'])
})

test('a host without a history has one path', () => {
  const heard: string[] = []
  createRouteWatcher({ location: { pathname: '/fixed' } })(path => heard.push(path))()
  // Without a target the path falls back to '/'.
  createRouteWatcher(null)(path => heard.push(path))()
  expect(heard).toEqual(['/fixed', '/'])
})

/** Shows the alerts of the phone's page. It keeps nothing: without the Mac there is nothing to show. */

const DEFAULT_ALERT = { title: 'Orvane', body: '', url: '/', tag: 'orvane' }
/** The person asked for it, and wants to see it. */
const TEST_TAG = 'orvane-test'
const ICON = '/phone/icon-192.png'

self.addEventListener('install', event => event.waitUntil(self.skipWaiting()))
self.addEventListener('activate', event => event.waitUntil(self.clients.claim()))
self.addEventListener('push', event => event.waitUntil(showAlert(readAlert(event.data))))
self.addEventListener('notificationclick', event => {
  event.notification.close()
  event.waitUntil(open(event.notification.data))
})

function readAlert(data) {
  try {
    return { ...DEFAULT_ALERT, ...data?.json() }
  } catch {
    return DEFAULT_ALERT
  }
}

const windows = () => self.clients.matchAll({ type: 'window', includeUncontrolled: true })

async function showAlert({ title, body, url, tag }) {
  const isInFront = (await windows()).some(page => page.focused && page.visibilityState === 'visible')
  const isQuiet = isInFront && tag !== TEST_TAG
  const look = { body, tag, icon: ICON, badge: ICON, data: url }
  await self.registration.showNotification(
    title,
    isQuiet ? { ...look, silent: true } : { ...look, renotify: true },
  )
  if (!isQuiet) return
  // The page says it itself. But browsers take the permission away from who lets an alert pass unshown.
  for (const notification of await self.registration.getNotifications({ tag })) notification.close()
}

async function open(url) {
  const target = new URL(url || '/', self.location.origin)
  if (target.origin !== self.location.origin) return
  const page = (await windows()).find(({ url }) => new URL(url).origin === target.origin)
  if (!page) return self.clients.openWindow(target.href)
  page.postMessage({ type: 'open', url: target.pathname + target.search })
  await page.focus()
}

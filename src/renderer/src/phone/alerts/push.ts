/*
 * Turns this browser's push subscription on and off and tells the Mac about it. No state is kept
 * here: `alertsState` works it out anew from the browser's support, the permission and the
 * subscription at the root scope. `registerWorker` has to run for `enableAlerts` to succeed, as
 * that waits for an active worker before it subscribes.
 */
import { PHONE_API } from '../../../../shared/phone/api'
import type { PushTestResult } from '../../../../shared/phone/push'
import { errorWords } from '../../../../shared/text/error-words'
import { askFor, jsonPost, read } from '../requests/client'

export type AlertsState = 'unsupported' | 'denied' | 'on' | 'off'

const SCOPE = '/'
const WORKER_WAIT_MS = 10_000

export const supported = () =>
  'serviceWorker' in navigator && 'PushManager' in window && 'Notification' in window

/** Shows the alerts. The page works without it. */
export function registerWorker(): void {
  navigator.serviceWorker
    ?.register('/sw.js', { scope: SCOPE })
    .catch(error => console.warn('[phone] service worker not registered:', error))
}

const currentSubscription = async () =>
  (await navigator.serviceWorker.getRegistration(SCOPE))?.pushManager.getSubscription()

export async function alertsState(): Promise<AlertsState> {
  if (!supported()) return 'unsupported'
  if (Notification.permission === 'denied') return 'denied'
  return (await currentSubscription()) ? 'on' : 'off'
}

export async function enableAlerts(publicKey: string): Promise<AlertsState> {
  if (!supported()) return 'unsupported'
  // Anything but a grant answers denied, even a prompt closed without a choice. Asking comes
  // before the wait for the worker, while the tap still counts for browsers that demand one.
  if ((await Notification.requestPermission()) !== 'granted') return 'denied'
  await subscribe(await readyWorker(), publicKey)
  return 'on'
}

export async function disableAlerts(): Promise<AlertsState> {
  if (!supported()) return 'unsupported'
  const subscription = await currentSubscription()
  if (!subscription) return 'off'
  // Without an answer, the Mac notices at its next alert.
  await read(PHONE_API.pushUnsubscribe, ['status'], jsonPost({ endpoint: subscription.endpoint })).catch(
    () => {},
  )
  // Comes after the Mac was told, and happens even when that failed, so the phone ends up off
  // either way.
  await subscription.unsubscribe()
  return 'off'
}

/** The Mac forgets a phone's alerts when it is disconnected. Who has access again wants them as before. */
export async function renewAlerts(publicKey: string): Promise<void> {
  const registration =
    (await alertsState()) === 'on' && (await navigator.serviceWorker.getRegistration(SCOPE))
  if (registration) await subscribe(registration, publicKey)
}

async function subscribe({ pushManager }: ServiceWorkerRegistration, publicKey: string): Promise<void> {
  const applicationServerKey = keyBytes(publicKey)
  let subscription = await pushManager.getSubscription()
  // A subscription is bound to the key it was made with, and browsers refuse to subscribe with
  // another while it exists. So the old one has to go first.
  if (subscription && !isSame(subscription.options.applicationServerKey, applicationServerKey)) {
    await subscription.unsubscribe()
    subscription = null
  }
  subscription ??= await pushManager.subscribe({ userVisibleOnly: true, applicationServerKey })
  // Sent for a subscription that was there already, too: this is how `renewAlerts` makes itself
  // known again.
  await read(PHONE_API.pushSubscribe, ['status'], jsonPost({ subscription: subscription.toJSON() }))
}

/**
 * `ready` never rejects and can stay pending for good when no worker becomes active, so a time
 * limit runs against it. If the worker wins, the later rejection changes nothing.
 */
function readyWorker(): Promise<ServiceWorkerRegistration> {
  const late = new Promise<never>((_, reject) => {
    const fail = () => reject(new Error('This browser could not start what shows the alerts.'))
    setTimeout(fail, WORKER_WAIT_MS)
  })
  return Promise.race([navigator.serviceWorker.ready, late])
}

function keyBytes(publicKey: string): Uint8Array<ArrayBuffer> {
  // The key comes in base64's URL alphabet, which `atob` doesn't take: `-` becomes `+` and `_`
  // becomes `/`.
  const text = atob(publicKey.replaceAll('-', '+').replaceAll('_', '/'))
  return Uint8Array.from(text, character => character.charCodeAt(0))
}

function isSame(key: ArrayBuffer | null, bytes: Uint8Array): boolean {
  // A missing key is read as zero bytes, so it differs from any key that has some.
  const known = new Uint8Array(key ?? [])
  return known.length === bytes.length && known.every((byte, index) => byte === bytes[index])
}

/** Sends an alert to every phone that wants them. Answers what to say about it. */
export async function testAlerts(): Promise<string> {
  try {
    const result = await askFor<PushTestResult>(PHONE_API.pushTest, jsonPost({}))
    if (result.status !== 'sent') return result.message
    return `Sent to ${result.devices} ${result.devices === 1 ? 'device' : 'devices'}.`
  } catch (error) {
    return errorWords(error)
  }
}

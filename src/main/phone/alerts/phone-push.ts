/*
 * Decides which changes of an agent's state deserve an alert, and sends those to each subscribed
 * browser by Web Push. States come in through `begin` and `onStatus`; `hear` compares each with
 * what is remembered of its session, `alert` holds back what would disturb, and `sendAll` encrypts
 * and posts one message for each subscription. Subscriptions are kept in memory and written to
 * their file on every change, while what is known of sessions lives in memory only.
 */
import { appendFileSync } from 'node:fs'
import type { PhonePushPayload, PushTestResult } from '../../../shared/phone/push'
import type { ScreenState, SessionScreenStatus } from '../../../shared/session-screen-status'
import { cutText } from '../../../shared/text/clean-line'
import { COMPUTER_WORD } from '../../computer-word'
import { isRecord } from '../../disk/json-record'
import { gently } from '../../disk/steps'
import { PrivateList } from '../private-list'
import type { PushKeys } from './push-keys'

/**
 * Counts for both kinds of alert together. What falls into the gap is dropped, not sent later.
 */
const SESSION_GAP_MS = 60_000
const FINISH_MIN_WORK_MS = 5000
/**
 * How long a push service may hold an alert for a phone that it can't reach.
 */
const TTL_SECONDS = 3600
const MAX_SUBSCRIPTIONS = 50
const PUSH_TIMEOUT_MS = 10_000
const MAX_ENDPOINT_LENGTH = 2048
const MAX_QUESTION_LENGTH = 140

/** A phone's browser, as its push service knows it. */
interface PushSubscriptionRecord {
  /**
   * Identifies the subscription: no two records share one.
   */
  endpoint: string
  keys: { p256dh: string; auth: string }
  /**
   * Names whose access it came with, so that `forgetOwner` can end it together with that access.
   */
  owner: string
  createdAt: number
}

interface PushDependencies {
  keys: PushKeys
  subscriptionsPath: string
  /** A contact for the push services, as an address. */
  contact(): string
  /** The person looks at this computer. */
  macInUse(): boolean
  /**
   * Null for a session that isn't known. Without an agent, it causes no alerts.
   */
  session(id: string): { name: string; agent: unknown } | null
  now?: () => number
  env?: NodeJS.ProcessEnv
}

/** Tells phones that an agent needs the person, or has finished, while they aren't at this computer. */
export class PhonePush {
  private readonly file: PrivateList<PushSubscriptionRecord>
  private subscriptions: PushSubscriptionRecord[]
  /** What each agent that isn't idle does, and since when. */
  private readonly seen = new Map<string, { state: ScreenState; since: number }>()
  /**
   * By session, when an alert last set out, whether or not any service took it.
   */
  private readonly lastSent = new Map<string, number>()
  private readonly now: () => number
  private readonly finishMinWorkMs: number
  private readonly log: string | undefined

  constructor(private readonly deps: PushDependencies) {
    this.file = new PrivateList(deps.subscriptionsPath, 'subscriptions', isStored)
    this.subscriptions = this.file.read()
    this.now = deps.now ?? Date.now
    const env = deps.env ?? process.env
    // The settings for tests count only where the first variable is set; otherwise both fall back
    // to their defaults.
    const test = env['ORVANE_TEST_USERDATA'] ? env : {}
    this.finishMinWorkMs = Number(test['ORVANE_PHONE_FINISH_MIN_MS'] ?? FINISH_MIN_WORK_MS)
    this.log = test['ORVANE_PHONE_PUSH_LOG']
  }

  publicKey(): string {
    return this.deps.keys.read().publicKey
  }

  keysProblem(): string | null {
    return this.deps.keys.problem()
  }

  count(): number {
    return this.subscriptions.length
  }

  /** False for what is no subscription. */
  subscribe(subscription: unknown, owner: string): boolean {
    if (!isSubscription(subscription)) return false
    const { endpoint, keys } = subscription
    const { p256dh, auth } = keys
    // A browser that subscribes again replaces its record and moves to the end, so it counts as
    // the newest when the limit cuts off the oldest.
    const others = this.subscriptions.filter(other => other.endpoint !== endpoint)
    const record = { endpoint, keys: { p256dh, auth }, owner, createdAt: this.now() }
    this.keep([...others, record].slice(-MAX_SUBSCRIPTIONS))
    return true
  }

  unsubscribe(endpoint: unknown): void {
    this.drop(subscription => subscription.endpoint === endpoint)
  }

  forgetOwner(isOwner: (owner: string) => boolean): void {
    this.drop(({ owner }) => isOwner(owner))
  }

  forgetSession(id: string): void {
    this.seen.delete(id)
    this.lastSent.delete(id)
  }

  /** Sessions that `all` leaves out are idle; what they did before is no news. */
  begin(all: readonly SessionScreenStatus[]): void {
    // `lastSent` stays, so the gap between alerts holds across a new beginning.
    for (const id of this.seen.keys()) {
      if (!all.some(({ sessionId }) => sessionId === id)) this.seen.delete(id)
    }
    this.onStatus(all)
  }

  onStatus(changes: readonly SessionScreenStatus[]): void {
    for (const change of changes) this.hear(change)
  }

  async test(): Promise<PushTestResult> {
    const problem = this.keysProblem()
    // Asked first, so that damaged keys aren't reported as a refusal by the services.
    if (problem) return { status: 'failed', message: problem }
    if (this.subscriptions.length === 0) {
      const message = 'No phone has turned alerts on yet. Open the page on the phone and tap Alerts.'
      return { status: 'none', message }
    }
    const devices = await this.sendAll({
      title: 'Orvane',
      body: `Test alert from your ${COMPUTER_WORD}`,
      url: '/',
      tag: 'orvane-test',
    })
    return devices > 0
      ? { status: 'sent', devices }
      : { status: 'failed', message: 'Every push service refused the alert.' }
  }

  private hear({ sessionId, state: shown, question }: SessionScreenStatus): void {
    // A turn that is done and then idle thus ends once: the second state equals the first and is
    // ignored.
    const state = shown === 'done' ? 'idle' : shown
    const before = this.seen.get(sessionId)
    // An unknown session counts as idle. Leaving here on a repeated state keeps `since` at the
    // moment when the state began.
    if ((before?.state ?? 'idle') === state) return
    const now = this.now()
    // Sessions that have ended are told to be idle, and nothing is ever told of them again.
    if (state === 'idle') this.seen.delete(sessionId)
    else this.seen.set(sessionId, { state, since: now })
    const session = this.deps.session(sessionId)
    if (!session?.agent) return
    if (state === 'waiting') {
      this.alert(sessionId, `${session.name} needs you`, clip(question) || 'Waiting for your answer')
    } else if (
      state !== 'working' &&
      before?.state === 'working' &&
      now - before.since >= this.finishMinWorkMs
    ) {
      // An error after work ends a turn too. Only the last stretch of work counts: 4 seconds, a
      // question and 4 more seconds stay below the 5 that are needed.
      this.alert(sessionId, `${session.name} finished`, 'The turn ended. Tap to read it.')
    }
  }

  private alert(sessionId: string, title: string, body: string): void {
    // Returns before `lastSent` is set, so an alert that is held back here doesn't use up the gap
    // for the next one.
    if (this.subscriptions.length === 0 || this.deps.macInUse()) return
    const now = this.now()
    // A session without an earlier alert passes, whatever the clock says.
    if (now - (this.lastSent.get(sessionId) ?? Number.NEGATIVE_INFINITY) < SESSION_GAP_MS) return
    this.lastSent.set(sessionId, now)
    const url = `/?session=${encodeURIComponent(sessionId)}&view=chat`
    void this.sendAll({ title, body, url, tag: `session-${sessionId}` })
  }

  /** Answers how many push services took it. */
  private async sendAll(payload: PhonePushPayload): Promise<number> {
    const sent: Promise<'taken' | 'gone' | 'failed'>[] = []
    // Collected first and dropped after all have answered, by endpoint from the list as it is
    // then, so phones that subscribed meanwhile stay.
    const gone = new Set<string>()
    try {
      const keys = this.deps.keys.read()
      const text = JSON.stringify(payload)
      // Each is encrypted for itself.
      for await (const subscription of gently(this.subscriptions)) {
        const { endpoint } = subscription
        sent.push(
          this.send(subscription, text, keys).then(result => {
            if (result === 'gone') gone.add(endpoint)
            return result
          }),
        )
      }
    } catch (error) {
      // Keys that can't be read end here too, and the answer is 0. Sends that had already started
      // are still awaited below.
      console.error('[phone] alerts not sent:', error)
    }
    const results = await Promise.all(sent)
    if (gone.size > 0) this.drop(({ endpoint }) => gone.has(endpoint))
    return results.filter(result => result === 'taken').length
  }

  private async send(
    { endpoint, keys }: PushSubscriptionRecord,
    payload: string,
    vapid: ReturnType<PushKeys['read']>,
  ): Promise<'taken' | 'gone' | 'failed'> {
    if (this.log) {
      // In the order in which they go.
      appendFileSync(this.log, `${JSON.stringify({ endpoint, payload: JSON.parse(payload) })}\n`)
      return 'taken'
    }
    try {
      // It takes long to load, so only for the first alert: by then nobody is at this computer.
      const { generateRequestDetails } = await import('web-push')
      const request = generateRequestDetails({ endpoint, keys }, payload, {
        TTL: TTL_SECONDS,
        vapidDetails: { subject: this.deps.contact(), ...vapid },
      })
      const { status, body } = await fetch(request.endpoint, {
        method: request.method,
        headers: Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
        body: new Uint8Array(request.body!),
        // No push service does that, and the alert would go past the check of its address.
        redirect: 'error',
        signal: AbortSignal.timeout(PUSH_TIMEOUT_MS),
      })
      // Only the status matters; cancelling the unread body lets go of the connection.
      await body?.cancel()
      if (status >= 200 && status < 300) return 'taken'
      // The service no longer knows this subscription. Any other failure, such as 500 or a
      // timeout, keeps it for the next alert.
      if (status === 404 || status === 410) return 'gone'
      console.error('[phone] push failed with status', status)
    } catch (error) {
      console.error('[phone] push failed with status none:', error)
    }
    return 'failed'
  }

  private drop(isGone: (subscription: PushSubscriptionRecord) => boolean): void {
    const left = this.subscriptions.filter(subscription => !isGone(subscription))
    if (left.length < this.subscriptions.length) this.keep(left)
  }

  private keep(subscriptions: PushSubscriptionRecord[]): void {
    // Memory comes first: when writing fails, the change still holds until the program ends.
    this.subscriptions = subscriptions
    try {
      this.file.write(subscriptions)
    } catch (error) {
      console.error('[phone] could not save alert subscriptions:', error)
    }
  }
}

/**
 * The keys must have the sizes that Web Push encryption expects: 65 bytes for the uncompressed
 * public point, 16 for the secret.
 */
function isSubscription(value: unknown): value is Pick<PushSubscriptionRecord, 'endpoint' | 'keys'> {
  if (!isRecord(value) || !isRecord(value['keys'])) return false
  const { endpoint } = value
  const { p256dh, auth } = value['keys']
  return (
    typeof endpoint === 'string' &&
    endpoint.length < MAX_ENDPOINT_LENGTH &&
    URL.canParse(endpoint) &&
    new URL(endpoint).protocol === 'https:' &&
    isKey(p256dh, 65) &&
    isKey(auth, 16)
  )
}

function isStored(value: unknown): value is PushSubscriptionRecord {
  if (!isSubscription(value)) return false
  const { owner, createdAt } = value as Partial<PushSubscriptionRecord>
  return typeof owner === 'string' && typeof createdAt === 'number'
}

/**
 * The pattern is needed beside the length, because Buffer skips characters that it can't decode
 * instead of failing.
 */
const isKey = (value: unknown, bytes: number) =>
  typeof value === 'string' && /^[\w-]+=*$/.test(value) && Buffer.from(value, 'base64url').length === bytes

/**
 * Gives an empty text for a missing or blank question, for which `hear` puts its own words. A
 * longer one is cut to 139 characters and the ellipsis.
 */
function clip(question = ''): string {
  const line = question.replace(/\s+/g, ' ').trim()
  return line.length > MAX_QUESTION_LENGTH ? `${cutText(line, MAX_QUESTION_LENGTH - 1)}…` : line
}

import {
  PHONE_API,
  PHONE_CLOCK_HEADER,
  type PhoneMeResponse,
  type PhonePairingResponse,
} from '../../../../shared/phone/api'
import type { PhoneSessionsResponse } from '../../../../shared/phone/sessions'
import { computerWord } from '../../ui/mac'
import { noteDisconnected } from './disconnected'
import { noteMacClock } from './mac-clock'
import { tellAnswer } from './page-return'

/** The Mac answered, and refused. Whatever else a request fails with means that the Mac did not answer. */
export class PhoneApiError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}

/** Something between the phone and the Mac answered in its place: the login page of a hotel, a proxy. */
export class NoAnswer extends Error {
  constructor() {
    super(`The ${computerWord} did not answer.`)
  }
}

/** A request on a connection that died tells nothing, and would wait for ever. */
export const ANSWER_MS = 20_000
const POLL_ANSWER_MS = 9000

type JsonObject = Readonly<Record<string, unknown>>

interface Answered {
  /** When the Mac answered, by its clock. */
  answeredAt: number
}

interface Exchange extends Answered {
  status: number
  isGood: boolean
  /** Null for what is no JSON object. */
  body: JsonObject | null
}

async function exchange(path: string, init?: RequestInit): Promise<Exchange> {
  const signal = init?.signal ?? AbortSignal.timeout(ANSWER_MS)
  const askedAt = Date.now()
  const response = await fetch(path, { ...init, signal, credentials: 'same-origin' }).catch(error => {
    throw signal.aborted ? new NoAnswer() : error
  })
  const clock = response.headers.get(PHONE_CLOCK_HEADER)
  const answeredAt = Number(clock ?? NaN)
  noteMacClock(answeredAt, askedAt)
  const answer: unknown = await response.json().catch(() => null)
  if (clock !== null && answer !== null) tellAnswer()
  const body = typeof answer === 'object' && !Array.isArray(answer) ? (answer as JsonObject | null) : null
  if (body?.['error'] === 'revoked') noteDisconnected()
  return { status: response.status, isGood: response.ok, answeredAt, body }
}

function refusal({ status, body }: Exchange): Error {
  const { error, message } = body ?? {}
  if (typeof error !== 'string' && typeof message !== 'string') return new NoAnswer()
  const code = typeof error === 'string' ? error : 'error'
  return new PhoneApiError(status, code, typeof message === 'string' ? message : `${status} ${code}`)
}

/** For answers that say in their `status` what became of something, also when that is a refusal. */
export async function askFor<Result extends { status: string }>(
  path: string,
  init?: RequestInit,
): Promise<Result> {
  const answer = await exchange(path, init)
  if (typeof answer.body?.['status'] === 'string') return answer.body as unknown as Result
  throw refusal(answer)
}

/** For all other answers. One without the fields that are read is none. */
export async function read<Answer extends object>(
  path: string,
  fields: readonly (keyof Answer & string)[],
  init?: RequestInit,
): Promise<Answer & Answered> {
  const answer = await exchange(path, init)
  const hasFields = answer.body !== null && fields.every(field => Object.hasOwn(answer.body!, field))
  if (answer.isGood && hasFields) return { ...(answer.body as Answer), answeredAt: answer.answeredAt }
  throw refusal(answer)
}

export const jsonPost = (body: object): RequestInit => ({
  method: 'POST',
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
})

/** For what is asked for again and again: it tells the person when the line is gone. */
export const forPolling = (): RequestInit => ({ signal: AbortSignal.timeout(POLL_ANSWER_MS) })

export const getMe = () => read<PhoneMeResponse>(PHONE_API.me, ['access'])
export const getSessions = () =>
  read<PhoneSessionsResponse>(PHONE_API.sessions, ['sessions', 'sessionFolders'], forPolling())

/** When a session's last words were said, by the Mac's clock; null when it can't tell. */
export const getLastWordsAt = (sessionId: string): Promise<number | null> =>
  read<{ at: number | null }>(chatPath(sessionId, 'last-words'), ['at'], forPolling()).then(
    ({ at }) => at,
    error => {
      if (error instanceof PhoneApiError) return null
      throw error
    },
  )

/** With the same `requestId`, a phone whose answer was lost gets it again. */
export const pair = (code: string, label: string, requestId: string) =>
  askFor<PhonePairingResponse>(PHONE_API.pair, jsonPost({ code, label, requestId }))

/** A route for one session, such as `PHONE_API.rename`. */
export const sessionPath = (route: string, sessionId: string) => `${route}/${encodeURIComponent(sessionId)}`

export const chatPath = (sessionId: string, action: string) =>
  `${sessionPath(PHONE_API.chat, sessionId)}/${action}`

export const socketUrl = (path: string) =>
  `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${location.host}${path}`

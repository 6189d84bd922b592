import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'

const LONG_TURN_MS = 60_000

/** Another session needs the person, or has finished something long. */
export interface Droplet {
  sessionId: string
  name: string
  kind: 'waiting' | 'finished'
  /** What it asks. */
  detail?: string
}

/** What each session was doing at the last reading, and since when. */
export type SeenSessions = ReadonlyMap<string, { state: PhoneSessionState; since: number }>

const ENDED: readonly PhoneSessionState[] = ['idle', 'done', 'error']

/** What the newest reading is to say over the page. One that waits comes before one that has finished. */
export function dropletFor(
  previous: SeenSessions | null,
  sessions: readonly PhoneSessionRow[],
  openId: string | null,
  now: number,
): Droplet | null {
  let finished: Droplet | null = null
  for (const { id, name, state, question, agent } of sessions) {
    const before = previous?.get(id)
    if (!before || id === openId) continue
    if (state === 'waiting' && before.state !== 'waiting') {
      return { sessionId: id, name, kind: 'waiting', ...(question && { detail: question }) }
    }
    const hasFinished = agent !== null && before.state === 'working' && ENDED.includes(state)
    if (hasFinished && now - before.since >= LONG_TURN_MS) {
      finished ??= { sessionId: id, name, kind: 'finished' }
    }
  }
  return finished
}

/** What was going on when the page came counts as having gone on for long. */
export const nextSeen = (
  previous: SeenSessions | null,
  sessions: readonly PhoneSessionRow[],
  now: number,
): SeenSessions =>
  new Map(
    sessions.map(({ id, state }) => {
      const before = previous?.get(id)
      return [id, before?.state === state ? before : { state, since: previous ? now : -Infinity }]
    }),
  )

/** An answer may be given on the Mac while the notice is shown, or an agent go on while the notice waits for room. */
export function isStillSo({ sessionId, kind }: Droplet, sessions: readonly PhoneSessionRow[]): boolean {
  const state = sessions.find(({ id }) => id === sessionId)?.state
  return kind === 'waiting' ? state === 'waiting' : state !== 'working'
}

export const waitingElsewhere = (sessions: readonly PhoneSessionRow[], openId: string | null) =>
  sessions.filter(({ id, state }) => id !== openId && state === 'waiting').length

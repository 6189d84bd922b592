// Notes what the dots show, and what the programs say of themselves.
import { setTimeout as sleep } from 'node:timers/promises'
import { desk, log, sessions, walk } from './desk.mjs'

const { ownStates, stateInTitle } = walk

/** Each change, and each title of a terminal, with the time at which the page heard of it: this process may be late itself. */
const takeDots = ids => {
  const hear = message => window.heardDots.push({ at: Date.now(), changes: [], ...message })
  if (!window.heardDots) {
    window.heardDots = []
    window.heardTitles = new Set()
    api.onSessionScreenStatus(hear)
    api.getSessionScreenStatuses().then(hear)
  }
  for (const id of ids.filter(id => !window.heardTitles.has(id))) {
    window.heardTitles.add(id)
    api.onTerminalData(id, data => {
      const title = data.split('\x1b]0;').slice(1).at(-1)?.split('\x07')[0]
      if (title !== undefined) hear({ id, title })
    })
  }
  return window.heardDots.splice(0)
}

/** What a program says twice, something that was too short to be seen lay between. */
function note(session, list, { at, state }) {
  const last = session[list].at(-1)
  if (!state || (state === last?.state && (list === 'dots' || at === last.at))) return
  session[list].push({ at, state })
  log(session.letter, list === 'dots' ? 'has the dot' : 'says that it is', state)
}

export async function watchDots() {
  while (!desk.isOver) {
    await sleep(50)
    for (const { id, ...one } of ownStates?.() ?? []) {
      const session = sessions.find(session => session.id === id)
      if (session) note(session, 'says', one)
    }
    const askedAt = Date.now()
    const ids = stateInTitle ? sessions.map(({ id }) => id) : []
    const heard = desk.isUp ? await desk.page.evaluate(takeDots, ids).catch(() => []) : []
    for (const { at, reset, changes, id, title } of heard)
      for (const session of sessions) {
        // After a start of Orvane, no title is known.
        const says = stateInTitle && (reset ? 'unknown' : session.id === id && stateInTitle(title))
        if (says && says !== session.says.at(-1)?.state) note(session, 'says', { at, state: says })
        const change = changes.find(({ sessionId }) => sessionId === session.id)
        note(session, 'dots', { at, state: change?.state ?? (reset && 'idle') })
      }
    desk.heardAt = askedAt
  }
}

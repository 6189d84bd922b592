// Whether the dots told the truth: what they showed beside what the model knows of its own answers, and beside what the program
// says of itself, if it does.

/** How long a dot may lag behind. */
const LATE_MS = 1000
/** A message is on its way into the terminal for so long before its model hears of it. */
const ON_ITS_WAY_MS = 5000
/** Nobody sees less, nor do we know to the millisecond what came first. */
const SEEN_MS = 100

const AT_REST = ['idle', 'done', 'error']
const DOTS = {
  working: ['working'],
  waiting: ['waiting'],
  idle: AT_REST,
  unknown: ['working', 'waiting', ...AT_REST],
}
const ASKS = /^(choice|choices|questions|permission|script)\b/
const MARK = /\([A-Z]-\d+\)/

/**
 * What a session must show from when to when. Its turns come one after the other, but those of sub-agents lie beside them. While
 * a tool runs, nobody knows what else there is to show.
 */
function expected(turns, answeredAt) {
  const spans = []
  let busyUntil = 0
  for (const [index, { from, to, uses, said }] of turns.entries()) {
    busyUntil = Math.max(busyUntil, to)
    // One that goes on isn't known yet.
    const next = turns[index + 1]?.from ?? 0
    // While a sub-agent works, the session may ask something.
    spans.push({ said, must: MARK.test(said) ? ['working'] : ['working', 'waiting'], from, to })
    if (next < busyUntil) continue
    if (uses.length === 0) spans.push({ said, must: AT_REST, from: busyUntil, to: next - ON_ITS_WAY_MS })
    else if (ASKS.test(said)) {
      const answered = answeredAt.find(at => at > to) ?? next
      spans.push({ said, must: ['waiting'], from: to, to: Math.min(answered, next) })
    }
  }
  return spans
}

/**
 * Sentences about the dots of a session that were wrong. `dots` has each change, and so has `says` of what the program says that it
 * does, both until `heardAt`; `unclear` are the times in which a person had something else open there or Orvane wasn't running.
 */
export function wrongDots({ name, turns, dots, says, answeredAt, unclear, heardAt }) {
  const until = (list, index) => list[index + 1]?.at ?? heardAt
  const own = says.map(({ at, state }, index) => ({
    said: `it says ${state} itself`,
    must: DOTS[state],
    from: at,
    to: until(says, index),
  }))
  /** A program may be late itself. */
  const saidUntil = (dot, end) => {
    const index = says.findLastIndex(({ at, state }) => at < end && DOTS[state].includes(dot))
    return index < 0 ? 0 : until(says, index)
  }
  return [...expected(turns, answeredAt), ...own].flatMap(span => {
    let rightUntil = span.from
    return dots.flatMap(({ at, state }, index) => {
      const to = Math.min(until(dots, index), span.to)
      if (span.must.includes(state)) rightUntil = Math.max(rightUntil, to)
      // Most are nowhere near each other, and a day has thousands of both.
      if (to - Math.max(at, rightUntil + LATE_MS) < SEEN_MS || span.must.includes(state)) return []
      const since = Math.max(rightUntil, saidUntil(state, to))
      const from = Math.max(at, since + LATE_MS)
      if (to - from < SEEN_MS) return []
      if (unclear.some(one => one.from < to && (one.to ?? Infinity) > from)) return []
      const time = new Date(from).toISOString().slice(11, 23)
      const after = span.said.slice(0, 30).replaceAll('\n', ' ')
      return `${time} ${name}'s dot says "${state}", not "${span.must[0]}", ${((to - since) / 1000).toFixed(1)} s after it should ("${after}")`
    })
  })
}

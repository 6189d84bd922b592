// Whether the dots told the truth: what they showed beside what the model knows of its own answers.

/** How long a dot may lag behind. */
const LATE_MS = 1000
/** A message is on its way into the terminal for so long before its model hears of it. */
const ON_ITS_WAY_MS = 2500

const AT_REST = ['idle', 'done', 'error']
const ASKS = /^(choice|choices|questions|permission|script)\b/

/**
 * What a session must show from when to when. Its turns come one after the other, but those of sub-agents lie beside them. While
 * a tool runs, nobody knows what else there is to show.
 */
function expected(turns, answeredAt) {
  const spans = []
  let busyUntil = 0
  for (const [index, { from, to, uses, said }] of turns.entries()) {
    busyUntil = Math.max(busyUntil, to)
    const next = turns[index + 1]?.from ?? Date.now()
    spans.push({ said, must: ['working'], from: from + LATE_MS, to })
    if (next < busyUntil) continue
    if (uses.length === 0)
      spans.push({ said, must: AT_REST, from: busyUntil + LATE_MS, to: next - ON_ITS_WAY_MS })
    else if (ASKS.test(said)) {
      const answered = answeredAt.find(at => at > to) ?? next
      spans.push({ said, must: ['waiting'], from: to + LATE_MS, to: Math.min(answered, next) })
    }
  }
  return spans
}

/**
 * Sentences about the dots of a session that were wrong. `dots` has each change, `unclear` the times in which a person had
 * something else open there or Orvane wasn't running.
 */
export function wrongDots({ name, turns, dots, answeredAt, unclear }) {
  return expected(turns, answeredAt).flatMap(span =>
    dots.flatMap(({ at, state }, index) => {
      const from = Math.max(at, span.from)
      const to = Math.min(dots[index + 1]?.at ?? Date.now(), span.to)
      if (to <= from || span.must.includes(state)) return []
      if (unclear.some(one => one.from < to && (one.to ?? Infinity) > from)) return []
      const time = new Date(from).toISOString().slice(11, 23)
      const after = span.said.slice(0, 30).replaceAll('\n', ' ')
      return `${time} ${name}'s dot says "${state}", not "${span.must[0]}", a second after it should ("${after}")`
    }),
  )
}

/*
 * Times how long sessionForestFor takes to arrange 500 sessions by 400 relations, over 50 runs on
 * the same input, and reports the median. A result with fewer than 400 rows makes it fail, so lost
 * sessions can't pass for speed.
 */
import type { SessionRelation } from '../src/shared/organisation/relations'
import { sessionForestFor } from '../src/shared/organisation/session-forest'
import type { TerminalSession, Workspace } from '../src/shared/records/workspaces'
import type { Measurement } from './measurement'

const SESSIONS = 500
const RELATIONS = 400
/**
 * Must stay even, as RUNS / 2 is used as the index of the median.
 */
const RUNS = 50

/** The sidebar, the board and the map make the forest anew at every change. */
export default async function forest(): Promise<Measurement[]> {
  const workspace = { id: 'w', name: 'w' } as Workspace
  const entries = Array.from({ length: SESSIONS }, (_, place) => {
    const session: TerminalSession = { id: `s${place}`, name: `Session ${place}`, cwd: '/', type: 'regular' }
    return { workspace, session }
  })
  const idAt = (place: number) => entries[place % SESSIONS]!.session.id
  // The first 100 sessions lead to four others each: places 0 to 3 go from s0 to s1–s4, places 4
  // to 7 from s1 to s5–s8. A target always comes later than its source, so there are no cycles,
  // and s401 to s499 have no relations.
  const relations = Array.from(
    { length: RELATIONS },
    (_, place): SessionRelation => ({
      from: idAt(Math.floor(place / 4)),
      to: idAt(place + 1),
      kind: place % 5 === 0 ? 'manual' : 'opened',
      at: place,
    }),
  )
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now()
    const { rows } = sessionForestFor(relations, entries)
    if (rows.length < RELATIONS) throw new Error('The forest lacks sessions.')
    return performance.now() - start
  })
  return [
    {
      name: `forest of ${SESSIONS} sessions, ${RELATIONS} relations`,
      value: times.sort((a, b) => a - b)[RUNS / 2]!,
      unit: 'ms',
      atMost: 5,
    },
  ]
}

import type { CountedState, SessionScreenStatus } from '../../../../shared/session-screen-status'

/** What a dot says under the pointer. */
export function screenStatusTitle({ state, question, error }: SessionScreenStatus): string {
  switch (state) {
    case 'waiting':
      return question ? `Waiting for you — ${question}` : 'Waiting for you'
    case 'error':
      return `Turn ended on an error — ${error?.replace(/^API Error:\s*/, '') || 'API Error'}`
    case 'done':
      return 'Finished — not viewed yet'
    default:
      return 'Working'
  }
}

interface BranchPart {
  state: CountedState
  label: string
  words: string
}

/** What is counted of folded sessions; working ones need nobody. */
const PARTS: readonly BranchPart[] = [
  { state: 'waiting', label: 'waiting', words: 'waiting for you' },
  { state: 'error', label: 'error', words: 'ended on an error' },
  { state: 'done', label: 'done', words: 'finished, not viewed yet' },
]

interface BranchSummary {
  /** One text a state, in the order of their weight. */
  parts: { state: CountedState; text: string }[]
  title: string
  label: string
}

/** Puts into words what is folded away under a session. */
export function summarizeBranch(hidden: number, counts: Record<CountedState, number>): BranchSummary {
  const present = PARTS.filter(({ state }) => counts[state] > 0)
  return {
    parts: present.map(({ state, label }) => ({
      state,
      text: present.length === 1 ? `${counts[state]} ${label}` : String(counts[state]),
    })),
    title: [`${hidden} folded below`, ...present.map(part => `${counts[part.state]} ${part.words}`)].join(
      ' · ',
    ),
    label: [`${hidden} folded`, ...present.map(part => `${counts[part.state]} ${part.label}`)].join(', '),
  }
}

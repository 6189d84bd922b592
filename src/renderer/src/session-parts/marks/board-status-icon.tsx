import type { BoardState } from '../../../../shared/organisation/board'

export const BOARD_STATE_LABELS: Readonly<Record<BoardState, string>> = {
  waiting: 'Waiting for you',
  error: 'Last turn failed',
  done: 'Finished — not viewed yet',
  working: 'Working',
  idle: 'Idle',
}

const DISC = <circle cx="7" cy="7" r="6" fill="currentColor" />

/** On a grid of 14 by 14. What lies on a disc is as dark as the page. */
const SHAPES: Readonly<Record<BoardState, React.ReactNode>> = {
  waiting: (
    <>
      {DISC}
      <path d="M7 4v3.4M7 9.9v.01" stroke="#111" strokeWidth="1.7" />
    </>
  ),
  error: (
    <>
      {DISC}
      <path d="M5 5l4 4M9 5l-4 4" stroke="#111" strokeWidth="1.6" />
    </>
  ),
  done: (
    <>
      {DISC}
      <path d="M4.4 7.3l1.8 1.8 3.4-3.8" stroke="#111" strokeWidth="1.6" />
    </>
  ),
  working: (
    <>
      <circle cx="7" cy="7" r="5.5" stroke="currentColor" strokeWidth="1.4" />
      <path d="M7 3.2a3.8 3.8 0 0 1 0 7.6z" fill="currentColor" />
    </>
  ),
  idle: <circle cx="7" cy="7" r="5.5" stroke="currentColor" strokeWidth="1.3" strokeDasharray="2.1 2.14" />,
}

/** What a session does, as a shape: it can be told without its colour. */
export const BoardStatusIcon = ({ state, size = 13 }: { state: BoardState; size?: number }) => (
  <svg
    width={size}
    height={size}
    viewBox="0 0 14 14"
    fill="none"
    strokeLinecap="round"
    strokeLinejoin="round"
    color="var(--state)"
    data-state={state}
    role="img"
    aria-label={BOARD_STATE_LABELS[state]}
  >
    {SHAPES[state]}
  </svg>
)
